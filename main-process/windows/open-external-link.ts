import { openWithSystem } from "#native/desktop-shell/opener.ts";
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";
import type { ExternalLink } from "#shared/bridge-modules.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { failureOf } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { isDarkModeSelector } from "#shared/state/ui.ts";
import type { MainApplication } from "../application/main-application.ts";

const websiteSize = { width: 1280, height: 800 };
const websiteSchemes = ["http:", "https:"];

/**
 * Leaves the program: for a website a window of its own or the user's browser, for an address the mail program. Gives
 * the window, where it is one of ours.
 */
export async function openExternalLink(
  app: MainApplication,
  link: ExternalLink,
): Promise<ShellWindow | undefined> {
  if (app.isClosing) return undefined;
  const scheme = URL.parse(link.url)?.protocol;
  try {
    const isWebsite = scheme && websiteSchemes.includes(scheme);
    // Other schemes could launch any of the user's programs with data from a server or a record.
    if (!isWebsite && scheme !== "mailto:") throw new Error("The scheme is not allowed");
    if (isWebsite && showsWebsitesItself()) return openWebsiteWindow(app, link);
    await openWithSystem(link.url);
  } catch (error) {
    const { message } = failureOf(error);
    logger.exception(`Cannot open a URL with the '${scheme ?? "unknown"}' protocol: ${message}`);
  }
  return undefined;
}

function openWebsiteWindow({ shell, store }: MainApplication, { title, url }: ExternalLink): ShellWindow {
  const isDark = isDarkModeSelector(store.getState());
  return shell.openWebsite({ url, title: title || "Website", isDark, bounds: websiteSize });
}

function showsWebsitesItself(): boolean {
  const environment = getEnvironment();
  return environment.platform === "linux" && !environment.isOfficialFlatpak;
}
