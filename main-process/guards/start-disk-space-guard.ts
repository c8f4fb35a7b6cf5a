import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import type { MainApplication } from "../application/main-application.ts";
import { DiskSpaceGuard } from "./disk-space-guard.ts";

export function startDiskSpaceGuard(app: MainApplication): void {
  const { shell, options } = app;
  new DiskSpaceGuard({
    userDataPath: options.userDataPath,
    shell,
    showMessageBox: (box, place) => showMessageBox(shell, box, place),
    async showWindow() {
      await app.firstWindow;
      return (await app.showPrimaryWindowForAnAction())?.id;
    },
    onClosing() {
      app.isClosing = true;
    },
  }).start();
}
