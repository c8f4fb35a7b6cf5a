import "../page/kit-page.tsx";
import { shortcutEvents } from "../../base/shortcuts/shortcut-events.ts";
import * as kit from "../index.ts";
import { show, takeEvents } from "./scenes.tsx";

/** What tests can reach on the page. */
const handles = { exported: kit as Record<string, unknown>, show, takeEvents, shortcutEvents };
declare global {
  var kitTests: typeof handles;
}
globalThis.kitTests = handles;
