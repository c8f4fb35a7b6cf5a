import { join } from "node:path";
import { registerLinkHandler } from "#native/desktop-shell/link-handler.ts";
import type { CollectedEnvironment } from "#shared/environment/environment.ts";
import { DEEPLINK_PROTOCOLS } from "#shared/links/deeplink.ts";
import { logger } from "#shared/logger/logger.ts";
import { usualUserDataPath } from "../user-data-path.ts";

/** Registers this program as the handler of our links. An instance with a custom data folder does not. */
export async function registerLinks({ appPath, exePath, userDataPath }: CollectedEnvironment): Promise<void> {
  if (userDataPath !== usualUserDataPath()) return;
  try {
    await registerLinkHandler({
      name: "Vellmar",
      command: [exePath, join(appPath, "start.mjs")],
      icon: join(appPath, "ui-process/src/app/window/icon.svg"),
      schemes: [...DEEPLINK_PROTOCOLS],
    });
  } catch (error) {
    logger.exception("The program could not be registered for its links", error);
  }
}
