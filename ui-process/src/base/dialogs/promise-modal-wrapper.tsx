import { type ReactElement, useEffect } from "react";
import { useDispatch } from "react-redux";
import { type DialogName, destroyDialog, PROMISED_DIALOG, showDialogImpl } from "#shared/actions/dialogs.ts";
import { ModalWrapper } from "../../kit/dialogs/dialog-frames.tsx";
import { windowId } from "../window/window-identity.ts";

export interface PromiseModalOptions {
  /** The dialog closes by its own buttons only. */
  noEsc?: boolean;
  backdrop?: boolean;
  /** The name under which other processes see that it is open. */
  dialogName?: DialogName;
}

interface PromiseModalWrapperProps extends PromiseModalOptions {
  container: Element | null;
  onClose: () => void;
  children: ReactElement;
}

/** The modal around a dialog that a view awaits. */
export function PromiseModalWrapper({
  noEsc,
  backdrop,
  dialogName = PROMISED_DIALOG,
  container,
  onClose,
  children,
}: PromiseModalWrapperProps) {
  const dispatch = useDispatch();
  useEffect(() => {
    // Nobody awaits this request: it only tells the rest of the program that a dialog is open here.
    const options = { isDrawnByAsker: true };
    const mark = showDialogImpl.request({ dialog: dialogName, target: windowId(), props: {}, options });
    dispatch(mark);
    return () => void dispatch(destroyDialog(mark.meta.requestId));
  }, [dialogName, dispatch]);

  return (
    <ModalWrapper
      open
      container={container}
      backdrop={backdrop}
      closeOnEscape={!noEsc}
      closeOnBackdropClick={false}
      onClose={onClose}
    >
      {children}
    </ModalWrapper>
  );
}
