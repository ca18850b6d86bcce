import { t } from "../../state/language";
import { ApiError, call, isRefusal, read, requireFile } from "../call";
import { InputError } from "../explain";
import type { Versioned } from "../versions";

// The files of a project. Their keys are their paths in it.
export interface FileRow {
  title: string;
  key: string;
  size: number;
  updateAt: string;
  folder: boolean;
  // The server keeps files of its own in this folder, so it can't be deleted.
  protected: boolean;
}

export interface FileContent extends Versioned {
  content: string;
  // Of a text that isn't stored in UTF-8.
  encoding?: string;
  size: number;
}

export const maxUpload = 20 * 1024 * 1024;

// Of a folder with very many entries, the list has the first ones by name.
export const listFiles = (dir: string) => read<{ list: FileRow[]; total: number }>("file/list", { body: { dir } });
export const readFile = (key: string): Promise<FileContent> =>
  reading(async () => {
    const { version, ...file } = await read<Omit<FileContent, "currentVersion"> & { version: string }>("file/detail", {
      body: { key },
    });
    return { ...file, currentVersion: version };
  });
export const makeFolder = (dir: string) => call("file/mkdir", { body: { dir } });
export const deleteFile = (key: string) => call("file/delete", { body: { keyList: [key] } });
export async function showOnDesktop(key: string) {
  try {
    await call("file/open_location", { body: { key } });
  } catch (error) {
    throw isRefusal(error, "internalError") ? new InputError(t("files.no_desktop")) : error;
  }
}

// The server gives a bare code for any file that it can't read.
async function reading<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    const isBare =
      error instanceof ApiError && error.code === "permissionDenied" && error.message === error.code && !error.text;
    throw isBare ? new InputError(t("files.unreadable")) : error;
  }
}

// False when the server leaves a file as it is, since it was only to create one.
async function unlessRefused(create: boolean, work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    if (create && isRefusal(error, "requestError.invalidParams")) return false;
    throw error;
  }
}

const write = (file: { key: string; content: string; create?: boolean; version?: string }) =>
  call<{ version: string }>("file/update", {
    body: { filename: file.key.slice(file.key.lastIndexOf("/") + 1), ...file },
  });
// False when there is one already.
export const createFile = (key: string, content = "") =>
  unlessRefused(true, () => write({ key, content, create: true }));
export const fileThings = {
  fetch: readFile,
  change: async (_: string, file: { key: string; content: string; version: string }): Promise<Versioned> => ({
    currentVersion: (await write(file)).version,
  }),
  create: async ({ key, content }: { key: string; content: string }) => {
    if (!(await createFile(key, content))) throw new InputError(t("files.taken"));
    return key;
  },
};

export function uploadFile(dir: string, file: File, create: boolean) {
  const form = new FormData();
  form.append("dir", dir);
  form.append("create", String(create));
  form.append("file", file);
  return unlessRefused(create, () => call("file/upload", { body: form }));
}

// `key` may also be the whole path, by which agents name a file.
export const downloadAddress = (key: string, project: string) =>
  `v1/file/download?${new URLSearchParams({ key, project })}`;
// From where the browser can save the file.
export async function fileAddress(key: string, project: string): Promise<string> {
  const address = downloadAddress(key, project);
  await reading(() => requireFile(address));
  return address;
}
