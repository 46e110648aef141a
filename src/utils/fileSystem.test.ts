/*
 * Stores and deletes pictures in a temporary data directory that is new for each test. The tests
 * compare the answered links with what is on the disk, above all to see that no link reaches a
 * file outside the uploads.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { deleteFile, uploadAvatarFile } from "./fileSystem.ts";
import { isOk } from "./response.ts";

const folders = ["uploads", "user-avatar"];
/**
 * The bytes are plain text, since storing doesn't look at the content.
 */
const raw = `data:image/jpeg;base64,${Buffer.from("picture").toString("base64")}`;
let base: string;

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), "tessaro-files-"));
  vi.stubEnv("ENV_FILE", "build");
  // The code asks for the data directory at each call, so setting it before each test is enough.
  vi.stubEnv("APP_DATA_DIR", base);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(base, { recursive: true });
});

async function upload(type: string | null | undefined, previous: string | null = null): Promise<string> {
  const result = await uploadAvatarFile({ type, raw }, previous, folders);
  // A failed upload gives a text that doesn't match the pattern of a link, so the test fails
  // there.
  return isOk(result) ? result.data.link : String(result);
}

// Only the part after the first slash counts, and only if it is on the list of extensions. The
// last type yields two dots, so it can't bring a path into the name.
test.each([
  ["image/jpeg", "jpeg"],
  [undefined, "png"],
  [null, "png"],
  ["text/html", "png"],
  ["image/svg+xml", "png"],
  ["image/../../x", "png"],
])("a picture of the type %s is stored as %s", async (type, extension) => {
  const link = await upload(type);
  expect(link).toMatch(new RegExp(`^\\./uploads/user-avatar/[0-9a-f-]{36}\\.${extension}$`));
  expect(readFileSync(join(base, link), "utf8")).toBe("picture");
});

test("a new picture replaces the previous one, a failed upload doesn't", async () => {
  const first = await upload("image/png");
  // Without a comma there is no content to store. The answer then carries the previous link, and
  // the file behind it stays.
  expect(await uploadAvatarFile({ raw: "no data URL" }, first, folders)).toMatchObject({
    status: "ERROR_INVALID_HANDLE",
    data: { link: first },
  });
  expect(existsSync(join(base, first))).toBe(true);
  await upload("image/png", first);
  expect(readdirSync(join(base, ...folders))).toHaveLength(1);
});

// Links are resolved before they are compared: the second one ends at config.json beside the
// uploads. The folder itself is refused too, because a path has to go on after it.
test.each(["./config.json", "./uploads/../config.json", "./uploads", "../config.json"])(
  "%s is not deleted: it's no uploaded file",
  async (link) => {
    await upload("image/png");
    writeFileSync(join(base, "config.json"), "{}");
    expect(await deleteFile(link)).toMatchObject({ status: "ERROR_ACCESS_DENIED" });
    expect(existsSync(join(base, "config.json"))).toBe(true);
  },
);

test("a missing file is a result, not an exception", async () => {
  expect(await deleteFile("./uploads/gone.png")).toMatchObject({ status: "UNEXPTED_ERROR" });
});
