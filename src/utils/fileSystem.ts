import { existsSync, mkdirSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { join, resolve, sep } from "node:path";
import { v1 as uuid } from "uuid";
import { Log } from "./logger.ts";
import { attempt, type BasicResponse, BasicResponseFromError, failure, isOk, ok } from "./response.ts";
import { runtimeDir } from "./runtimeDir.ts";

const log = new Log("FILE_SYSTEM", undefined);

/** A picture as the browser sends it: `raw` is a data URL. */
export interface UploadedPicture {
  type?: string | null;
  raw: string;
}

/** Any other type is stored as png: a page or a drawing with script in it would run on the system's own address. */
const pictureExtensions = ["png", "jpeg", "jpg", "gif", "webp", "bmp"];

/** How the files begin that browsers show as pictures. A drawing is a page to them. */
const pictureStart = /^(\x89PNG|\xFF\xD8\xFF|GIF8|BM|RIFF.{4}WEBP|.{4}ftypavif)/s;

export function isPicture({ raw }: UploadedPicture): boolean {
  const start = raw.split(",", 2)[1]?.slice(0, 16) ?? "";
  return pictureStart.test(Buffer.from(start, "base64").toString("latin1"));
}

/** Makes the folders, each inside the one before, and answers their link as the browser sees it. */
export function linkFolderCreate(folders: readonly string[]): BasicResponse<{ link: string }> {
  try {
    let path = runtimeDir();
    for (const folder of folders) {
      path = join(path, folder);
      if (!existsSync(path)) mkdirSync(path);
    }
    return ok("Link folder create successfully", { link: folders.map((folder) => `/${folder}`).join("") });
  } catch (error) {
    return new BasicResponseFromError(error);
  }
}

/** Stores the new picture first and deletes the previous one then, so that a failed upload loses nothing. */
export function uploadAvatarFile(
  picture: UploadedPicture | null | undefined,
  previous: string | null,
  folders: readonly string[] | null,
): Promise<BasicResponse<{ link: string }>> {
  return attempt(async () => {
    if (!picture) return failure("ERROR_INVALID_DATA", "Null avatar value.", [picture, previous, folders]);
    const stored = await attempt(() => store(picture, folders));
    if (!isOk(stored)) {
      log.error(`uploadAvatar: ${stored.status} ${stored.message}`);
      const kept = { link: previous };
      return failure("ERROR_INVALID_HANDLE", "Upload file to folder done with errors", kept);
    }
    if (previous !== null) await deleteFile(previous);
    return ok("Upload file to folder done successfully", { link: stored.data.dst });
  });
}

/** Takes the link of a stored file. Links come from records that requests and imports can write. */
export function deleteFile(link: string): Promise<BasicResponse<{ dst: string }>> {
  return attempt(async () => {
    const path = pathOf(link);
    if (!path.startsWith(pathOf("uploads") + sep))
      return failure("ERROR_ACCESS_DENIED", "The file is not an uploaded one.", { dst: link });
    await rm(path);
    return ok("File successfully deleted", { dst: link });
  });
}

/** Rejects with a result when the file can't be written. */
export async function createFile(text: string, path: string): Promise<BasicResponse<undefined>> {
  await writeFile(path, text).catch((error) => {
    throw new BasicResponseFromError(error);
  });
  return ok(`Create file:[${path}] done successfully.`);
}

async function store(
  { type, raw }: UploadedPicture,
  folders: readonly string[] | null,
): Promise<BasicResponse<{ dst: string }>> {
  if (!folders) return failure("ERROR_INVALID_DATA", "No attach file to requset. Or pattern dir is null");
  const created = linkFolderCreate(folders);
  if (!isOk(created)) return created as BasicResponse<never>;
  const [, content] = raw.split(",");
  if (content === undefined) return failure("ERROR_INVALID_DATA", "The picture is no data URL.");
  const dst = `.${created.data.link}/${uuid()}.${extensionOf(type)}`;
  try {
    await writeFile(pathOf(dst), Buffer.from(content, "base64"));
  } catch (error) {
    await rm(pathOf(dst), { force: true });
    throw error;
  }
  return ok("WR_OK", { dst });
}

function extensionOf(type: string | null | undefined): string {
  const subtype = type?.split("/")[1] ?? "";
  return pictureExtensions.includes(subtype) ? subtype : "png";
}

/** Links are relative to the data directory, wherever the process runs. */
function pathOf(link: string): string {
  return resolve(runtimeDir(), link);
}
