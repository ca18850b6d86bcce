import { ApiError, call, read } from "../call";
import { idsOf, type Page, type Query } from "../page";
import type { Versioned } from "../versions";

// An account at an outside service, whose secrets stay on the server.
export interface CredentialRow {
  id: number;
  name: string;
  desc: string;
  template: string;
  // The outside account that it is for: of a language model, the provider.
  others: string;
  default: boolean;
  updateAt: string;
}

export interface Credential {
  id: number;
  name: string;
  desc: string;
  template: string;
  default: boolean;
  parameters: Record<string, unknown> | null;
}

type NewCredential = Omit<Credential, "id">;

// Of these kinds, or of all when none is named.
export const listCredentials = (templates: string[]) => (query: Query) =>
  read<Page<CredentialRow>>("credential/list", { body: { ...query, templates } });
export const fetchCredential = (id: number) => read<Credential & Versioned>("credential/get", { body: { id } });
// A new bot is stored even if its platform refuses it.
const refusedBots = ["credentials.bot_unknown", "credentials.bot_refused"];

export const credentialThings = {
  fetch: fetchCredential,
  change: (id: number, credential: NewCredential & { version: string }) =>
    call<Versioned>("credential/modify", { body: { ...credential, id } }),
  create: (credential: NewCredential) => call<number>("credential/create", { body: credential }),
  search: async ({ name, template }: NewCredential) =>
    idsOf(await listCredentials([template])({ keyword: name, limit: 10, offset: 0 })),
  isMade: (refusal: unknown) => refusal instanceof ApiError && refusedBots.includes(refusal.text?.key ?? ""),
};
// Fails when the provider of a stored model's key refuses it. One that can't be asked now refuses nothing.
export const checkKey = (credId: number) =>
  read("rag/check_key", { body: { credId } }).catch((error) => {
    if (error instanceof ApiError && error.text?.key === "credentials.key_refused") throw error;
  });
export const deleteCredential = (id: number) => call("credential/delete", { body: { ids: [id] } });
// Whether nodes of its kind take it that name none.
export const setDefaultCredential = (id: number, isDefault: boolean) =>
  call("credential/modify_default", { body: { id, default: isDefault } });
