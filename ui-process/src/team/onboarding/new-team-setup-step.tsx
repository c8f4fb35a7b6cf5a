/*
 * Draws one card of the team checklist. The card holds no state: its parent says whether the step
 * is completed or current, and which phase of the animation the checklist is in. Delays grow with
 * the step's number, so the cards fade in one after another, and after success their large ticks
 * are drawn in the same order.
 */
import { keyframes } from "@emotion/react";
import ButtonBase from "@mui/material/ButtonBase";
import { CheckIcon, defineStyles, Typography } from "../../kit/index.ts";
import { chosenFrame, focusRing } from "../../kit/shared-rules.ts";
import { ChevronRightIcon } from "../team-icons.ts";

export interface SetupStep {
  label: string;
  description: string;
  isCompleted: boolean;
  /**
   * Without a handler the card is disabled.
   */
  onClick?(): void;
}

interface NewTeamSetupStepProps extends SetupStep {
  /** From 1; later steps play their animations later. */
  number: number;
  /**
   * Marks the card as the first step that is not completed yet.
   */
  isCurrent: boolean;
  /**
   * Once true, the entry animation is left out, so a card that is mounted again appears at once.
   */
  hasEntered: boolean;
  /**
   * Fades the text out and draws the large tick over the card.
   */
  hasSucceeded: boolean;
}

/**
 * The tick's path has a length of 1 and a dash of 1, so an offset of 1 hides the line and 0 shows
 * all of it. The opacity keeps it unseen at the start, where the round line cap could leave a dot.
 */
const draw = keyframes({
  from: { strokeDashoffset: 1, opacity: 0 },
  "1%": { opacity: 1 },
  to: { strokeDashoffset: 0 },
});

/**
 * The text is hidden by opacity alone, so the card keeps its size under the tick. The fill mode
 * "both" holds the tick at its unseen first frame during the delay and at its drawn last frame
 * afterwards.
 */
const useStyles = defineStyles()({
  card: {
    position: "relative",
    flex: 1,
    alignItems: "stretch",
    minWidth: 0,
    padding: "12px 15px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--entity-item-background)",
    cursor: "default",
    textAlign: "left",
    "&:focus-visible": focusRing,
  },
  open: { boxShadow: "inset 0 0 0 1px var(--border-light)", "&:hover": { background: "var(--card-c)" } },
  current: chosenFrame,
  text: { flex: 1, minWidth: 0, transition: "opacity 300ms" },
  hidden: { opacity: 0 },
  label: {
    display: "flex",
    alignItems: "center",
    justifyContent: "space-between",
    gap: 8,
    marginBottom: 8,
    paddingBottom: 8,
    borderBottom: "1px solid var(--border-light)",
    "& > svg": { flexShrink: 0 },
  },
  done: { color: "var(--text-success)" },
  tick: {
    position: "absolute",
    inset: 0,
    margin: "auto",
    color: "var(--text-success)",
    strokeDasharray: 1,
    animation: `${draw} 300ms both`,
  },
});

/**
 * The tick of step 1 starts after 400 ms and that of step 3 after 1000 ms; with 300 ms of drawing,
 * the last is done at 1300 ms.
 */
export function NewTeamSetupStep(step: NewTeamSetupStepProps) {
  const { classes, cx } = useStyles();
  const { number, isCompleted, isCurrent, hasEntered, hasSucceeded } = step;
  // Step 1 waits 200 ms and fades for 500; step 3 waits 600 ms and fades for 900, so it ends at
  // 1500 ms, the parent's ENTRY_MS. The fill mode "backwards" holds a card at its first frame
  // while it waits.
  const entry = { animation: `kit-fade-in ${300 + number * 200}ms ${number * 200}ms backwards` };
  return (
    <ButtonBase
      component="div"
      disableRipple
      disabled={!step.onClick}
      aria-current={isCurrent ? "step" : undefined}
      className={cx(classes.card, !isCompleted && classes.open, isCurrent && classes.current)}
      style={hasEntered ? undefined : entry}
      onClick={step.onClick}
    >
      <div className={cx(classes.text, hasSucceeded && classes.hidden)}>
        <Typography bolder color="primary" className={classes.label}>
          {step.label}
          {isCompleted ? <CheckIcon aria-label="Completed" className={classes.done} /> : <ChevronRightIcon />}
        </Typography>
        <Typography variant="body2" color={isCompleted ? "secondary" : "primary"}>
          {step.description}
        </Typography>
      </div>
      {hasSucceeded && (
        <svg
          aria-hidden
          width={40}
          height={40}
          className={classes.tick}
          style={{ animationDelay: `${100 + number * 300}ms` }}
        >
          <path
            d="M7 21L16 30L33 11"
            pathLength={1}
            fill="none"
            stroke="currentColor"
            strokeWidth={4}
            strokeLinecap="round"
            strokeLinejoin="round"
          />
        </svg>
      )}
    </ButtonBase>
  );
}
