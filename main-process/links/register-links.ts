import { join } from "node:path";
import { registerLinkHandler } from "#native/desktop-shell/link-handler.ts";
import type { CollectedEnvironment } from "#shared/environment/environment.ts";
import { DEEPLINK_PROTOCOLS } from "#shared/links/deeplink.ts";
import { logger } from "#shared/logger/logger.ts";
import { usualUserDataPath } from "../user-data-path.ts";

/** What tells where the account is. Without it, a start from the desktop would find another service. */
const SERVICE_VARIABLES = [
  "BACKEND_URL",
  "VELLMAR_BACKEND_PINS",
  "VELLMAR_GATEWAY_URL",
  "VELLMAR_REALTIME_URL",
  "VELLMAR_SIGNALLING_URL",
  "VELLMAR_ACCOUNT_SITE",
];

/** Registers this program as the handler of our links. An instance with a custom data folder does not. */
export async function registerLinks({ appPath, exePath, userDataPath }: CollectedEnvironment): Promise<void> {
  if (userDataPath !== usualUserDataPath()) return;
  const variables = SERVICE_VARIABLES.flatMap((name) =>
    process.env[name] ? `${name}=${process.env[name]}` : [],
  );
  try {
    await registerLinkHandler({
      name: "Vellmar",
      command: ["env", ...variables, exePath, join(appPath, "start.mjs")],
      icon: join(appPath, "ui-process/src/app/window/icon.svg"),
      schemes: [...DEEPLINK_PROTOCOLS],
    });
  } catch (error) {
    logger.exception("The program could not be registered for its links", error);
  }
}
