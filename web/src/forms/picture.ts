import { InputError } from "../api/explain";
import { t } from "../state/language";

const readFile = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });

// Drawings may have no size of their own.
const usualSide = 1024;

async function load(address: string): Promise<HTMLImageElement> {
  const picture = new Image();
  picture.src = address;
  await picture.decode().catch(() => {
    throw new InputError(t("agent_cards.no_picture"));
  });
  if (!picture.naturalWidth) picture.width = picture.height = usualSide;
  return picture;
}

export const loadPicture = async (file: File) => load(await readFile(file));

// What all language models can read, by the first characters of the content as Base64. A file's name may be wrong.
const known = { iVBORw0KGgo: "png", "/9j/": "jpeg", R0lGOD: "gif", UklGR: "webp" };

// A picture file for a language model, as a data URL. Other kinds are drawn as PNG.
export async function readForModel(file: File): Promise<string> {
  const address = await readFile(file);
  const content = address.slice(address.indexOf(",") + 1);
  const kind = Object.entries(known).find(([start]) => content.startsWith(start))?.[1];
  if (kind) return `data:image/${kind};base64,${content}`;
  const picture = await load(address);
  const canvas = document.createElement("canvas");
  canvas.width = picture.naturalWidth || picture.width;
  canvas.height = picture.naturalHeight || picture.height;
  canvas.getContext("2d")!.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL("image/png");
}
