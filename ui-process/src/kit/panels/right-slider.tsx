import Drawer, { type DrawerProps } from "@mui/material/Drawer";
import { type CSSProperties, useRef } from "react";
import { sliderAnimationDuration, sliderWidth } from "../constants.ts";
import { defineStyles } from "../define-styles.ts";

interface RightSliderProps extends Omit<DrawerProps, "variant" | "anchor"> {
  width?: number;
  variant?: "default" | "terminal" | "connectionFlow" | "vaultTab";
  /** Called when the panel has come in. */
  onEntered?: () => void;
  styles?: CSSProperties;
}

const useStyles = defineStyles()({
  drawer: {
    position: "absolute",
    margin: 0,
    overflowX: "hidden",
    "& .MuiDrawer-paper": {
      position: "absolute",
      display: "flex",
      flexDirection: "column",
      width: "var(--identities-width)",
      maxWidth: "100%",
      background: "var(--main-side-bg)",
      boxShadow: "0 0 0 1px var(--border-light), 0 0 20px rgb(0 0 0 / 10%)",
    },
  },
  notDefault: { zIndex: 100 },
  terminal: { "& .MuiDrawer-paper": { borderTopLeftRadius: "var(--corner-radius-medium)" } },
  connectionFlow: { "& .MuiDrawer-paper": { background: "var(--cf-main-background)" } },
  vaultTab: { "& .MuiDrawer-paper": { background: "var(--main-bg)" } },
  backdrop: { position: "absolute", background: "transparent", willChange: "auto" },
  focusTaker: { position: "absolute", width: 0, height: 0, padding: 0, border: "none", opacity: 0 },
});

/** A panel that slides over the form to which it belongs, for a form inside that form. */
export function RightSlider({
  open,
  children,
  width = sliderWidth,
  variant = "default",
  onEntered,
  disablePortal = true,
  className,
  styles,
  slotProps,
  ...drawerProps
}: RightSliderProps) {
  const { classes, cx } = useStyles();
  const focusTaker = useRef<HTMLInputElement>(null);
  const isDefault = variant === "default";
  return (
    <Drawer
      {...drawerProps}
      open={open}
      anchor="right"
      elevation={0}
      disablePortal={disablePortal}
      disableEnforceFocus
      disableAutoFocus
      disableRestoreFocus
      hideBackdrop={isDefault}
      transitionDuration={sliderAnimationDuration}
      slotProps={{
        ...slotProps,
        backdrop: { className: classes.backdrop, invisible: true },
        // What is typed next must not go to the form underneath.
        transition: { onEntered, onEnter: () => focusTaker.current?.focus({ preventScroll: true }) },
      }}
      style={{ "--identities-width": `${width}px`, ...styles }}
      className={cx(
        classes.drawer,
        !isDefault && classes.notDefault,
        !isDefault && classes[variant],
        className,
      )}
    >
      <input ref={focusTaker} readOnly tabIndex={-1} aria-label="Panel" className={classes.focusTaker} />
      {children}
    </Drawer>
  );
}
