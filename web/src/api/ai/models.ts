import { call, read } from "../call";
import type { Versioned } from "../versions";

// What a project has chosen of one provider. Empty texts and 0 leave it to the server.
export interface ModelSetting {
  defaultModel: string;
  visionModel: string;
  fastModel: string;
  maxOutputTokens: number;
}

interface Settings {
  providers: Record<string, ModelSetting>;
  currentVersions: Record<string, string>;
}
const withVersions = ({ providers, currentVersions }: Settings): Record<string, ModelSetting & Versioned> =>
  Object.fromEntries(
    Object.entries(providers).map(([key, setting]) => [key, { ...setting, currentVersion: currentVersions[key] }]),
  );

// By provider. The one that the project uses comes first: it is the one that was stored last by itself.
export const fetchModelSettings = async () => withVersions(await read<Settings>("user/get_llm_setting"));
// Unless somebody chooses it, the project's provider stays the same one.
export async function storeModelSetting(
  provider: string,
  { version, ...setting }: ModelSetting & { version: string },
  choose = false,
) {
  const body = { providers: { [provider]: setting }, versions: { [provider]: version }, choose };
  return withVersions(await call<Settings>("user/set_llm_setting", { body }))[provider];
}

// Null when a local server doesn't answer.
export const listModels = async (llm: string, credId: number) =>
  (await read<{ list: string[] | null }>("rag/model_list", { body: { llm, credId } })).list;
