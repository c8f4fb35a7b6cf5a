import { showMessageBox } from "#native/desktop-shell/dialogs.ts";
import type { MessageBox } from "#native/desktop-shell/message-box.ts";
import { analytics } from "#shared/actions/analytics.ts";
import {
  getVaultTabOnScreen,
  homePathSelector,
  openLocalTerminal,
  openSerialConnection,
  openSettingsWindow,
  openSftpTab,
  openVaultsTab,
} from "#shared/state/navigation.ts";
import type { MainApplication } from "./main-application.ts";

/** Handles the commands of the menu and the dock. */
export function handleCommands(app: MainApplication): void {
  const { store } = app;

  app.on("menu:vaults", (chosenIn) =>
    app.handleInPrimaryWindow(chosenIn, (windowId) => {
      const onScreen = getVaultTabOnScreen(homePathSelector(store.getState(), windowId));
      store.dispatch(analytics("vaultTabOpened", { vaultTabOpenedVia: "System Menu", onScreen }));
      store.dispatch(openVaultsTab({ windowId }));
    }),
  );
  app.on("menu:sftp", (chosenIn) =>
    app.handleInPrimaryWindow(chosenIn, (windowId) => {
      const properties = { sftpsource: "Tab", sftptabOpenedVia: "System Menu" };
      store.dispatch(analytics("sftpScreenOpened", properties));
      store.dispatch(openSftpTab({ windowId }));
    }),
  );
  app.on("menu:open-local-terminal", (chosenIn) =>
    app.handleInPrimaryWindow(chosenIn, (windowId) => store.dispatch(openLocalTerminal({ windowId }))),
  );
  app.on("menu:open-serial-terminal", (chosenIn) =>
    app.handleInPrimaryWindow(chosenIn, (windowId) =>
      store.dispatch(openSerialConnection({ windowId, source: "System Top Bar" })),
    ),
  );
  app.on("menu:preferences", () => void store.dispatch(openSettingsWindow()));
  app.on("menu:new-window", (isTriggeredByShortcut) =>
    app.openNewPrimaryWindow(isTriggeredByShortcut ? "Shortcut" : "SystemMenu"),
  );
  app.on("dock:new-window", () => app.openNewPrimaryWindow("Dock"));
  app.on("menu:show-windows", () => app.showAllWindows());
  app.on("dock:show-windows", () => app.showAllWindows());
  app.on("menu:about", () => void showAboutDialogue(app));
  app.on("menu:check-for-update", () => checkForUpdate(app));
}

function checkForUpdate({ shell, updateManager }: MainApplication): void {
  if (updateManager) {
    updateManager.checkForUpdates({ isInteractive: true });
    return;
  }
  const box: MessageBox = {
    type: "info",
    title: "Check for Update",
    message: "This installation does not update itself.",
    detail: "No address for updates is set.",
    buttons: ["OK"],
  };
  void showMessageBox(shell, box, { windowId: shell.focusedWindow?.id });
}

async function showAboutDialogue({ shell, options }: MainApplication): Promise<void> {
  const box: MessageBox = {
    type: "info",
    title: "About",
    message: "Vellmar",
    detail: `Version ${options.version}`,
    buttons: ["OK"],
  };
  await showMessageBox(shell, box, { windowId: shell.focusedWindow?.id });
}
