import { mainLink } from "#page-bridge/main-link.ts";
import { RECORDS_WANTED_CHANNEL } from "#shared/channels.ts";

let hasAsked = false;

/**
 * The settings window opens without the user's hosts, keys and so on, which few of its pages show, and which can take
 * longer to arrive than all the rest. It asks for them when its first page is there and drawn.
 */
export function askForRecords(): void {
  if (hasAsked) return;
  hasAsked = true;
  requestIdleCallback(() => mainLink.emit(RECORDS_WANTED_CHANNEL));
}
