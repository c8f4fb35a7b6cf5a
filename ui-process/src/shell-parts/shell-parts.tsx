import { useEffect, useState, useSyncExternalStore } from "react";
import type { MenuItem } from "#native/desktop-shell/menu.ts";
import { drawForShell } from "../window/shell.ts";
import { type MenuPosition, PopUpMenu, useMenuKeys } from "./application-menu.tsx";
import { FileChooser } from "./file-chooser.tsx";
import { MessageBoxView } from "./message-box-view.tsx";
import { openDialogs } from "./open-dialogs.ts";

/** What the system would draw around another program: its menu, message boxes and file choosers. */
export function ShellParts() {
  const [menu, setMenu] = useState<MenuItem[]>([]);
  const [menuPosition, setMenuPosition] = useState<MenuPosition>();
  const dialogs = useSyncExternalStore(openDialogs.subscribe, openDialogs.get);
  useMenuKeys(menu);
  useEffect(() => {
    drawForShell({
      setMenu,
      popUpMenu: (left, top) => setMenuPosition({ left, top }),
      showMessageBox: openDialogs.showMessageBox,
      chooseFiles: openDialogs.chooseFiles,
      closeDialog: openDialogs.close,
    });
  }, []);

  return (
    <>
      <PopUpMenu items={menu} position={menuPosition} onClose={() => setMenuPosition(undefined)} />
      {dialogs.map((dialog) =>
        dialog.kind === "message-box" ? (
          <MessageBoxView
            key={dialog.id}
            box={dialog.box}
            onAnswer={(button) => {
              dialog.answer(button);
              openDialogs.close(dialog.id);
            }}
          />
        ) : (
          <FileChooser
            key={dialog.id}
            choice={dialog.choice}
            onAnswer={(paths) => {
              dialog.answer(paths);
              openDialogs.close(dialog.id);
            }}
          />
        ),
      )}
    </>
  );
}
