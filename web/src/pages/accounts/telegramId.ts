import { InputError } from "../../api/explain";
import { t } from "../../state/language";

export function checkTelegramId(id: string) {
  if (!/^\d*$/.test(id)) throw new InputError(t("accounts.telegram_wrong"), "telegram");
}
