import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import { type FixedPage, linkToFixedPage } from "#shared/fixed-pages.ts";
import { isDarkModeSelector } from "#shared/state/ui.ts";
import type { MainApplication } from "../application/main-application.ts";
import { DOCUMENTATION_FOLDER, getPagesFolder } from "../pages-folder.ts";
import { openExternalLink } from "./open-external-link.ts";

/** Shows one of the maker's pages, or says over the asking window that there is none. */
export async function openFixedPage(
  app: MainApplication,
  page: FixedPage,
  windowId = app.shell.focusedWindow?.id,
): Promise<void> {
  const { title, url } = linkToFixedPage(page);
  if (url) return void (await openExternalLink(app, { title, url }));
  if (page === "Documentation") return openOwnDocumentation(app, title);
  const detail = "This installation has no such page.";
  await showMessageBox(
    app.shell,
    { type: "info", title, message: title, detail, buttons: ["OK"] },
    { windowId },
  );
}

async function openOwnDocumentation({ shell, store }: MainApplication, title: string): Promise<void> {
  const url = pathToFileURL(join(await getPagesFolder(), DOCUMENTATION_FOLDER, "using-vellmar.html")).href;
  const isDark = isDarkModeSelector(store.getState());
  shell.openWebsite({ url, title, isDark, bounds: { width: 900, height: 800 } });
}
