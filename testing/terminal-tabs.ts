import type { Page } from "playwright-core";

/** Generous, for a busy machine. */
const PATIENCE_MS = 60_000;

/** Waits until the window takes keys. It drops them while nobody knows yet who is using the program. */
export const untilUserIsKnown = (page: Page) =>
  page.waitForFunction(() => storeForUi.store.getState().authorized);

/** The whole text of the visible terminal (of several, the focused one), including scrollback, with wrapped lines joined. */
export const terminalText = (page: Page): Promise<string> =>
  page.evaluate(() => {
    const visible = [...singletonsForUi.mediatorPool.values()].filter(({ terminalApi }) =>
      terminalApi.terminal.element?.checkVisibility(),
    );
    const shown =
      visible.find(({ terminalApi }) => terminalApi.textareaElement === document.activeElement) ?? visible[0];
    const buffer = shown?.terminalApi.terminal.buffer.active;
    let text = "";
    for (let row = 0; buffer && row < buffer.length; row++) {
      const line = buffer.getLine(row)!;
      text +=
        (row > 0 && !line.isWrapped ? "\n" : "") +
        line.translateToString(!buffer.getLine(row + 1)?.isWrapped);
    }
    return text.trimEnd();
  });

/** Waits until the visible terminal shows this, and returns its whole text. */
export async function untilTerminalSays(
  page: Page,
  said: string | RegExp,
  patience = PATIENCE_MS,
): Promise<string> {
  const end = Date.now() + patience;
  while (true) {
    const text = await terminalText(page);
    if (typeof said === "string" ? text.includes(said) : said.test(text)) return text;
    if (Date.now() > end) throw new Error(`The terminal never said ${said}:\n${text}`);
    await page.waitForTimeout(50);
  }
}

let runCount = 0;

/** Types a command, and gives what it prints. */
export async function runInTerminal(page: Page, command: string): Promise<string> {
  await untilTerminalHasFocus(page);
  // The echoed command must not look like its output, nor may the answer to an earlier one.
  const mark = ++runCount;
  await page.keyboard.type(`echo "<${mark}"; ${command}; echo "${mark}>"`);
  await page.keyboard.press("Enter");
  const answer = new RegExp(`\\n<${mark}\\n((?:[\\s\\S]*\\n)?)${mark}>`);
  return answer.exec(await untilTerminalSays(page, answer))![1]!.trim();
}

/** The connection state of every terminal, in the order in which they were opened. */
export const connectionProcesses = (page: Page): Promise<string[]> =>
  page.evaluate(() =>
    Object.values(storeForUi.store.getState().terminals.all).map(
      ({ connectionProcess }) => connectionProcess,
    ),
  );

export async function untilConnected(page: Page): Promise<void> {
  await page.waitForFunction(() => {
    const terminals = Object.values(storeForUi.store.getState().terminals.all);
    return terminals.length > 0 && terminals.every((each) => each.connectionProcess === "succeeded");
  });
}

export const untilDropped = (page: Page) =>
  page.waitForFunction(() =>
    Object.values(storeForUi.store.getState().terminals.all).some((each) => each.disconnectTimestamp),
  );

/** A terminal takes the focus a moment after it is connected: what is typed before that is lost. */
export const untilTerminalHasFocus = (page: Page) =>
  page.waitForFunction(() => document.activeElement?.matches(".xterm-helper-textarea"));

/** Keys that follow the end of a session without a pause are taken for the rest of what was typed there. */
export const pauseTyping = (page: Page) => page.waitForTimeout(1100);
