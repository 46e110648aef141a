import { pause } from "../runtime/connection.ts";

const AGAIN_MS = 3000;

export const DEFAULT_AVATAR = "/img/default-user-icon.svg";

/** Fetches the photos that come into view. The browser's own lazy loading fetches dozens below them too. */
const inView = new IntersectionObserver((entries) => {
  for (const { target, isIntersecting } of entries) {
    if (!isIntersecting || !(target instanceof HTMLImageElement)) continue;
    inView.unobserve(target);
    target.src = target.dataset.src ?? DEFAULT_AVATAR;
  }
});

/** Shows a photo once it comes into view; the default picture until then, and where there is none. */
export function showPhoto(image: HTMLImageElement, address: string | null | undefined): void {
  inView.unobserve(image);
  showDefaultOnError(image);
  image.src = DEFAULT_AVATAR;
  if (!address) return;
  image.dataset.src = address;
  inView.observe(image);
}

/** Has an image whose address gives no picture show the default one. */
export function showDefaultOnError(image: HTMLImageElement): void {
  image.onerror = () => {
    image.onerror = null;
    image.src = DEFAULT_AVATAR;
  };
}

type PhotoKind = "src" | "background-image";

/** Whether an address gives a picture, as the server has said, for as long as the page is open. */
const UserPhotoGlobal = new Map<string, boolean>();

export function drowPhoto(kind: string, element: HTMLElement, address: string): void {
  if (kind === "src") (element as HTMLImageElement).src = address;
  if (kind === "background-image") element.style.backgroundImage = `url("${encodeURI(address)}")`;
}

/** Shows a photo, or the default until it's here and where there is none. */
export async function checkingPhoto(
  kind: PhotoKind | string,
  element: HTMLElement,
  address: string | null | undefined,
  defaultAddress = DEFAULT_AVATAR,
): Promise<false | undefined> {
  if (kind !== "src" && kind !== "background-image") return false;
  drowPhoto(kind, element, defaultAddress);
  if (address && (UserPhotoGlobal.get(address) ?? (await answers(address, element))))
    drowPhoto(kind, element, address);
}

/** Asks until the server knows, as long as the page shows the element. */
async function answers(address: string, element: Element): Promise<boolean> {
  const reply = await fetch(address).catch(() => undefined);
  // Read to its end, it comes out of the browser's cache from now on.
  const picture = await reply?.arrayBuffer().catch(() => undefined);
  if (!reply || !picture || reply.status >= 500) {
    await pause(AGAIN_MS);
    return element.isConnected && answers(address, element);
  }
  // An answer about something else says nothing of the photo.
  if (reply.ok || reply.status === 404) UserPhotoGlobal.set(address, reply.ok);
  return reply.ok;
}
