import { dirname, join, normalize } from "node:path";
import { models } from "../models/index.ts";
import { builtIn, type UserInfo, type UserRecord } from "../models/user.ts";
import { deleteFile, type UploadedPicture, uploadAvatarFile } from "../utils/fileSystem.ts";
import { type BasicResponse, isOk } from "../utils/response.ts";
import { Turns } from "../utils/turns.ts";

const folders = ["uploads", "user-avatar"];

/** Two changes of one account at once would both replace the same picture, and the first new one would stay behind. */
const changes = new Turns();

/** Answers the link of the stored picture. Without one, or if it can't be stored, the account does without. */
export async function storePicture(picture: UploadedPicture | null | undefined): Promise<string | undefined> {
  const stored = await uploadAvatarFile(picture, null, folders);
  return isOk(stored) ? stored.data.link : undefined;
}

/** The link may come from a loaded database and name any file. */
export async function deletePicture(link: string | null | undefined): Promise<void> {
  if (link && dirname(normalize(link)) === join(...folders)) await deleteFile(link);
}

/** Changes an account, and its picture when there is a new one. Only the file in use stays. */
export function changeAccount(
  id: number | undefined,
  info: UserInfo,
  picture: UploadedPicture | null | undefined,
): Promise<BasicResponse<UserRecord>> {
  return changes.take(id, async () => {
    const imgDist = id === builtIn.id ? undefined : await storePicture(picture);
    const changed = await models.User.changeInfo({ ...info, imgDist }, id);
    if (imgDist) await deletePicture(isOk(changed) ? changed.data.imgDist : imgDist);
    return changed;
  });
}

export function removePicture(id: number): Promise<BasicResponse<UserRecord>> {
  return changes.take(id, async () => {
    const changed = await models.User.deleteAvatar(id);
    if (isOk(changed)) await deletePicture(changed.data.imgDist);
    return changed;
  });
}
