import Collapse from "@mui/material/Collapse";
import Fade from "@mui/material/Fade";
import { type ComponentPropsWithRef, type CSSProperties, type ReactNode, useEffect, useRef } from "react";
import { defineStyles } from "../define-styles.ts";

export { Collapse, Fade };

const easing = "cubic-bezier(0.4, 0, 0.2, 1)";
const change = (property: string, seconds: number, delay: number) =>
  `${property} ${seconds}s ${easing} ${delay}s`;

const useStyles = defineStyles()({
  fullSize: {
    position: "absolute",
    top: 0,
    left: 0,
    display: "flex",
    flexDirection: "column",
    width: "100%",
    height: "100%",
  },
  banner: {
    maxHeight: 200,
    opacity: 1,
    transition: [
      change("max-height", 0.4, 0),
      change("margin-top", 0.4, 0.05),
      change("opacity", 0.4, 0.15),
    ].join(),
  },
  hiddenBanner: {
    maxHeight: 0,
    marginTop: 0,
    overflow: "hidden",
    opacity: 0,
    transition: [
      change("opacity", 0.25, 0),
      change("max-height", 0.35, 0.1),
      change("margin-top", 0.35, 0.1),
    ].join(),
  },
  dots: { display: "flex", alignItems: "center", gap: 6 },
  dot: {
    width: 6,
    height: 6,
    borderRadius: "var(--corner-radius-full)",
    background: "var(--dark-grey-6)",
    transition: "width 0.2s, background-color 0.2s",
  },
  reached: { background: "var(--white)" },
  current: { width: 20 },
});

/** Shows its content while `visible`, and collapses otherwise. */
export function HidableField({ visible, children }: { visible: boolean; children: ReactNode }) {
  return (
    <Collapse in={visible} unmountOnExit>
      {children}
    </Collapse>
  );
}

interface FullSizeFadeProps extends Omit<ComponentPropsWithRef<"div">, "style"> {
  in: boolean;
  /** Milliseconds. */
  enter?: number;
  exit?: number;
  style?: CSSProperties;
}

/** One step of a flow, covering its parent. Its content is remounted whenever it fades in. */
export function FullSizeFade({
  in: isShown,
  enter = 300,
  exit = 300,
  className,
  style,
  ...panelProps
}: FullSizeFadeProps) {
  const { classes, cx } = useStyles();
  return (
    <Fade in={isShown} timeout={{ enter, exit }} style={style} mountOnEnter unmountOnExit>
      <div {...panelProps} className={cx(classes.fullSize, className)} />
    </Fade>
  );
}

/** Makes room for a banner, and takes it back when the banner goes. */
export function PromotionBannerWrapper({ visible, children }: { visible: boolean; children: ReactNode }) {
  const { classes, cx } = useStyles();
  return (
    <div inert={!visible} className={cx(classes.banner, !visible && classes.hiddenBanner)}>
      {children}
    </div>
  );
}

/** How far a flow has come; counting from 0. */
export function StepDots({ totalSteps, stepsIndex }: { totalSteps: number; stepsIndex: number }) {
  const { classes, cx } = useStyles();
  return (
    <div
      className={classes.dots}
      role="progressbar"
      aria-label="Step"
      aria-valuemin={1}
      aria-valuemax={totalSteps}
      aria-valuenow={stepsIndex + 1}
    >
      {Array.from({ length: totalSteps }, (_, index) => (
        <span
          key={index}
          className={cx(
            classes.dot,
            index <= stepsIndex && classes.reached,
            index === stepsIndex && classes.current,
          )}
        />
      ))}
    </div>
  );
}

export type DialogState = "opening" | "opened" | "closing";

interface FadeInOptions {
  dialogState: DialogState;
  onDialogOpened: () => void;
  onDialogClosed: () => void;
}

const FADE_IN_MS = 200;

/** Fades a dialog in and reports when that is done. There is no fade-out: a closed dialog disappears at once. */
export function useFadeIn({ dialogState, onDialogOpened, onDialogClosed }: FadeInOptions): CSSProperties {
  const handlers = useRef({ onDialogOpened, onDialogClosed });
  handlers.current = { onDialogOpened, onDialogClosed };

  useEffect(() => {
    if (dialogState === "closing") handlers.current.onDialogClosed();
    if (dialogState !== "opening") return;
    // A timer, because a hidden page runs no animation and would never report its end.
    const timer = setTimeout(() => handlers.current.onDialogOpened(), FADE_IN_MS);
    return () => clearTimeout(timer);
  }, [dialogState]);

  return { animation: `kit-fade-in ${FADE_IN_MS}ms` };
}
