import { z } from "zod";
import type { ConnectionInNewWindow } from "#shared/actions/windows.ts";
import type { Windows } from "#shared/bridge-modules.ts";
import { endpoints } from "#shared/endpoints.ts";
import { linkToFixedPage } from "#shared/fixed-pages.ts";
import type { MainApplication } from "../application/main-application.ts";
import { openExternalLink } from "./open-external-link.ts";

const connectionList = z.array(
  z.looseObject({ connection: z.looseObject({ id: z.string(), protocol: z.string() }) }),
);

/** What the page of one window may ask for. */
export function windowsForPage(app: MainApplication, windowId: number): Windows {
  return {
    openExternalLink: (link) => openExternalLink(app, link),
    openFixedPage: (page) => openExternalLink(app, linkToFixedPage(page)),
    getSupportAddress: () => endpoints.supportEmail,
    async openConnectionsInNewWindow(connections) {
      if (!connectionList.safeParse(connections).success) return;
      await app.makeNewPrimaryWindow(connections as ConnectionInNewWindow[]);
    },
    popUpMenu(x, y) {
      const window = app.shell.windows.find(({ id }) => id === windowId);
      void window?.page.then((page) => page.popUpMenu(x, y));
    },
    wasAppOpenedWithDeeplink: () => app.options.deeplink !== null,
  };
}
