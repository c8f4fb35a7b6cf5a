import type { ReactNode } from "react";
import { UNEXPLAINED } from "#shared/failure.ts";
import { redirectToBreachCheckDoc } from "../../base/desktop/external-links.ts";
import { InlineButton } from "../../kit/buttons/inline-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { FormTooltip, FormWarning } from "../../kit/forms/helper-text.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { Collapse } from "../../kit/layout/movements.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import {
  replaceCaseSensitiveAccordingly,
  ENCRYPTION_PASSWORD_DISPLAY as term,
} from "../encryption-password.ts";
import { useOutsideServices } from "../use-outside-services.ts";
import type { StrengthState } from "./use-password-strength.ts";

interface PasswordStrengthProps extends StrengthState {
  checkHIBP(): void;
  hasLabel?: boolean;
  /** For screens that are dark in every theme. */
  alwaysLight?: boolean;
  isFeedbackVisible?: boolean;
  className?: string;
}

const filledBars = { empty: 0, unsafe: 1, weak: 2, strong: 3 };

const useStyles = defineStyles()({
  meter: { width: "100%", textAlign: "left" },
  label: { marginBottom: 5 },
  bars: { display: "flex", gap: 5, marginBottom: 5 },
  bar: {
    flex: 1,
    height: 4,
    borderRadius: "var(--corner-radius-full)",
    background: "var(--border-basic)",
    transition: "background-color 0.2s",
  },
  empty: {},
  unsafe: { background: "var(--universal-danger)" },
  weak: { background: "var(--yellow)" },
  strong: { background: "var(--universal-positive)" },
  spinner: { flexShrink: 0, marginTop: 2 },
  link: { textAlign: "left" },
});

function Line({ when, children }: { when: boolean; children: ReactNode }) {
  return (
    <Collapse in={when} unmountOnExit>
      {children}
    </Collapse>
  );
}

/** Three bars, what is wrong with the password, and the check against known breaches. */
export function PasswordStrength(props: PasswordStrengthProps) {
  const { level, hasLabel = true, isFeedbackVisible = true, className } = props;
  const { classes, cx } = useStyles();
  return (
    <div className={cx(classes.meter, className)}>
      {hasLabel && (
        <Typography variant="body2" color="secondary" className={classes.label}>
          Password strength:
        </Typography>
      )}
      <div className={classes.bars} role="img" aria-label={`Strength: ${level}`}>
        {[0, 1, 2].map((place) => (
          <span key={place} className={cx(classes.bar, place < filledBars[level] && classes[level])} />
        ))}
      </div>
      {isFeedbackVisible && <Feedback {...props} />}
    </div>
  );
}

function Feedback({ level, warning, suggestions, status, checkHIBP, alwaysLight }: PasswordStrengthProps) {
  const { classes } = useStyles();
  const services = useOutsideServices();
  const link = { color: alwaysLight ? "var(--blue-light)" : "accent", className: classes.link };
  return (
    <div aria-live="polite">
      <Line when={warning !== ""}>
        <FormWarning>{replaceCaseSensitiveAccordingly(warning, "password", term)}</FormWarning>
      </Line>
      <Line when={!warning && suggestions.length > 0}>
        <FormTooltip>{suggestions[0]}</FormTooltip>
      </Line>
      <Line when={status === "checking"}>
        <FormTooltip icon={<CircularProgress size={12} className={classes.spinner} />}>
          Checking if {term} was compromised
        </FormTooltip>
      </Line>
      <Line when={level === "strong" && status === "valid" && services !== undefined}>
        <FormTooltip>
          {services?.hasBreachCheck ? (
            <InlineButton {...link} onClick={() => checkHIBP()}>
              Check if {term} was exposed in data breaches?
            </InlineButton>
          ) : (
            "No breach check is set up."
          )}
        </FormTooltip>
      </Line>
      <Line when={status === "stolen"}>
        <FormWarning>
          This {term} has previously appeared in a data breach and should never be used!
        </FormWarning>
      </Line>
      <Line when={status === "not-stolen"}>
        <FormTooltip>This {term} hasn't appeared in a data breach</FormTooltip>
      </Line>
      <Line when={status === "stolen" || status === "not-stolen"}>
        <FormTooltip>
          <InlineButton {...link} onClick={redirectToBreachCheckDoc}>
            How do we know?
          </InlineButton>
        </FormTooltip>
      </Line>
      <Line when={status === "failed"}>
        <FormWarning>{UNEXPLAINED}</FormWarning>
      </Line>
    </div>
  );
}
