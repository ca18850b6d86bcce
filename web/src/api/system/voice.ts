import { call, read } from "../call";
import type { Versioned } from "../versions";

// The secret key comes masked, and a masked one that is sent back stands for the stored one.
export interface VoiceSetting {
  enabled: boolean;
  apiKey: string;
  secretId: string;
  secretKey: string;
}

export const fetchVoiceSetting = () => read<VoiceSetting & Versioned>("user/get_va_config");

const storeVoiceSetting = (_: unknown, setting: VoiceSetting & { version: string }) =>
  call<Versioned>("user/set_va_config", { body: setting });
export const voiceThings = { fetch: fetchVoiceSetting, change: storeVoiceSetting };

// Whether programs may press keys for workflows.
export const mayPressKeys = async () => (await read<{ enabled: boolean }>("user/get_keyboard_rpa_config")).enabled;

export const letPressKeys = (enabled: boolean) => call("user/set_keyboard_rpa_config", { body: { enabled } });
