import type { Locator } from "playwright-core";

/** Drops a file of this machine on an element, as the desktop does. */
export async function dropFile(target: Locator, path: string): Promise<void> {
  // Hovering waits until the element has stopped moving.
  await target.hover();
  const { x, y, width, height } = (await target.boundingBox())!;
  const session = await target.page().context().newCDPSession(target.page());
  const drag = {
    x: x + width / 2,
    y: y + height / 2,
    data: { items: [], files: [path], dragOperationsMask: 1 },
  };
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await session.send("Input.dispatchDragEvent", { type, ...drag });
  }
  await session.detach();
}
