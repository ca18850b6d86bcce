import { call, personalProject, read } from "../call";

const project = personalProject;
const get = <Result>(path: string) => read<Result>(path, { method: "GET", project });

export interface Machine {
  ip: string;
  RunningDaemonCount: number;
  mem: { total: number; used: number; usedPercent: number };
  cpu: { percent: number };
  disk: { usedPercent: number };
}
export const listMachines = async () => (await get<{ list: Machine[] }>("system/node")).list;

export interface Changes {
  version: string;
  date: string;
  content: string;
}
export const fetchChangelog = (lang: string) =>
  get<{ currentVersion: string; list: Changes[] }>(`system/changelog?lang=${lang}`);

export const checkVersion = () =>
  get<{ latestVersion: string; upgrade: boolean; cluster: boolean }>("system/check_version");

export interface Step {
  content: string;
  timestamp: string;
  type: "success" | "danger" | "warning";
}
export const startUpgrade = () => call("system/upgrade", { method: "GET", project });
export interface Progress {
  list: Step[];
  isUpgrading: boolean;
  tryToRestartAfterUpgrade: boolean;
}
export const fetchUpgradeProgress = () => get<Progress>("system/upgrade_progress");

export const downloadCities = () =>
  call<{ success: boolean; message: string }>("workflow/geo_download_mmdb", { patient: true });
export const fetchDownloadProgress = () => read<{ percent: number; status: string }>("workflow/geo_download_progress");
