export const DEFAULT_AVATAR = "/img/default-user-icon.svg";

type PhotoKind = "src" | "background-image";

/** Whether an address gives a picture, for as long as the page is open. */
const UserPhotoGlobal = new Map<string, boolean>();

export function drowPhoto(kind: string, element: HTMLElement, address: string): void {
  if (kind === "src") (element as HTMLImageElement).src = address;
  if (kind === "background-image") element.style.backgroundImage = `url("${encodeURI(address)}")`;
}

/** Shows a photo, or the default where there is none. Each address is asked for once. */
export async function checkingPhoto(
  kind: PhotoKind | string,
  element: HTMLElement,
  address: string | null | undefined,
  defaultAddress = DEFAULT_AVATAR,
): Promise<false | undefined> {
  if (kind !== "src" && kind !== "background-image") return false;
  const exists = Boolean(address) && (UserPhotoGlobal.get(address ?? "") ?? (await answers(address ?? "")));
  UserPhotoGlobal.set(address ?? "", exists);
  drowPhoto(kind, element, exists && address ? address : defaultAddress);
}

async function answers(address: string): Promise<boolean> {
  const reply = await fetch(address).catch(() => undefined);
  return reply?.ok ?? false;
}
