import { limitConcurrency } from "../limit-concurrency.ts";
import { LARGE_FILE_BYTES } from "./file-copier.ts";
import { foldPath, type Placed } from "./placed.ts";

/**
 * Works on many nodes at once, with the result of one after the other: a node waits for its folder and for an
 * earlier node of the same name, and a large file for the large file before it. `work` must not reject.
 */
export async function runTogether(
  nodes: Placed[],
  work: (node: Placed, index: number) => Promise<void>,
): Promise<void> {
  const limit = limitConcurrency();
  const byPath = new Map<string, Promise<void>>();
  let lastLargeFile: Promise<void> | undefined;
  const runs = nodes.map((node, index) => {
    const path = foldPath(node.destination);
    const { isDirectory, attrs } = node.source.origin;
    const isLarge = !isDirectory && attrs.size > LARGE_FILE_BYTES;
    const folder = path.slice(0, Math.max(path.lastIndexOf("/"), 0));
    const before = [byPath.get(path), byPath.get(folder), isLarge && lastLargeFile];
    // A large file does not queue behind all the small ones that follow it.
    const run = Promise.all(before).then(() =>
      isLarge ? work(node, index) : limit(() => work(node, index)),
    );
    byPath.set(path, run);
    if (isLarge) lastLargeFile = run;
    return run;
  });
  await Promise.all(runs);
}
