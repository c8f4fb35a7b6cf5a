/*
 * Lays out a face of the import dialog as a form, with a body that scrolls above its buttons, and
 * provides the usual row of buttons. The two work together through form submission: a continue
 * button without its own handler is a submit button, so pressing it ends in the face's onSubmit.
 * With onContinue it is a plain button that calls the handler directly.
 */
import type { ReactNode } from "react";
import { ImportEmblem } from "../../kit/icons/emblems.tsx";
import { Button, DialogFooter, defineStyles, type Icon, Typography } from "../../kit/index.ts";

/**
 * The minHeight of 0 lets the body shrink below its content and scroll. Plain centering would push
 * the top of tall content out of reach; "safe center" aligns it to the start instead.
 */
const useStyles = defineStyles()({
  face: { display: "flex", flexDirection: "column", width: "100%", height: "100%" },
  body: {
    display: "flex",
    flex: 1,
    flexDirection: "column",
    alignItems: "center",
    justifyContent: "safe center",
    gap: 20,
    minHeight: 0,
    padding: "24px 30px 10px",
    overflowY: "auto",
  },
  header: { display: "flex", flexDirection: "column", alignItems: "center", gap: 8, textAlign: "center" },
  picture: { "@media (max-height: 520px)": { display: "none" } },
  title: { margin: 0, fontSize: 20, fontWeight: 700 },
});

interface DialogFaceProps {
  /** Names the face for assistive technology: several have the same title. */
  name: string;
  picture?: Icon;
  title: string;
  text?: ReactNode;
  buttons: ReactNode;
  onSubmit?(): void;
  children?: ReactNode;
}

/** One screen of the import dialog: a heading, its content and a row of buttons. */
export function DialogFace({
  name,
  picture: Picture = ImportEmblem,
  title,
  text,
  buttons,
  onSubmit,
  children,
}: DialogFaceProps) {
  const { classes } = useStyles();
  return (
    <form
      aria-label={name}
      className={classes.face}
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would load the page anew. This
        // is needed even for a face without onSubmit.
        event.preventDefault();
        onSubmit?.();
      }}
    >
      <div className={classes.body}>
        <header className={classes.header}>
          <Picture className={classes.picture} />
          <h2 className={classes.title}>{title}</h2>
          {text && <Typography color="secondary">{text}</Typography>}
        </header>
        {children}
      </div>
      {buttons}
    </form>
  );
}

interface ImportButtonsProps {
  onCancel(): void;
  onBack?(): void;
  /** Without it, the last button submits the face. */
  onContinue?(): void;
  isDisabledContinueButton?: boolean;
  cancelButtonText?: string;
  backButtonText?: string;
  continueButtonText?: string;
  customRightSection?: ReactNode;
}

export function ImportButtons({
  onCancel,
  onBack,
  onContinue,
  isDisabledContinueButton = false,
  cancelButtonText = "Later",
  backButtonText = "Back",
  continueButtonText = "Continue",
  customRightSection,
}: ImportButtonsProps) {
  const left = (
    <Button variant="ghost" color="regularLight" onClick={() => onCancel()}>
      {cancelButtonText}
    </Button>
  );
  // A custom section replaces both buttons, so onBack, onContinue and the disabled flag have no
  // effect beside it.
  const right = customRightSection ?? (
    <>
      <Button onClick={() => onBack?.()}>{backButtonText}</Button>
      <Button
        type={onContinue ? "button" : "submit"}
        color="accent"
        disabled={isDisabledContinueButton}
        onClick={() => onContinue?.()}
      >
        {continueButtonText}
      </Button>
    </>
  );
  return <DialogFooter left={left} right={right} />;
}
