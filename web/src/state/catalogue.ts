import { readIni } from "./ini.js";

export type Catalogue = Record<string, string>;

export const parseCatalogue = (file: string): Catalogue =>
  Object.fromEntries(readIni(file).map(({ key, text }) => [key, text]));
