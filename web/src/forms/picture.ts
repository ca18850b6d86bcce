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

// The longer side of a photo that is too large, in pixels. Models see no more of it.
const photoSide = 3072;

// How many bytes a data URL stands for.
export const sizeOf = (address: string) => (address.length - address.indexOf(",") - 1) * 0.75;

function draw(picture: HTMLImageElement, kind: string, maxSide = Infinity): string {
  const [width, height] = [picture.naturalWidth || picture.width, picture.naturalHeight || picture.height];
  const scale = Math.min(1, maxSide / Math.max(width, height));
  const canvas = document.createElement("canvas");
  canvas.width = Math.ceil(width * scale);
  canvas.height = Math.ceil(height * scale);
  const pen = canvas.getContext("2d")!;
  // A JPEG has nothing transparent, which would become black.
  if (kind === "image/jpeg") {
    pen.fillStyle = "white";
    pen.fillRect(0, 0, canvas.width, canvas.height);
  }
  pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL(kind);
}

// A picture file for a language model, as a data URL. Other kinds are drawn as PNG, and what has more bytes than this
// as a smaller JPEG.
export async function readForModel(file: File, maxBytes: number): Promise<string> {
  const address = await readFile(file);
  const content = address.slice(address.indexOf(",") + 1);
  const kind = Object.entries(known).find(([start]) => content.startsWith(start))?.[1];
  const whole = kind && `data:image/${kind};base64,${content}`;
  if (whole && sizeOf(whole) <= maxBytes) return whole;
  const picture = await load(address);
  let drawn = whole ?? draw(picture, "image/png");
  for (let side = photoSide; sizeOf(drawn) > maxBytes; side /= 2) drawn = draw(picture, "image/jpeg", side);
  return drawn;
}
