import { type ReactNode, useLayoutEffect, useRef } from "react";
import { defineStyles } from "../../kit/define-styles.ts";

const useStyles = defineStyles()({
  frame: {
    position: "fixed",
    inset: 0,
    margin: "auto",
    display: "flex",
    flexDirection: "column",
    maxWidth: "calc(100vw - 40px)",
    maxHeight: "calc(100vh - 40px)",
    padding: 20,
    border: "none",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-c)",
    boxShadow: "0 0 0 1px var(--border-light), 0 20px 60px rgb(0 0 0 / 30%)",
    color: "var(--text-primary)",
    "&::backdrop": { background: "var(--backdrop-color)" },
  },
  /** In a window of its own the dialog is all there is. */
  alone: {
    width: "100vw",
    height: "100vh",
    maxWidth: "none",
    maxHeight: "none",
    borderRadius: 0,
    boxShadow: "none",
  },
});

interface DialogFrameProps {
  label: string;
  className?: string;
  onCancel: () => void;
  children: ReactNode;
}

/** Stands over everything else in the page and keeps the keyboard to itself. */
export function DialogFrame({ label, className, onCancel, children }: DialogFrameProps) {
  const { classes, cx } = useStyles();
  const dialog = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const element = dialog.current!;
    element.showModal();
    element.querySelector<HTMLElement>("[data-first-focus]")?.focus();
    // Gives the focus back to whoever had it.
    return () => element.close();
  }, []);
  const isAlone = document.body.classList.contains("dialog-window");
  return (
    <dialog
      ref={dialog}
      aria-label={label}
      className={cx(classes.frame, !isAlone && className, isAlone && classes.alone)}
      onCancel={(event) => {
        event.preventDefault();
        onCancel();
      }}
      // The shortcuts of the window below are not meant while it is open.
      onKeyDown={(event) => event.stopPropagation()}
    >
      {children}
    </dialog>
  );
}
