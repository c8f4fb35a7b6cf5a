/*
 * Writes underscores into a terminal and checks, for each font family at four sizes, that its rows
 * do not cut them off. Each case compares the ink drawn at the line height in use with the ink at
 * 1.5, which stands for whole characters. Failures are collected, so one run names them all.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { fontFamilies } from "#shared/terminal/fonts.ts";
import { openTerminalPage } from "../tests/open-terminal-page.ts";

test("the rows show whole underscores in every font", async (t) => {
  const { page } = await openTerminalPage(t);
  await page.evaluate(async () => {
    const { terminal } = await terminalPage.createTerminal("a", { place: "first" });
    // Hides the cursor, which would count as ink, and writes on the second row.
    terminal.write("\x1b[?25l\r\n____");
  });
  /** How much of the underscores is drawn. */
  const ink = async (lineHeight?: number) => {
    await page.evaluate(async (lineHeight) => {
      const { terminal } = terminalPage.terminals.a!;
      if (lineHeight) terminal.options.lineHeight = lineHeight;
      // The callback of a frame runs before that frame is painted, so a second one is awaited.
      await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
    }, lineHeight);
    const picture = await page.screenshot({ clip: { x: 0, y: 0, width: 120, height: 200 } });
    return page.evaluate(async (base64) => {
      const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
      const bitmap = await createImageBitmap(new Blob([bytes]));
      const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext("2d")!;
      context.drawImage(bitmap, 0, 0);
      const { data } = context.getImageData(0, 0, bitmap.width, bitmap.height);
      // Each channel is compared with the same channel of the first pixel, so background adds 0:
      // index 6 is held against index 2.
      return data.reduce((sum, value, at) => sum + Math.abs(value - data[at % 4]!), 0);
    }, picture.toString("base64"));
  };
  const cut: string[] = [];
  for (const family of fontFamilies) {
    for (const size of [10, 14, 19, 27]) {
      await page.evaluate(
        async ([family, size]) => {
          const terminalApi = terminalPage.terminals.a!;
          terminalApi.setFontSize(size);
          terminalApi.setFontFamily(family);
          while (!terminalApi.terminal.options.fontFamily!.includes(`"${family}"`)) {
            await new Promise(requestAnimationFrame);
          }
        },
        [family, size] as const,
      );
      const [drawn, whole] = [await ink(), await ink(1.5)];
      // Allows for 2 percent less: of 10000, 9900 passes and 9700 is reported.
      if (drawn < whole * 0.98) cut.push(`${family} ${size}: ${drawn} of ${whole}`);
    }
  }
  assert.deepEqual(cut, []);
});
