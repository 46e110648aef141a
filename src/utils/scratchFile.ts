import { randomUUID } from "node:crypto";
import { type FileHandle, open, rm } from "node:fs/promises";
import { join } from "node:path";

/** Values that wait on the disk, because there are too many for the memory. The file has no name, and so ends with the process. */
export class ScratchFile {
  private length = 0;

  private constructor(private readonly file: FileHandle) {}

  static async open(folder: string): Promise<ScratchFile> {
    const path = join(folder, `${randomUUID()}.unfinished`);
    const file = await open(path, "wx+", 0o600);
    await rm(path);
    return new ScratchFile(file);
  }

  /** Stores a value, and answers what reads it again. The next one has to wait until this one is stored. */
  async put<Value>(value: Value): Promise<() => Promise<Value>> {
    const bytes = Buffer.from(JSON.stringify(value));
    const position = this.length;
    this.length += bytes.length;
    await this.file.writeFile(bytes);
    return async () => {
      const read = Buffer.alloc(bytes.length);
      await this.file.read(read, 0, read.length, position);
      return JSON.parse(read.toString());
    };
  }

  close(): Promise<void> {
    return this.file.close();
  }
}
