import { call } from "../call";

// What a project has chosen of one provider. Empty texts and 0 leave it to the server.
export interface ModelSetting {
  defaultModel: string;
  visionModel: string;
  fastModel: string;
  maxOutputTokens: number;
}

type Settings = Record<string, ModelSetting>;

// By provider. The one that the project uses comes first: it is the one that was stored last by itself.
export const fetchModelSettings = async () => (await call<{ providers: Settings }>("user/get_llm_setting")).providers;
export const storeModelSettings = (providers: Settings) => call("user/set_llm_setting", { body: { providers } });

// Null when a local server doesn't answer.
export const listModels = async (llm: string, credId: number) =>
  (await read<{ list: string[] | null }>("rag/model_list", { body: { llm, credId } })).list;
