/*
 * Loads the kit page and puts the handles on the global object, where code evaluated by tests
 * finds them.
 */
import "../page/kit-page.tsx";
import * as kit from "../index.ts";
import { shortcutEvents } from "../menus/shortcut-events.ts";
import { show, takeEvents } from "./scenes.tsx";

/** What tests can reach on the page. */
const handles = { exported: kit as Record<string, unknown>, show, takeEvents, shortcutEvents };
declare global {
  var kitTests: typeof handles;
}
globalThis.kitTests = handles;
