// The server reads the same file.
import list from "../../../src/ai/models/providers.json";
import { t } from "../state/language";

export interface Provider {
  key: string;
  name: string;
  defaultModel?: string;
  fastModel?: string;
  visionModel?: string;
  needsKey?: boolean;
  embeddingModel?: string;
}

export const providers: Provider[] = list;

export const findProvider = (key: string) => providers.find((provider) => provider.key === key);
export const providerName = (key: string): string =>
  key === "custom" ? t("models.custom") : (findProvider(key)?.name ?? key);
