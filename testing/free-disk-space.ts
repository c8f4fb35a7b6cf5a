import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import type { TestContext } from "node:test";

/** Has this process believe that its disks have so many megabytes free. Returns how to end that. */
export function pretendFreeSpace(test: TestContext, mb: number): () => void {
  const answer = async () => ({ bavail: mb, frsize: 1024 * 1024 });
  const { mock } = test.mock.method(fs, "statfs", answer as unknown as typeof fs.statfs);
  syncBuiltinESMExports();
  const restore = () => {
    mock.restore();
    syncBuiltinESMExports();
  };
  test.after(restore);
  return restore;
}
