/*
 * Presses keys in a page with one terminal and records who takes them: shortcuts, the terminal's
 * own requests and the data for the remote all add to one list in the page. The first test goes
 * through a table of chords for three places of the focus, then through events of a German
 * keyboard, then through the editing keys of a text field. The second sends the events of composed
 * letters without a pause and compares the text that results.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { openTerminalPage } from "./tests/open-terminal-page.ts";
import type {} from "./tests/terminal-page.ts";

declare global {
  /** Who got the last key press: actions by their names, and what went to the remote. */
  var takers: string[];
  // Kept by the page's own listener, so that `press` can ask after all handlers have run whether
  // the default was prevented.
  var lastKeyDown: KeyboardEvent;
}

type Place = "terminal" | "field" | "nowhere";

/** Who handles each chord in each place: a named action, the remote with what it is sent, or nobody. */
const chords: [chord: string, takers: Record<Place, string[]>][] = [
  ["Control+T", everywhere("openNewTab")],
  ["Control+K", everywhere("openCommandPalette")],
  ["Control+Shift+W", everywhere("closeTab")],
  ["Control+3", everywhere("switchToTab 3")],
  ["Alt+ArrowRight", everywhere("switchBottomTab")],
  // The terminal's own shortcuts; elsewhere the menu handles them.
  ["Control+Shift+F", onlyInTerminal("search")],
  ["Control+=", onlyInTerminal("zoom in")],
  ["Control+-", onlyInTerminal("zoom out")],
  ["Control+Alt+M", onlyInTerminal()],
  // Keys that a browser would act on.
  ["Control+W", onlyInTerminal("\x17")],
  ["Control+N", onlyInTerminal("\x0e")],
  ["Control+R", onlyInTerminal("\x12")],
  ["Control+Shift+Minus", onlyInTerminal("\x1f")],
  ["Control+Shift+Digit6", onlyInTerminal("\x1e")],
  ["Control+/", onlyInTerminal("\x1f")],
  ["Control+Tab", onlyInTerminal("\t")],
  ["F5", onlyInTerminal("\x1b[15~")],
  ["F11", onlyInTerminal("\x1b[23~")],
  ["Alt+D", onlyInTerminal("\x1bd")],
  ["Control+Shift+N", onlyInTerminal()],
];

/** The browser's editing keys in a text field. */
const editingKeys = ["x", "Control+A", "Control+C", "Control+ArrowLeft", "Control+Z", "Backspace"];

/**
 * The list must hold exactly this one entry. If a focused terminal also sent the chord to the
 * remote, a second entry would make the comparison fail.
 */
function everywhere(taker: string): Record<Place, string[]> {
  return { terminal: [taker], field: [taker], nowhere: [taker] };
}

/**
 * Without takers, as for Control+Alt+M, the chord must reach nobody, yet the test still expects it
 * to be kept from the browser.
 */
function onlyInTerminal(...takers: string[]): Record<Place, string[]> {
  return { terminal: takers, field: [], nowhere: [] };
}

const focus = (page: Page, place: Place) =>
  page.evaluate((place) => {
    // After this nothing has the focus, which is all that "nowhere" needs.
    (document.activeElement as HTMLElement | null)?.blur();
    if (place === "terminal") terminalPage.terminals.a!.focus();
    if (place === "field") document.querySelector<HTMLElement>("#field")!.focus();
  }, place);

/** Presses a chord, and reports who handled it and whether it was kept from the browser. */
async function press(page: Page, chord: string): Promise<{ takers: string[]; isKeptFromBrowser: boolean }> {
  // Emptied before each chord, so that the result holds nothing from an earlier one.
  await page.evaluate(() => {
    globalThis.takers = [];
  });
  await page.keyboard.press(chord);
  return page.evaluate(() => {
    // The page's `defaultPrevented` may differ from what the browser sees.
    const { get } = Object.getOwnPropertyDescriptor(Event.prototype, "defaultPrevented")!;
    // The getter of the prototype passes by a property that was set on the event itself.
    return { takers, isKeptFromBrowser: get!.call(lastKeyDown) };
  });
}

test("every key has exactly one handler, and none is left to the browser", async (t) => {
  const { page } = await openTerminalPage(t);
  await page.evaluate(async () => {
    const field = document.createElement("input");
    field.id = "field";
    document.body.prepend(field);
    const remember = (event: KeyboardEvent) => {
      globalThis.lastKeyDown = event;
    };
    // Registered before the terminal and the shortcuts exist, so that a handler added later cannot
    // stop the event before it is noted. A chord fires a keydown for each modifier first, so the
    // last one noted is that of the key itself.
    addEventListener("keydown", remember, { capture: true });

    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    terminal.onData.subscribe((text) => takers.push(text));
    terminal.onSearchRequest.subscribe(() => takers.push("search"));
    terminal.onZoomIn.subscribe(() => takers.push("zoom in"));
    terminal.onZoomOut.subscribe(() => takers.push("zoom out"));
    terminalPage.bindShortcuts();
    const offered = ["openNewTab", "openCommandPalette", "closeTab", "switchToTab", "switchBottomTab"];
    for (const name of offered) {
      // Name and arguments are joined: a call with 3 is recorded as "switchToTab 3", as the table
      // has it.
      terminalPage.shortcutsBinder.callbackMap.set(name, (...args) => takers.push([name, ...args].join(" ")));
    }
  });

  for (const place of ["terminal", "field", "nowhere"] as const) {
    // Set once for all chords of a place, so none of them may move the focus.
    await focus(page, place);
    for (const [chord, takers] of chords) {
      const expected = { takers: takers[place], isKeptFromBrowser: true };
      assert.deepEqual(await press(page, chord), expected, `${chord} in ${place}`);
    }
  }

  await focus(page, "terminal");
  const onGermanKeyboard = await page.evaluate(() => {
    globalThis.takers = [];
    for (const chord of [
      { key: "AltGraph", code: "AltRight", keyCode: 225, ctrlKey: true, modifierAltGraph: true },
      { key: "]", code: "Digit9", keyCode: 57, ctrlKey: true, modifierAltGraph: true },
      { key: "c", code: "KeyC", keyCode: 67, ctrlKey: true },
      { key: "AltGraph", code: "AltRight", keyCode: 225, modifierAltGraph: true },
      { key: "Enter", code: "Enter", keyCode: 13 },
      { key: "<", code: "IntlBackslash", keyCode: 226, altKey: true },
      { key: "/", code: "Digit7", keyCode: 55, altKey: true, shiftKey: true },
      { key: "6", code: "Numpad6", keyCode: 102, altKey: true },
    ]) {
      // The event has to bubble to reach handlers above the focused element, and to be cancelable
      // for them to prevent its default.
      const event = new KeyboardEvent("keydown", { ...chord, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(event);
    }
    return takers;
  });
  // Five of the eight events send something; both AltGraph presses and the 6 of the number pad
  // with Alt send nothing. Control keeps the lowest five bits of the character, so "]" (0x5d)
  // gives 0x1d and "c" (0x63) gives 0x03. Alt puts an escape before it. The character counts, not
  // the position: Digit7 here means "/".
  assert.deepEqual(onGermanKeyboard, ["\x1d", "\x03", "\r", "\x1b<", "\x1b/"]);

  await focus(page, "field");
  for (const key of editingKeys) {
    // The reverse of the chords above: a handler that took one of these would keep the user from
    // editing the field.
    assert.deepEqual(await press(page, key), { takers: [], isKeptFromBrowser: false }, key);
  }
});

test("letters made with dead keys arrive once and in order, however late the page comes to them", async (t) => {
  const { page } = await openTerminalPage(t);
  await page.evaluate(async () => {
    globalThis.takers = [];
    const terminal = await terminalPage.createTerminal("a", { place: "first" });
    terminal.onData.subscribe((text) => takers.push(text));
  });
  await focus(page, "terminal");
  const sent = await page.evaluate(() => {
    const field = document.activeElement as HTMLTextAreaElement;
    // Key code 229 is what browsers report for a key that an input method is handling.
    const press = (key: string, keyCode: number) =>
      field.dispatchEvent(new KeyboardEvent("keydown", { key, keyCode, bubbles: true, cancelable: true }));
    const input = (inputType: string, data: string) =>
      field.dispatchEvent(new InputEvent("input", { inputType, data, bubbles: true, composed: true }));
    // Plays a dead key and then its letter. For "é" the composition first holds "´" and then "é",
    // and only the end makes it final, so the accent must not arrive by itself.
    const compose = (letter: string) => {
      const before = field.value;
      press("Process", 229);
      field.dispatchEvent(new CompositionEvent("compositionstart"));
      for (const data of ["´", letter]) {
        if (data === letter) press("Process", 229);
        field.dispatchEvent(new CompositionEvent("compositionupdate", { data }));
        // Dispatched events do not change the field, so its value is set by hand. Starting from
        // `before` makes the letter replace the accent instead of following it.
        field.value = before + data;
        input("insertCompositionText", data);
      }
      field.dispatchEvent(new CompositionEvent("compositionend", { data: letter }));
    };
    compose("é");
    compose("á");
    // An ordinary key straight after a composition. Sent ahead of letters that are still pending,
    // it would end up before them.
    press("Enter", 13);
    compose("ó");
    // An input method also gives signs that it has not composed.
    for (const sign of ["。", "，"]) {
      press("Process", 229);
      // These come with an input event but no composition events, so a terminal that waited for a
      // composition to end would lose them.
      field.value += sign;
      input("insertText", sign);
    }
    press("Tab", 9);
    // Everything above runs in one go, so whatever the terminal has put off with a timer gets its
    // turn only during this wait. The pieces are joined because their order counts, not how the
    // text was split.
    return new Promise<string>((resolve) => setTimeout(() => resolve(takers.join("")), 50));
  });
  assert.equal(sent, "éá\ró。，\t");
});
