import { dirname, join, normalize } from "node:path";
import { deleteFile, type UploadedPicture, uploadAvatarFile } from "../utils/fileSystem.ts";
import { type BasicResponse, isOk } from "../utils/response.ts";
import { Turns } from "../utils/turns.ts";

type Picture = UploadedPicture | null | undefined;

/** Somebody with a picture, as stored before a change. */
interface Pictured {
  imgDist: string | null;
}

/** The pictures of accounts, or those of people. Of each record only the file in use stays. */
export class Pictures {
  private readonly folders: readonly string[];
  /** Two changes of one record at once would both replace the same picture, and the first new one would stay behind. */
  private readonly changes = new Turns();

  constructor(folder: string) {
    this.folders = ["uploads", folder];
  }

  /** Answers the link of the stored picture. Without one, or if it can't be stored, its owner does without. */
  async store(picture: Picture): Promise<string | undefined> {
    const stored = await uploadAvatarFile(picture, null, this.folders);
    return isOk(stored) ? stored.data.link : undefined;
  }

  /** The link may come from a loaded database and name any file. */
  async delete(link: string | null | undefined): Promise<void> {
    if (link && dirname(normalize(link)) === join(...this.folders)) await deleteFile(link);
  }

  /** Changes a record, with the link of the new picture if there is one. */
  replace<Owner extends Pictured>(
    id: number | undefined,
    picture: Picture,
    change: (link: string | undefined) => Promise<BasicResponse<Owner>>,
  ): Promise<BasicResponse<Owner>> {
    return this.changes.take(id, async () => {
      const link = await this.store(picture);
      const changed = await change(link);
      if (link) await this.delete(isOk(changed) ? changed.data.imgDist : link);
      return changed;
    });
  }

  /** The file goes once the record does without it. */
  remove<Owner extends Pictured>(
    id: number,
    clear: () => Promise<BasicResponse<Owner>>,
  ): Promise<BasicResponse<Owner>> {
    return this.changes.take(id, async () => {
      const cleared = await clear();
      if (isOk(cleared)) await this.delete(cleared.data.imgDist);
      return cleared;
    });
  }
}
