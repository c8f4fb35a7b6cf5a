import type { CDPSession, Page } from "playwright-core";

const READINGS = 5;
const MEGABYTE = 2 ** 20;

async function inspect<Result>(page: Page, read: (session: CDPSession) => Promise<Result>): Promise<Result> {
  const session = await page.context().newCDPSession(page);
  await page.waitForTimeout(1000);
  const result = await read(session);
  await session.detach();
  return result;
}

/** What a window still needs for its objects, its page and its buffers, in megabytes. */
export const memoryOf = (page: Page): Promise<number> =>
  inspect(page, async (session) => {
    // The browser's part swings by up to half a megabyte from one collection to the next.
    let least = Number.POSITIVE_INFINITY;
    for (let reading = 0; reading < READINGS; reading++) {
      await session.send("HeapProfiler.collectGarbage");
      const usage = (await session.send("Runtime.getHeapUsage")) as Record<string, number>;
      const { usedSize, embedderHeapUsedSize = 0, backingStorageSize = 0 } = usage;
      least = Math.min(least, usedSize! + embedderHeapUsedSize + backingStorageSize);
    }
    return least / MEGABYTE;
  });

interface HeapSnapshot {
  snapshot: { meta: { node_fields: string[]; node_types: [string[]] } };
  /** One node after the other, each as the numbers that `node_fields` names. */
  nodes: number[];
}

/** The same without the code that the browser has compiled. */
export const memoryWithoutCode = (page: Page): Promise<number> =>
  inspect(page, async (session) => {
    const chunks: string[] = [];
    session.on("HeapProfiler.addHeapSnapshotChunk", ({ chunk }) => chunks.push(chunk));
    await session.send("HeapProfiler.takeHeapSnapshot", { reportProgress: false });
    const { snapshot, nodes }: HeapSnapshot = JSON.parse(chunks.join(""));
    const { node_fields: fields, node_types: types } = snapshot.meta;
    const [typeAt, sizeAt] = [fields.indexOf("type"), fields.indexOf("self_size")];
    const code = types[0].indexOf("code");
    let size = 0;
    for (let node = 0; node < nodes.length; node += fields.length) {
      if (nodes[node + typeAt] !== code) size += nodes[node + sizeAt]!;
    }
    return size / MEGABYTE;
  });
