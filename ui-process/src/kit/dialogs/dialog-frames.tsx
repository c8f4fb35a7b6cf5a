import Backdrop from "@mui/material/Backdrop";
import Modal, { type ModalProps } from "@mui/material/Modal";
import type { ComponentType } from "react";
import { defineStyles } from "../define-styles.ts";
import { ignoreHeldEnter } from "../ignore-held-enter.ts";
import { DialogElement } from "./dialog-element.tsx";
import type { DialogOptions } from "./kit-dialog.tsx";
import { TransitionScreenHOC, type TransitionScreenProps } from "./transition-screen.tsx";
import { useKeptFocus } from "./use-kept-focus.ts";

interface ModalWrapperProps extends Omit<ModalProps, "slots" | "slotProps">, DialogOptions {}

const useStyles = defineStyles()({
  root: { position: "absolute" },
  // Fills the modal to centre the dialog, and leaves clicks beside it to the backdrop.
  place: {
    position: "absolute",
    inset: 0,
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    pointerEvents: "none",
    "& > *": { pointerEvents: "auto" },
  },
  backdrop: { position: "absolute", background: "transparent" },
  visibleBackdrop: { background: "var(--backdrop-color)" },
  panel: {
    width: 460,
    maxWidth: "calc(100% - 20px)",
    maxHeight: "calc(100% - 20px)",
    overflow: "hidden",
    display: "flex",
    flexDirection: "column",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-a)",
    boxShadow: "0 20px 60px rgb(0 0 0 / 25%)",
  },
  fullscreen: {
    position: "absolute",
    inset: 0,
    display: "flex",
    flexDirection: "column",
  },
  page: { background: "var(--main-bg)" },
});

/** The modal around a dialog, inside the element of the page that hosts dialogs. */
export function ModalWrapper({
  backdrop = true,
  closeOnEscape = false,
  closeOnBackdropClick = true,
  onClose,
  className,
  children,
  ...modalProps
}: ModalWrapperProps) {
  const { classes, cx } = useStyles();
  const keepFocus = useKeptFocus();
  return (
    <Modal
      {...modalProps}
      onClose={(event, reason) => {
        const isMeant = reason === "escapeKeyDown" ? closeOnEscape : closeOnBackdropClick;
        if (isMeant) onClose?.(event, reason);
      }}
      onKeyDownCapture={ignoreHeldEnter}
      // Keys typed in a dialog must not reach anything outside it; the modal handles Escape itself.
      onKeyDown={(event) => event.key !== "Escape" && event.stopPropagation()}
      // An invisible backdrop still receives clicks beside the dialog.
      slots={{ backdrop: Backdrop }}
      slotProps={{ backdrop: { className: cx(classes.backdrop, backdrop && classes.visibleBackdrop) } }}
      className={cx(classes.root, className)}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only passes the focus on to the dialog's controls */}
      <div tabIndex={-1} onFocus={keepFocus} className={classes.place}>
        {children}
      </div>
    </Modal>
  );
}

/** Gives a dialog its usual frame. */
export function withStyleWrapper<Props extends object>(Dialog: ComponentType<Props>): ComponentType<Props> {
  return function FramedDialog(props) {
    return (
      <DialogElement aria-modal className={useStyles().classes.panel}>
        <Dialog {...props} />
      </DialogElement>
    );
  };
}

/** Lets a dialog take the whole window. */
export function withFullscreenStyleWrapper<Props extends object>(
  Dialog: ComponentType<Props>,
): ComponentType<Props> {
  return function FullscreenDialog(props) {
    const { classes, cx } = useStyles();
    return (
      <DialogElement aria-modal className={cx(classes.fullscreen, classes.page)}>
        <Dialog {...props} />
      </DialogElement>
    );
  };
}

type OwnerProps = Pick<TransitionScreenProps, "onOk" | "onClose">;

/**
 * The same for a screen that fades in and out and only ends after fading out. It has its own background, so that
 * the window shows through while it fades.
 */
export function withTransitionScreen<Props extends object>(
  Screen: ComponentType<Props>,
): ComponentType<Props & OwnerProps> {
  return function ScreenWithTransitions({ onOk, onClose, ...props }) {
    return (
      <DialogElement aria-modal className={useStyles().classes.fullscreen}>
        <TransitionScreenHOC onOk={onOk} onClose={onClose}>
          <Screen {...(props as unknown as Props)} />
        </TransitionScreenHOC>
      </DialogElement>
    );
  };
}
