import { writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { z } from "zod";
import { chooseFiles } from "#native/desktop-shell/dialogs.ts";
import type { FileChoice } from "#native/desktop-shell/file-choice.ts";
import type { ConnectionInNewWindow } from "#shared/actions/windows.ts";
import type { Windows } from "#shared/bridge-modules.ts";
import { ACCOUNT_SITE_PATH } from "#shared/cloud/sign-on.ts";
import { endpoints } from "#shared/endpoints.ts";
import { LARGEST_IMPORT_FILE_MB } from "#shared/import/import-input.ts";
import { buildHostSharingLink } from "#shared/links/host-sharing-link.ts";
import { readRegularFile } from "#shared/node/read-regular-file.ts";
import { Host } from "#shared/records/host.ts";
import type { MainApplication } from "../application/main-application.ts";
import { readKnownHostsFile } from "../dialogs/read-known-hosts-file.ts";
import { chooseSshFile } from "../keys/choose-ssh-file.ts";
import { openExternalLink } from "./open-external-link.ts";
import { openFixedPage } from "./open-fixed-page.ts";

const connectionList = z.array(
  z.looseObject({ connection: z.looseObject({ id: z.string(), protocol: z.string().nullable() }) }),
);

/** The window operations that the page of one window may call. */
export function windowsForPage(app: MainApplication, windowId: number): Windows {
  return {
    openExternalLink: async (link) => void (await openExternalLink(app, link)),
    openFixedPage: (page) => openFixedPage(app, page, windowId),
    async buildHostSharingLink(host) {
      const { accountSite, namedCloudService } = endpoints;
      // Nobody else can reach the service that the program runs for itself.
      const site = accountSite || (namedCloudService && namedCloudService + ACCOUNT_SITE_PATH);
      return buildHostSharingLink(new Host(host), site);
    },
    getSupportAddress: () => endpoints.supportEmail,
    async saveToFile(proposedName, data) {
      const choice: FileChoice = {
        kind: "save",
        title: "Select the File Path to save",
        buttonLabel: "Save",
        defaultPath: join(app.options.environment.downloadsPath, proposedName),
      };
      const [path] = (await chooseFiles(app.shell, choice, { windowId })) ?? [];
      if (path) await writeFile(path, data);
      return Boolean(path);
    },
    async readKnownHostsFile() {
      const path = await chooseSshFile(app, windowId, "Select a known_hosts file");
      return path ? readKnownHostsFile(path) : undefined;
    },
    async readImportFile(filters) {
      const choice: FileChoice = {
        kind: "open",
        title: "Select a file to import",
        buttonLabel: "Import",
        showsHidden: true,
        filters,
      };
      const [path] = (await chooseFiles(app.shell, choice, { windowId })) ?? [];
      if (!path) return undefined;
      const bytes = await readRegularFile(path, LARGEST_IMPORT_FILE_MB).catch(() => new Uint8Array());
      return { name: basename(path), bytes };
    },
    async openConnectionsInNewWindow(connections) {
      if (!connectionList.safeParse(connections).success) return;
      await app.makeNewPrimaryWindow(connections as ConnectionInNewWindow[]);
    },
    popUpMenu(x, y) {
      const window = app.shell.windows.find(({ id }) => id === windowId);
      void window?.page.then((page) => page.popUpMenu(x, y));
    },
    restartAndUpdate: () => app.updateManager?.restartAndUpdate(),
  };
}
