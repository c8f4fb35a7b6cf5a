/*
 * Lays out the steps of a dialog at one common size: a question step, which is a form with a
 * heading, a content area and a footer, and a notice step, which centers a picture above two
 * texts. Neither keeps state; texts, buttons and callbacks come from the caller. A press on the
 * main button or Enter in a field both arrive as the form's submit event, so the caller handles
 * them in one place, `onSubmit`.
 */
import type { ReactNode } from "react";
import { Button, DialogFooter, defineStyles, Typography } from "../../kit/index.ts";
import { scrollingArea } from "../../kit/shared-rules.ts";

/** All steps have one size, so that the dialog does not jump between them. */
const screen = {
  display: "flex",
  flexDirection: "column",
  width: 600,
  maxWidth: "100%",
  height: 500,
  minHeight: 0,
} as const;

/**
 * In `content`, `minHeight: 0` lets the flex child become smaller than what it holds. Without it a
 * long step would push the footer out of the fixed 500 pixels.
 */
const useStyles = defineStyles()({
  screen,
  heading: {
    display: "flex",
    flexDirection: "column",
    gap: 8,
    padding: "36px 40px 22px",
    textAlign: "center",
  },
  content: { flex: 1, minHeight: 0, padding: "2px 40px 20px", ...scrollingArea },
  notice: {
    ...screen,
    alignItems: "center",
    justifyContent: "center",
    gap: 8,
    padding: 40,
    textAlign: "center",
  },
  picture: { display: "flex", marginBottom: 16 },
  text: { maxWidth: "100%", overflowWrap: "anywhere" },
});

interface QuestionScreenProps {
  title: string;
  text: ReactNode;
  /**
   * When it is left out, the footer has no Cancel button.
   */
  onCancel?(): void;
  /** The buttons at the right; the main one submits. */
  actions: ReactNode;
  onSubmit(): void;
  children: ReactNode;
}

export function QuestionScreen({ title, text, onCancel, actions, onSubmit, children }: QuestionScreenProps) {
  const { classes } = useStyles();
  const cancel = onCancel && (
    <Button variant="ghost" onClick={() => onCancel()}>
      Cancel
    </Button>
  );
  return (
    <form
      className={classes.screen}
      onSubmit={(event) => {
        // The browser would otherwise submit the form itself and load the page anew, which loses
        // the state of the wizard.
        event.preventDefault();
        onSubmit();
      }}
    >
      <div className={classes.heading}>
        <Typography component="h2" variant="h2" color="primary">
          {title}
        </Typography>
        <Typography color="secondary">{text}</Typography>
      </div>
      <div className={classes.content}>{children}</div>
      <DialogFooter left={cancel} right={actions} />
    </form>
  );
}

/**
 * The `status` role makes this a live region, so screen readers can announce the notice without
 * the focus moving to it.
 */
export function NoticeScreen({ picture, title, text }: { picture: ReactNode; title: string; text: string }) {
  const { classes } = useStyles();
  return (
    <div role="status" className={classes.notice}>
      <div className={classes.picture}>{picture}</div>
      <Typography component="h2" variant="h2" color="primary">
        {title}
      </Typography>
      <Typography color="secondary" className={classes.text}>
        {text}
      </Typography>
    </div>
  );
}
