import "./picture.css";
import { runCommand } from "../runtime/command.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { showToast } from "../runtime/messages.ts";
import { DEFAULT_AVATAR, showDefaultOnError } from "./photos.ts";

const LARGEST = 300;
const FILE_FIELD = "example-file-input-custom";

/** A chosen file in the form in which it travels inside JSON. */
interface FileRecord {
  name: string;
  size: number;
  type: string;
  lastModified: number;
  /** The content as a data address. */
  raw: string;
}

/** What was chosen for a box, until it is saved elsewhere or dropped. It may still be being read. */
const pictures = new WeakMap<Element, Promise<FileRecord | undefined>>();

export async function makeBlob(file: File): Promise<FileRecord> {
  const { name, size, type, lastModified } = file;
  const reader = new FileReader();
  return new Promise((resolve, reject) => {
    reader.onload = () => resolve({ name, size, type, lastModified, raw: String(reader.result) });
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

/** Shows each picture that is chosen on the page in its avatar box, and keeps it there. */
export function initInputFileListeners(): void {
  document.addEventListener("change", ({ target }) => {
    const [file] = (target instanceof HTMLInputElement && target.name === FILE_FIELD && target.files) || [];
    if (!file) return;
    for (const box of document.querySelectorAll(".j-avatar-row")) void keep(box, file);
    // The same file can be chosen again.
    (target as HTMLInputElement).value = "";
  });
}

/** A picture that this browser can't show, such as one in the form of a phone's own, nobody would ever see. */
async function keep(box: Element, file: File): Promise<void> {
  const before = pictures.get(box);
  const reading = makeBlob(file);
  const preview = reading.then(({ raw }) => scaledDown(raw)).catch(() => undefined);
  const picture = preview.then((shown) => (shown ? reading : before));
  pictures.set(box, picture);
  const shown = await preview;
  // By now the box may show somebody else.
  if (pictures.get(box) !== picture) return;
  if (shown) showAvatar(box, shown);
  else showToast("error", LANG_FILE.field.picture);
}

/** Waits until the picture has been read. */
export function pictureOf(box: Element): Promise<FileRecord | undefined> {
  return pictures.get(box) ?? Promise.resolve(undefined);
}

export function dropPicture(box: Element): void {
  pictures.delete(box);
  showAvatar(box, DEFAULT_AVATAR);
}

/** Deletes the stored picture. What the box shows by then, such as one that was chosen meanwhile, stays. */
export function deletePicture(box: Element, url: string, button: HTMLElement, refresh?: () => unknown): void {
  const chosen = pictures.get(box);
  const shown = box.firstElementChild;
  void runCommand({
    url,
    method: "DELETE",
    button,
    message: null,
    refresh: () => {
      if (pictures.get(box) === chosen && box.firstElementChild === shown) dropPicture(box);
      return refresh?.();
    },
  });
}

/** An address that gives no picture shows the default. */
export function showAvatar(box: Element, address: string | null): void {
  const image = new Image();
  image.name = "avatar-img";
  image.alt = "";
  image.className = "avatar avatar-xl";
  showDefaultOnError(image);
  image.src = address ?? DEFAULT_AVATAR;
  box.replaceChildren(image);
}

async function scaledDown(address: string): Promise<string> {
  const image = new Image();
  image.src = address;
  await image.decode();
  const { width, height } = image;
  const scale = Math.min(1, LARGEST / width, LARGEST / height);
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width: width * scale, height: height * scale });
  canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL();
}
