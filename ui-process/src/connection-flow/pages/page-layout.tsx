import { type FormEvent, type ReactNode, useRef } from "react";
import { Button, type ButtonProps } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { inLowWindow, useIsCompactFlow } from "../compact.ts";

const useStyles = defineStyles()({
  page: {
    display: "flex",
    flexDirection: "column",
    gap: 20,
    minHeight: 0,
    animation: "kit-fade-in 300ms",
    [inLowWindow]: { gap: 12 },
  },
  heading: { display: "flex", flexDirection: "column", gap: 8 },
  // In a narrow panel the main button wraps, and stays at the right.
  bar: {
    display: "flex",
    flexShrink: 0,
    flexWrap: "wrap",
    justifyContent: "flex-end",
    alignItems: "center",
    gap: 10,
  },
  spacer: { flex: 1 },
  waiting: { display: "flex", alignItems: "center", gap: 15, minHeight: 40, color: "var(--text-secondary)" },
});

interface FlowPageLayoutProps {
  title?: ReactNode;
  titleColor?: "primary" | "error";
  text?: ReactNode;
  /** Makes the page a form, which Enter submits. */
  onSubmit?: () => void;
  children?: ReactNode;
}

export function FlowPageLayout({
  title,
  titleColor = "primary",
  text,
  onSubmit,
  children,
}: FlowPageLayoutProps) {
  const { classes } = useStyles();
  const content = (
    <>
      {(title || text) && (
        <div className={classes.heading}>
          {title && (
            <Typography bold color={titleColor} fontSize={16}>
              {title}
            </Typography>
          )}
          {text && <Typography color="primary">{text}</Typography>}
        </div>
      )}
      {children}
    </>
  );
  if (!onSubmit) return <div className={classes.page}>{content}</div>;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onSubmit();
  };
  return (
    <form className={classes.page} noValidate autoComplete="off" onSubmit={submit}>
      {content}
      {/* Without a submit button, Enter does nothing in a form with several fields. */}
      <input type="submit" hidden />
    </form>
  );
}

/** Leaving is on the left, continuing on the right. */
export function ActionBar({ left, right }: { left?: ReactNode; right?: ReactNode }) {
  const { classes } = useStyles();
  return (
    <div className={classes.bar}>
      {left}
      <span className={classes.spacer} />
      {right}
    </div>
  );
}

/** A button of a page, as large as there is room for. */
export function FlowButton(props: ButtonProps) {
  return <Button size={useIsCompactFlow() ? "small" : "large"} {...props} />;
}

/** Ignores a mouse that has not moved to it: the page may come up under a click that is meant for something else. */
export function AcceptButton({
  onClick,
  ...props
}: Pick<ButtonProps, "color" | "children"> & { onClick: () => void }) {
  const hasMovedHere = useRef(false);
  return (
    <FlowButton
      {...props}
      onPointerMove={({ movementX, movementY }) => {
        hasMovedHere.current ||= movementX !== 0 || movementY !== 0;
      }}
      // The button must not get the focus either, or the next Enter would press it.
      onMouseDown={(event) => {
        if (!hasMovedHere.current) event.preventDefault();
      }}
      onClick={({ nativeEvent }) => {
        const isByMouse = (nativeEvent as PointerEvent).pointerType === "mouse";
        if (!isByMouse || hasMovedHere.current) onClick();
      }}
    />
  );
}

export function CloseButton({ onClose }: { onClose: () => void }) {
  return <FlowButton onClick={onClose}>Close</FlowButton>;
}

/** Goes on without a key that cannot be used now. */
export function OtherMethodButton({ onClick }: { onClick: () => void }) {
  return <FlowButton onClick={onClick}>Use another method</FlowButton>;
}

/** Says what the connection waits for. */
export function WaitingPage({ text, onClose }: { text: ReactNode; onClose: () => void }) {
  const { classes } = useStyles();
  return (
    <FlowPageLayout>
      <div className={classes.waiting} role="status">
        <CircularProgress />
        <Typography color="primary">{text}</Typography>
      </div>
      <ActionBar left={<CloseButton onClose={onClose} />} />
    </FlowPageLayout>
  );
}
