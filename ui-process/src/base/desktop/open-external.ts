import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import type { ExternalLink } from "#shared/bridge-modules.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import { logger } from "#shared/logger/logger.ts";

/** Opens a link outside the program, without waiting for the result. */
export function openExternal(link: ExternalLink): void {
  loadFromBridge(WINDOWS_MODULE)
    .openExternalLink(link)
    .catch((error) => logger.exception("A link could not be opened", error));
}
