import { lazy, Suspense } from "react";
import { createRoot } from "react-dom/client";
import { drawForShell } from "../../base/desktop/shell.ts";
import { useViewState } from "../../base/events/view-state.ts";
import { guardAgainstSystem, isClosingGuarded, mayClose } from "../../base/window/closing-guards.ts";
import { StyleProvider } from "../../kit/style-provider.tsx";
import { ApplicationMenu, applicationMenu } from "./application-menu.tsx";
import { FieldMenu } from "./field-menu.tsx";
import { MessageBoxView } from "./message-box-view.tsx";
import { chooseFiles, closeDialog, type OpenDialog, openDialogs, showMessageBox } from "./open-dialogs.ts";

/** Large and rarely needed, so it is loaded on first use. */
const FileChooser = lazy(async () => ({ default: (await import("./file-chooser.tsx")).FileChooser }));

/**
 * Draws what the system would draw around another program: its menus, message boxes and file choosers. They stand
 * apart from the window's own view, so that neither takes the other down.
 */
export function drawDesktopParts(): void {
  drawForShell({
    setMenu: (items) => applicationMenu.change({ items }),
    popUpMenu: (left, top) => applicationMenu.change({ position: { left, top } }),
    showMessageBox,
    chooseFiles,
    closeDialog,
    isClosingGuarded,
    mayClose,
  });
  guardAgainstSystem();
  const place = document.createElement("div");
  document.body.append(place);
  createRoot(place).render(
    <StyleProvider>
      <ApplicationMenu />
      <FieldMenu />
      <Dialogs />
    </StyleProvider>,
  );
}

function Dialogs() {
  return useViewState(openDialogs).dialogs.map((dialog) => <Dialog key={dialog.id} dialog={dialog} />);
}

function Dialog({ dialog }: { dialog: OpenDialog }) {
  const close = () => closeDialog(dialog.id);
  if (dialog.kind === "message-box") {
    const answer = (button: number) => {
      close();
      dialog.answer(button);
    };
    return <MessageBoxView box={dialog.box} onAnswer={answer} />;
  }
  const answer = (paths: string[] | undefined) => {
    close();
    dialog.answer(paths);
  };
  return (
    <Suspense>
      <FileChooser choice={dialog.choice} onAnswer={answer} />
    </Suspense>
  );
}
