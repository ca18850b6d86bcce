import { call, read } from "../call";
import type { Versioned } from "../versions";

// Switches are 0 or 1. Secrets come masked, and a masked one that is sent back stands for the stored one.
export interface AlertSetting {
  wecom_enabled: number;
  wecom_webhook: string;
  dingtalk_enabled: number;
  dingtalk_webhook: string;
  dingtalk_secret: string;
  feishu_enabled: number;
  feishu_webhook: string;
  telegram_enabled: number;
  telegram_bot_token: string;
  telegram_chat_id: string;
  event_execution_error: number;
  event_workflow_disabled: number;
}

export const fetchAlertSetting = () => read<AlertSetting & Versioned>("user/get_alert_setting");

// The server takes an absent switch as off, so this sends all of them.
const storeAlertSetting = (_: unknown, setting: AlertSetting & { version: string }) =>
  call<Versioned>("user/set_alert_setting", { body: setting });
export const alertThings = { fetch: fetchAlertSetting, change: storeAlertSetting };

// How it went, by the name of each channel that is on: "success", or why it has failed.
export async function testAlert(setting: AlertSetting): Promise<Record<string, string>> {
  const { reasons, ...results } = await call<{ reasons?: Record<string, string> }>("user/test_alert", {
    body: setting,
  });
  return { ...results, ...reasons };
}
