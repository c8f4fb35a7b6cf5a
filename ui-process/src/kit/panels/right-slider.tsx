import Slide from "@mui/material/Slide";
import {
  type ComponentPropsWithoutRef,
  type CSSProperties,
  type KeyboardEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { sliderAnimationDuration, sliderWidth } from "../constants.ts";
import { defineStyles } from "../define-styles.ts";

interface RightSliderProps extends ComponentPropsWithoutRef<"div"> {
  open: boolean;
  /** Called on Escape and, if there is a backdrop, on a click beside the panel. */
  onClose?: () => void;
  width?: number;
  variant?: "default" | "terminal" | "connectionFlow" | "vaultTab";
  /** Called when the panel has come in. */
  onEntered?: () => void;
  /** Keeps the content alive while the panel is closed. */
  keepMounted?: boolean;
  /** Draws the panel in its place instead of over the whole window. */
  disablePortal?: boolean;
  /** For the frame in which the panel slides. */
  styles?: CSSProperties;
}

const useStyles = defineStyles()({
  frame: { position: "absolute", inset: 0, zIndex: 100, overflow: "hidden", pointerEvents: "none" },
  overWindow: { position: "fixed", zIndex: 1200 },
  backdrop: { position: "absolute", inset: 0, pointerEvents: "auto" },
  panel: {
    position: "absolute",
    top: 0,
    right: 0,
    display: "flex",
    flexDirection: "column",
    width: "var(--identities-width)",
    maxWidth: "100%",
    height: "100%",
    overflowX: "hidden",
    overflowY: "auto",
    background: "var(--main-side-bg)",
    boxShadow: "0 0 0 1px var(--border-light)",
    pointerEvents: "auto",
  },
  notDefault: { boxShadow: "0 0 0 1px var(--border-light), 0 0 20px rgb(0 0 0 / 10%)" },
  terminal: { borderTopLeftRadius: "var(--corner-radius-medium)" },
  connectionFlow: { background: "var(--cf-main-background)" },
  vaultTab: { background: "var(--main-bg)" },
  focusTaker: { position: "absolute", width: 0, height: 0, padding: 0, border: "none", opacity: 0 },
});

/**
 * A panel that slides over its parent form to show a sub-form. It is not modal: the rest of the window stays
 * usable.
 */
export function RightSlider({
  open,
  onClose,
  children,
  width = sliderWidth,
  variant = "default",
  onEntered,
  keepMounted = false,
  disablePortal = true,
  className,
  styles,
  ...panelProps
}: RightSliderProps) {
  const { classes, cx } = useStyles();
  const focusTaker = useRef<HTMLInputElement>(null);
  const [frame, setFrame] = useState<HTMLElement | null>(null);
  const isDefault = variant === "default";
  useCoveredForm(open && disablePortal ? frame : null, width);

  const closeByKey = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !onClose) return;
    event.stopPropagation();
    onClose();
  };

  const panel = (
    <div
      ref={setFrame}
      data-right-slider
      className={cx(classes.frame, !disablePortal && classes.overWindow)}
      style={{ "--identities-width": `${width}px`, ...styles }}
    >
      {open && !isDefault && (
        // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes the panel with Escape
        <div
          className={classes.backdrop}
          // The second press of a double click may be meant for the button that has opened the panel.
          onMouseDown={({ detail }) => detail === 1 && onClose?.()}
        />
      )}
      <Slide
        in={open && frame !== null}
        direction="left"
        container={frame}
        timeout={sliderAnimationDuration}
        mountOnEnter={!keepMounted}
        unmountOnExit={!keepMounted}
        // What is typed next must not go to the form underneath.
        onEnter={() => focusTaker.current?.focus({ preventScroll: true })}
        onEntered={onEntered}
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: it only handles keys that bubble up from its content */}
        <div
          {...panelProps}
          className={cx(
            classes.panel,
            !isDefault && classes.notDefault,
            !isDefault && classes[variant],
            className,
          )}
          onKeyDown={closeByKey}
        >
          <input ref={focusTaker} readOnly tabIndex={-1} aria-label="Panel" className={classes.focusTaker} />
          {children}
        </div>
      </Slide>
    </div>
  );
  return disablePortal ? panel : createPortal(panel, document.body);
}

/**
 * Makes a form that the panel covers completely unreachable by keyboard, so that the user cannot type into it
 * blindly.
 */
function useCoveredForm(frame: HTMLElement | null, width: number): void {
  useLayoutEffect(() => {
    const place = frame?.parentElement;
    if (!place || width < place.clientWidth) return;
    const covered = [...place.querySelectorAll<HTMLElement>(":scope > :not([data-right-slider], [inert])")];
    for (const element of covered) element.inert = true;
    return () => {
      for (const element of covered) element.inert = false;
    };
  }, [frame, width]);
}
