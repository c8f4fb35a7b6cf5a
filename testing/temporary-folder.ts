import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";

/** A folder that is gone once the test has ended, and with it whatever works in the folder. */
export function temporaryFolder(test: Pick<TestContext, "after">): string {
  // A short name: sockets below it have at most 108 bytes for their path.
  const folder = mkdtempSync(join(tmpdir(), "v-"));
  const remove = () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  // Clean-ups run in the order in which they were asked for. A program that was started in the folder writes its last
  // files as it ends, so the folder goes to the end of the line.
  test.after(() => test.after(remove));
  return folder;
}

/** Every byte in the files below a folder, to be searched for what must not stand there. */
export function readAllFiles(folder: string): string {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => readFileSync(join(parentPath, name), "latin1"))
    .join("\n");
}
