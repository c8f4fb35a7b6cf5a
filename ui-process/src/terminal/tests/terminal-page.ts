/*
 * Gives tests a handle inside the browser: an object on globalThis that makes terminals, joins
 * them to programs and reads their text. Terminals are kept by ID, and the other methods look them
 * up there, so createTerminal has to come first. Input and size changes go over the main link to
 * the shells on the server, and output comes back as events. The page marks itself as ready only
 * when all this is in place.
 */
import * as emulator from "@xterm/xterm";
import { mainLink } from "#page-bridge/main-link.ts";
import { type EnvironmentInfo, provideEnvironment } from "#shared/environment/environment.ts";
import { defaultPresets } from "#shared/shortcuts/default-schemes.ts";
import { sanitizeSchemes } from "#shared/shortcuts/sanitize-schemes.ts";
import { colorSchemes } from "#shared/terminal/color-schemes.ts";
import { suppressBrowserHabits } from "../../app/window/browser-habits.ts";
import { windowClipboard } from "../../base/desktop/clipboard.ts";
import { shortcutsBinder } from "../../base/shortcuts/shortcuts-binder.ts";
import { serializeHiddenModes } from "../emulator-internals.ts";
import { TerminalApi, type TerminalApiInit } from "../terminal-api.ts";
import type { ShellsForPage } from "./serve-terminal-page.ts";

interface PageOptions extends Partial<Omit<TerminalApiInit, "id">> {
  /** The element in which to show the terminal; by default it stays off the page. */
  place?: string;
  scheme?: string;
  fontFamily?: string;
  fontSize?: number;
}

/**
 * The module waits here, so nothing below runs before the environment is known.
 */
const environment: EnvironmentInfo = await (await fetch("/environment.json")).json();

const page = {
  emulator,
  shortcutsBinder,
  colorSchemes,
  windowClipboard,
  serializeHiddenModes,
  shells: mainLink.use<ShellsForPage>("shells"),
  terminals: {} as Record<string, TerminalApi>,

  async createTerminal(id: string, options: PageOptions = {}): Promise<TerminalApi> {
    const {
      place,
      scheme = "vellmar dark",
      fontFamily = "Source Code Pro",
      fontSize = 14,
      ...init
    } = options;
    // The remaining options come last, so a test can put its own clipboard or emulator in place of
    // the usual one.
    const terminal = new TerminalApi({ id, emulator, clipboard: windowClipboard, ...init });
    page.terminals[id] = terminal;
    terminal.setFontFamily(fontFamily);
    terminal.setFontSize(fontSize);
    terminal.setTheme(colorSchemes.get(scheme, "", true));
    terminal.setKeywordsHighlighting(true);
    if (place) {
      const container = document.getElementById(place)!;
      container.style.background = colorSchemes.get(scheme, "", true).backgroundColor;
      // Font and theme are set before the terminal is shown, and the caller gets it only when the
      // move is complete.
      await terminal.moveTo(container);
    }
    return terminal;
  },

  /** Binds the shortcuts that a fresh installation has. */
  bindShortcuts(): void {
    const platform = environment.platform;
    const schemes = sanitizeSchemes({}, defaultPresets(platform));
    // With no schemes of the user's own, the presets for the platform remain, and the first is
    // bound.
    shortcutsBinder.bind(Object.values(schemes)[0]);
  },

  /** Connects a terminal to a program on a pseudo-terminal; resolves when the program runs. */
  async run(id: string, command: string[], env: Record<string, string> = {}): Promise<void> {
    const terminal = page.terminals[id]!;
    // All listeners are attached before the program starts, so its first output has somewhere to
    // go. The starting size is the terminal's current one, and later changes follow through
    // onResize.
    mainLink.on<string>(`output ${id}`, (text) => terminal.write(text));
    terminal.onData.subscribe((text) => void page.shells.send(id, text));
    terminal.onBinary.subscribe((bytes) => void page.shells.sendBytes(id, bytes));
    terminal.onResize.subscribe(({ cols, rows }) => void page.shells.resize(id, cols, rows));
    await page.shells.start(id, { command, env, ...terminal.size });
  },

  /** Waits until the screen, or what is above it, holds a text. */
  async waitFor(id: string, text: string | RegExp): Promise<string> {
    // Text that is already there ends the wait at once, even if it is left from an earlier
    // command. A pattern must not have the g or y flag, since test would then start from where its
    // last match ended.
    const { terminal } = page.terminals[id]!;
    while (true) {
      const content = page.textOf(id);
      if (typeof text === "string" ? content.includes(text) : text.test(content)) return content;
      // The listener is attached in the same turn as the check above, so no output can slip in
      // between. It serves for one write and is then disposed of.
      await new Promise<void>((resolve) => {
        const subscription = terminal.onWriteParsed(() => {
          subscription.dispose();
          resolve();
        });
      });
    }
  },

  /** Everything in the terminal's buffer, line by line. */
  textOf(id: string): string {
    // This is the alternate buffer while a full-screen program uses it.
    const { active } = page.terminals[id]!.terminal.buffer;
    const lines = Array.from({ length: active.length }, (_, line) => active.getLine(line)!);
    // Cells at the end of a line that were never written are left out, but written spaces stay, so
    // a prompt of "$ " can be found. A long line that wraps is broken here too.
    return lines.map((line) => line.translateToString(true)).join("\n");
  },
};

type TerminalPage = typeof page;

declare global {
  // Only var makes the name a property of globalThis for the type checker.
  var terminalPage: TerminalPage;
}

provideEnvironment(() => environment);
suppressBrowserHabits();
globalThis.terminalPage = page;
// Comes last because openTerminalPage waits for this mark before it lets a test use terminalPage.
document.body.dataset.ready = "true";
