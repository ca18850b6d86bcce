import { t } from "../state/language";
import { InputError } from "../api/explain";

const special = "!@#~$%^&*()+|_";

interface Rule {
  text: string;
  holds: (password: string) => boolean;
}

// The server's rules. It counts bytes.
export const passwordRules: Rule[] = [
  {
    text: "password.length",
    holds: (password) => {
      const bytes = new TextEncoder().encode(password).length;
      return bytes >= 6 && bytes <= 20;
    },
  },
  { text: "password.letters", holds: (password) => /[a-z]/.test(password) && /[A-Z]/.test(password) },
  { text: "password.digit", holds: (password) => /[0-9]/.test(password) },
  { text: "password.special", holds: (password) => [...password].some((letter) => special.includes(letter)) },
];

export function checkPassword(password: string) {
  if (!passwordRules.every((rule) => rule.holds(password))) throw new InputError(t("password.weak"));
}

// Easy to read out: no letters or digits that look alike.
export function suggestPassword(): string {
  const groups = ["abcdefghijkmnpqrstuvwxyz", "ABCDEFGHJKLMNPQRSTUVWXYZ", "23456789", "!@#$%&*+"];
  const pattern = [1, 0, 0, 0, 2, 2, 3, 1, 0, 0, 0, 2, 2, 3];
  return pattern.map((group) => pick(groups[group])).join("");
}

function pick(letters: string): string {
  // Values above the last whole multiple would favour the first letters.
  const limit = 256 - (256 % letters.length);
  for (;;) {
    const [value] = crypto.getRandomValues(new Uint8Array(1));
    if (value < limit) return letters[value % letters.length];
  }
}
