/*
 * Renders a modal surface with an optional header, a close button, a scrolling body and a footer,
 * and derives the props of this frame for dialogs requested by name. `KitDialog` does not hold the
 * open state: backdrop clicks, Escape and the close button lead to `onClose`, and the caller has
 * to answer by changing `open`. `placeSurface` turns the layout into padding and alignment of the
 * modal and a largest size for the surface. `getKitDialogProps` translates the window's dialog
 * state and options into the same props.
 */
import Backdrop from "@mui/material/Backdrop";
import Modal from "@mui/material/Modal";
import type { ReactNode } from "react";
import { CloseButton } from "../buttons/close-button.tsx";
import { defineStyles } from "../define-styles.ts";
import { ignoreHeldEnter } from "../ignore-held-enter.ts";
import type { DialogState } from "../layout/movements.tsx";
import { scrollingArea } from "../shared-rules.ts";
import { Typography } from "../text/typography.tsx";
import { ScreenSwitch } from "./screen-switch.tsx";
import { useKeptFocus } from "./use-kept-focus.ts";

/**
 * These sizes, in pixels, apply where a layout gives none: the height to "centered" and "bottom",
 * the width to "centered" only.
 */
const MAX_DIALOG_WIDTH = 1360;
const MAX_DIALOG_HEIGHT = 820;
const VIEWPORT_PADDING = 10;

type DismissReason = "backdropClick" | "escapeKeyDown";

interface KitDialogLayout {
  type: "centered" | "bottom" | "stretched";
  maxWidth?: number;
  maxHeight?: number;
  /**
   * Matters only for "stretched", where it removes the padding, the rounded corners and any
   * largest size.
   */
  isEdgeToEdge?: boolean;
  /**
   * Read only for "stretched" without `isEdgeToEdge`; "centered" and "bottom" keep
   * `VIEWPORT_PADDING`.
   */
  viewportPadding?: number;
}

export interface KitDialogProps {
  open: boolean;
  onClose: (event: object, reason: DismissReason | "closeButton") => void;
  hideCloseButton?: boolean;
  /**
   * With an empty list, Escape and clicks beside the dialog do nothing. The close button is not
   * governed by it, only by `hideCloseButton`.
   */
  dismissOn?: readonly DismissReason[];
  /**
   * False only makes the backdrop transparent; it still receives clicks and can dismiss the
   * dialog.
   */
  backdrop?: boolean;
  layout?: KitDialogLayout;
  header?: { title: ReactNode; leading?: ReactNode; color: "primary" | "error" };
  footer?: ReactNode;
  /** Changing the key switches screens: the old one leaves before the new one enters. */
  screenKey?: string | number;
  /**
   * With a container the modal is positioned absolutely instead of fixed to the window, so the
   * container has to be a positioned element for the modal to cover just that.
   */
  container?: Element | null;
  className?: string;
  /**
   * Names the dialog for a screen reader; the title in `header` is not used for that.
   */
  ariaLabel?: string;
  children?: ReactNode;
}

/**
 * In windows up to 374 pixels wide the surface fills everything. Those rules need `!important`
 * because `KitDialog` sets the padding and largest sizes as inline styles, which would otherwise
 * win. The header's right padding of 60 pixels keeps a long title clear of the close button.
 */
const useStyles = defineStyles()({
  root: { display: "flex" },
  inContainer: { position: "absolute" },
  backdrop: { background: "transparent" },
  darkBackdrop: { background: "var(--dark-grey-1-a50)" },
  surface: {
    position: "relative",
    display: "flex",
    flexDirection: "column",
    minWidth: 0,
    minHeight: 0,
    overflow: "hidden",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-a)",
    boxShadow: "0 20px 60px rgb(0 0 0 / 25%)",
    color: "var(--text-primary)",
    "@media (max-width: 374px)": {
      width: "100%",
      height: "100%",
      maxWidth: "none !important",
      maxHeight: "none !important",
      borderRadius: 0,
    },
  },
  padded: { "@media (max-width: 374px)": { padding: "0 !important" } },
  square: { borderRadius: 0 },
  header: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 10,
    padding: "15px 60px 15px 30px",
    color: "var(--white)",
  },
  primary: { background: "var(--surface-high)" },
  error: { background: "var(--universal-danger)" },
  close: { position: "absolute", top: 14, right: 14, zIndex: 1 },
  body: { display: "flex", flex: 1, flexDirection: "column", minHeight: 0, ...scrollingArea },
});

/** How the surface lies in the window: alignment on both axes, and its largest size. */
function placeSurface(layout: KitDialogLayout) {
  const { type, maxWidth, maxHeight, isEdgeToEdge, viewportPadding = VIEWPORT_PADDING } = layout;
  // Each limit falls back on its own: `maxWidth: 600` alone gives 600 by 820.
  if (type === "centered") {
    return {
      padding: VIEWPORT_PADDING,
      align: "center",
      maxWidth: maxWidth ?? MAX_DIALOG_WIDTH,
      maxHeight: maxHeight ?? MAX_DIALOG_HEIGHT,
    };
  }
  // There is no default width here, so without `maxWidth` only the window limits how wide the
  // content makes the surface.
  if (type === "bottom") {
    return {
      padding: VIEWPORT_PADDING,
      align: "flex-end",
      maxWidth,
      maxHeight: maxHeight ?? MAX_DIALOG_HEIGHT,
    };
  }
  if (isEdgeToEdge) return { padding: 0, align: "stretch" };
  // A stretched surface takes the full width, but the full height only without `maxHeight`. With
  // `maxHeight: 600` it is as high as its content, at most 600 pixels, and centred vertically.
  return { padding: viewportPadding, align: maxHeight ? "center" : "stretch", maxWidth, maxHeight };
}

/** The frame of a dialog that brings its own header, screens and footer. */
export function KitDialog({
  open,
  onClose,
  hideCloseButton = false,
  dismissOn = ["backdropClick", "escapeKeyDown"],
  backdrop = true,
  layout = { type: "centered" },
  header,
  footer,
  screenKey,
  container,
  className,
  ariaLabel,
  children,
}: KitDialogProps) {
  const { classes, cx } = useStyles();
  // The height limit is later combined with 100% of the space inside the padding. For the default
  // of 820 in a window 700 pixels high, 10 pixels of padding on each side leave 680, so the
  // surface ends there and its body scrolls.
  const { padding, align, maxWidth, maxHeight } = placeSurface(layout);
  const isStretched = layout.type === "stretched";
  const keepFocus = useKeptFocus();

  return (
    <Modal
      open={open}
      container={container}
      onClose={(event, reason) => {
        // The modal reports both reasons whatever `dismissOn` holds, so they are filtered here.
        // Escape gets this far because the surface's key handler stops every other key but lets
        // this one through.
        if (dismissOn.includes(reason)) onClose(event, reason);
      }}
      slots={{ backdrop: Backdrop }}
      slotProps={{
        backdrop: {
          transitionDuration: 0,
          className: cx(classes.backdrop, backdrop && classes.darkBackdrop),
        },
      }}
      className={cx(classes.root, classes.padded, Boolean(container) && classes.inContainer)}
      style={{ padding, alignItems: align, justifyContent: "center" }}
    >
      <div
        role="dialog"
        aria-modal
        aria-label={ariaLabel}
        tabIndex={-1}
        onFocus={keepFocus}
        className={cx(classes.surface, layout.isEdgeToEdge && isStretched && classes.square, className)}
        style={{
          maxWidth,
          maxHeight: maxHeight && `min(${maxHeight}px, 100%)`,
          width: isStretched ? "100%" : undefined,
        }}
        onKeyDownCapture={ignoreHeldEnter}
        // Keys typed in a dialog must not reach anything outside it.
        onKeyDown={(event) => event.key !== "Escape" && event.stopPropagation()}
      >
        {header && (
          <div className={cx(classes.header, classes[header.color], "vellmar-dark-theme")}>
            {header.leading}
            <Typography variant="h3" color="inherit" ellipsis>
              {header.title}
            </Typography>
          </div>
        )}
        {!hideCloseButton && (
          <CloseButton
            color={header ? "white" : "regular"}
            className={classes.close}
            onClick={(event) => onClose(event, "closeButton")}
          />
        )}
        <div className={classes.body}>
          {screenKey === undefined ? children : <ScreenSwitch screenKey={screenKey}>{children}</ScreenSwitch>}
        </div>
        {footer}
      </div>
    </Modal>
  );
}

/**
 * Where fields are missing, `getKitDialogProps` and `ModalWrapper` agree: the backdrop is visible,
 * a click on it closes the dialog and Escape does not. A changed default has to be changed in
 * both.
 */
export interface DialogOptions {
  backdrop?: boolean;
  closeOnEscape?: boolean;
  closeOnBackdropClick?: boolean;
}

/** The props that a dialog requested by name gets from the window that shows it. */
interface HostProps {
  /**
   * Only "closing" sets `open` to false; any other state shows the dialog.
   */
  dialogState: DialogState;
  dialogOptions?: DialogOptions;
  closeDialogWithError: () => void;
  container?: Element | null;
}

/** The frame's props for a dialog that was asked for by name. */
export function getKitDialogProps({
  dialogState,
  dialogOptions = {},
  closeDialogWithError,
  container,
}: HostProps): Pick<KitDialogProps, "open" | "onClose" | "container" | "dismissOn" | "backdrop"> {
  // A missing `closeOnBackdropClick` counts as true and a missing `closeOnEscape` as false, so
  // empty options give only "backdropClick".
  const dismissOn: DismissReason[] = [];
  if (dialogOptions.closeOnBackdropClick !== false) dismissOn.push("backdropClick");
  if (dialogOptions.closeOnEscape) dismissOn.push("escapeKeyDown");
  return {
    open: dialogState !== "closing",
    // The event and the reason are dropped, so the window cannot tell a click on the close button
    // from Escape or a click on the backdrop.
    onClose: () => closeDialogWithError(),
    container: container ?? undefined,
    dismissOn,
    backdrop: dialogOptions.backdrop ?? true,
  };
}
