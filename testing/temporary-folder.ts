import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";

const folders: string[] = [];
const remove = (folder: string) => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });

// A program in such a folder ends after the folder's own clean-up, and writes its last files then.
process.on("exit", () => {
  for (const folder of folders) {
    try {
      remove(folder);
    } catch {
      // What is left of a folder must not fail tests that have passed.
    }
  }
});

/** A folder that is gone once the test has ended. */
export function temporaryFolder(test: Pick<TestContext, "after">): string {
  // A short name: sockets below it have at most 108 bytes for their path.
  const folder = mkdtempSync(join(tmpdir(), "v-"));
  folders.push(folder);
  test.after(() => remove(folder));
  return folder;
}

/** Every byte in the files below a folder, to be searched for what must not stand there. */
export function readAllFiles(folder: string): string {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => readFileSync(join(parentPath, name), "latin1"))
    .join("\n");
}
