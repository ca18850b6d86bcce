import type { Language as ElementTexts } from "element-plus/es/locale";
import { ref, shallowRef } from "vue";
import { parseCatalogue, type Catalogue } from "./catalogue";
import { loadPart } from "./parts";
import { recall, remember } from "./stored";

type Load<Content> = () => Promise<{ default: Content }>;

export interface Language {
  name: string;
  tag: string;
  texts: Load<Record<string, string>>;
  element: Load<ElementTexts>;
}

// The keys are the server's names of the languages, the tags those of the browser.
export const languages: Record<string, Language> = {
  en: {
    name: "English",
    tag: "en",
    texts: () => import("./texts/en"),
    element: () => import("element-plus/es/locale/lang/en"),
  },
  de: {
    name: "Deutsch",
    tag: "de",
    texts: () => import("./texts/de"),
    element: () => import("element-plus/es/locale/lang/de"),
  },
  ptBr: {
    name: "Português (Brasil)",
    tag: "pt-BR",
    texts: () => import("./texts/ptBr"),
    element: () => import("element-plus/es/locale/lang/pt-br"),
  },
  ru: {
    name: "Русский",
    tag: "ru",
    texts: () => import("./texts/ru"),
    element: () => import("element-plus/es/locale/lang/ru"),
  },
  zhCn: {
    name: "简体中文",
    tag: "zh-Hans",
    texts: () => import("./texts/zhCn"),
    element: () => import("element-plus/es/locale/lang/zh-cn"),
  },
  zhTc: {
    name: "繁體中文",
    tag: "zh-Hant",
    texts: () => import("./texts/zhTc"),
    element: () => import("element-plus/es/locale/lang/zh-tw"),
  },
};

export const language = ref("en");
export const elementTexts = shallowRef<ElementTexts>();
const texts = shallowRef<Catalogue>({});

// The language chosen in this browser, else the first one that the browser asks for and we have.
export function preferredLanguage(): string {
  const chosen = recall("language");
  if (chosen && chosen in languages) return chosen;
  for (const tag of navigator.languages) {
    if (/^zh/i.test(tag)) return /hant|tw|hk|mo/i.test(tag) ? "zhTc" : "zhCn";
    const known = Object.keys(languages).find(
      (code) => languages[code].tag.slice(0, 2) === tag.slice(0, 2).toLowerCase(),
    );
    if (known) return known;
  }
  return "en";
}

// Element's own texts name these buttons in English for most languages; only screen readers say them.
function withOwnNames({ name, el }: ElementTexts): ElementTexts {
  const closing = { close: t("shell.close_dialog") };
  const inputNumber = { decrease: t("shell.decrease"), increase: t("shell.increase") };
  return {
    name,
    el: {
      ...el,
      inputNumber,
      dialog: closing,
      drawer: closing,
      messagebox: { ...(el.messagebox as object), ...closing },
    },
  };
}

export async function useLanguage(code: string) {
  const [catalogue, element] = await Promise.all([loadPart(languages[code].texts), loadPart(languages[code].element)]);
  texts.value = Object.assign({}, ...Object.values(catalogue.default).map(parseCatalogue));
  elementTexts.value = withOwnNames(element.default);
  language.value = code;
  document.documentElement.lang = languages[code].tag;
}

export async function chooseLanguage(code: string) {
  await useLanguage(code);
  remember("language", code);
}

export const findText = (key: string): string | undefined => texts.value[key];

// The text of a key in the current language, "{name}" in it filled with the value of that name.
export function t(key: string, values: Record<string, string | number> = {}): string {
  const text = findText(key) ?? key;
  return text.replace(/\{(\w+)\}/g, (whole, name) => String(values[name] ?? whole));
}

// A text of the catalogues, or the word itself where they have none: what comes from descriptions may be new to them.
export function wordFor(section: string, key: string): string {
  const text = t(`${section}_${key}`);
  return text === `${section}_${key}` ? key : text;
}

export const languageTag = (): string => languages[language.value].tag;
