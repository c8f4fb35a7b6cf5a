/*
 * Small stateless pieces for the keychain's forms: a card with a spinner, an error hint, and a
 * line with a name and its value. The caller decides when each is shown.
 */
import type { ReactNode } from "react";
import {
  CircularProgress,
  defineStyles,
  FormCard,
  Hint,
  Typography,
  WarningCircleIcon,
} from "../../kit/index.ts";

const useStyles = defineStyles()({
  progress: {
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    gap: 10,
    padding: "25px 0",
    color: "var(--text-secondary)",
  },
  fact: { display: "flex", justifyContent: "space-between", gap: 10 },
});

/** Says what is being waited for. */
export function FormCardKeyProgress({ message }: { message: string }) {
  return (
    <FormCard>
      <div className={useStyles().classes.progress} role="status">
        <CircularProgress size={16} />
        <Typography color="secondary">{message}</Typography>
      </div>
    </FormCard>
  );
}

/**
 * The alert role makes screen readers announce the message at once, whereas the status role of the
 * progress card waits for a pause.
 */
export function FailureHint({ title, message }: { title?: string; message: string }) {
  return (
    <div role="alert">
      <Hint color="error" size="medium" icon={WarningCircleIcon} title={title} body={message} />
    </div>
  );
}

/** A value that cannot be changed, with its name. */
export function FactRow({ name, children }: { name: string; children: ReactNode }) {
  // The name stands at the left and the value at the right, where a long value is cut with an
  // ellipsis.
  return (
    <div className={useStyles().classes.fact}>
      <Typography color="secondary">{name}</Typography>
      <Typography color="primary" ellipsis>
        {children}
      </Typography>
    </div>
  );
}
