import { type ComponentProps, type ReactNode, useContext, useEffect, useRef, useState } from "react";
import { SSLVerificationError } from "#shared/errors.ts";
import { type Failure, UNEXPLAINED } from "#shared/failure.ts";
import { Button, type ButtonProps } from "../../kit/buttons/button.tsx";
import { InlineButton, type InlineButtonProps } from "../../kit/buttons/inline-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { DialogTitleId } from "../../kit/dialogs/dialog-element.tsx";
import type { Icon } from "../../kit/icons/create-icon.tsx";
import { ErrorWarning } from "../../kit/layout/hint.tsx";
import { FullSizeFade } from "../../kit/layout/movements.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { SSLVerificationErrorNotice } from "./ssl-verification-error-notice.tsx";

// What the steps of every sign-in flow are put together from.

const useStyles = defineStyles()({
  layer: { alignItems: "center", overflowX: "hidden", overflowY: "auto" },
  step: {
    display: "flex",
    flexDirection: "column",
    gap: 10,
    width: 360,
    maxWidth: "100%",
    // Unlike centring by the parent, this lets a step that is too high scroll to its top.
    margin: "auto",
    color: "var(--text-primary)",
  },
  header: {
    display: "flex",
    flexDirection: "column",
    alignItems: "center",
    gap: 5,
    // Headings may be wider than the fields under them.
    margin: "0 -50px 15px",
    textAlign: "center",
    overflowWrap: "anywhere",
    whiteSpace: "pre-line",
  },
  picture: { marginBottom: 10, "@media (max-height: 530px)": { display: "none" } },
  title: { margin: 0, fontSize: 24, fontWeight: 700, lineHeight: 1.25 },
  strong: { color: "var(--text-primary)" },
  danger: { color: "var(--text-error)" },
  note: { textAlign: "center" },
  link: { fontWeight: 700 },
  noError: { marginTop: -10 },
  error: { transition: "margin-top 0.2s, height 0.2s" },
});

/** One step among others that cross-fade. A step that is leaving takes no more input. */
export function StepLayer({ children, className, ...fadeProps }: ComponentProps<typeof FullSizeFade>) {
  const { classes, cx } = useStyles();
  const { in: isShown } = fadeProps;
  const layer = useRef<HTMLDivElement>(null);
  // A step that comes back before it has faded out starts afresh, too.
  const [visit, setVisit] = useState({ isShown, count: 0 });
  if (visit.isShown !== isShown) setVisit({ isShown, count: visit.count + Number(isShown) });

  useEffect(() => {
    if (!isShown) return;
    // After a message box the focus falls back on the dialog as a whole: the user wants to go on typing.
    const passFocusOn = ({ target }: FocusEvent) => {
      if (!(target as Node).contains(layer.current)) return;
      layer.current?.querySelector<HTMLElement>("input:enabled:not([readonly], [type=checkbox])")?.focus();
    };
    document.addEventListener("focusin", passFocusOn);
    return () => document.removeEventListener("focusin", passFocusOn);
  }, [isShown]);

  return (
    <FullSizeFade {...fadeProps} inert={!isShown} className={cx(classes.layer, className)}>
      <div key={visit.count} ref={layer} style={{ display: "contents" }}>
        {children}
      </div>
    </FullSizeFade>
  );
}

interface StepProps {
  picture?: Icon;
  /** Line feeds in both texts are kept. */
  title?: ReactNode;
  description?: ReactNode;
  onSubmit?(): void;
  className?: string;
  children?: ReactNode;
}

/** A heading over a column of controls. */
export function Step({ picture: Picture, title, description, onSubmit, className, children }: StepProps) {
  const { classes, cx } = useStyles();
  const titleId = useContext(DialogTitleId);
  return (
    <form
      noValidate
      className={cx(classes.step, className)}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit?.();
      }}
    >
      {title && (
        <header className={classes.header}>
          {Picture && <Picture className={classes.picture} />}
          <h2 id={titleId} className={classes.title}>
            {title}
          </h2>
          {description && <Typography color="secondary">{description}</Typography>}
        </header>
      )}
      {children}
    </form>
  );
}

/** An address within a description, on a line of its own. */
export function Address({ email }: { email: string }) {
  return <div className={useStyles().classes.strong}>{email}</div>;
}

export function ResetWarning() {
  return (
    <>
      The password reset will <span className={useStyles().classes.danger}>permanently delete</span> all your
      Vaults and associated information.
    </>
  );
}

/** Takes no room without an error. */
export function ErrorLine({ error }: { error: Partial<Failure> | null | undefined }) {
  const { classes, cx } = useStyles();
  if (SSLVerificationError.isInstanceOf(error?.status)) {
    return (
      <div role="alert">
        <SSLVerificationErrorNotice skipInternalMargin />
      </div>
    );
  }
  const className = cx(classes.error, !error && classes.noError);
  return (
    <ErrorWarning
      fullWidth
      enter={Boolean(error)}
      errorMessage={error && (error.message || UNEXPLAINED)}
      className={className}
    />
  );
}

export function SubmitButton(props: ButtonProps) {
  return <Button type="submit" color="accent" fullWidth {...props} />;
}

export function SecondButton(props: ButtonProps) {
  return <Button variant="ghost" fullWidth {...props} />;
}

/** A centred line of small print, which may hold links. */
export function Note({ small, children }: { small?: boolean; children: ReactNode }) {
  return (
    <Typography variant={small ? "body2" : "body1"} color="secondary" className={useStyles().classes.note}>
      {children}
    </Typography>
  );
}

export function Link(props: InlineButtonProps) {
  return <InlineButton color="accent" className={useStyles().classes.link} {...props} />;
}
