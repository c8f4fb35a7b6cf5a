/*
 * Lays out the visible steps of a connection in a row over a line that fills as they are worked
 * through. Hidden steps are dropped first, then a long list is cut to its latest steps behind a
 * "collapsed" icon. An overall outcome fills the whole line and takes precedence over the progress
 * computed from the steps.
 */
import { keyframes } from "@emotion/react";
import { Fragment } from "react";
import { defineStyles } from "../kit/define-styles.ts";
import type { FlowStep } from "./flow-steps.ts";
import { StepIcon, statusColors } from "./step-icon.tsx";

const grow = keyframes({ from: { flexGrow: 0 } });

/**
 * The line is inset by 12 pixels, half an icon's width, so it runs from the centre of the first
 * icon to the centre of the last.
 */
const useStyles = defineStyles()({
  row: { position: "relative", display: "flex", alignItems: "center", width: "100%", height: 32 },
  line: {
    position: "absolute",
    right: 12,
    left: 12,
    height: 2,
    borderRadius: 1,
    background: "var(--cf-step-disabled)",
  },
  filled: { height: "100%", borderRadius: "inherit", transition: "width 0.7s, background-color 0.3s" },
  filler: { flex: "1 1 0", transition: "flex-grow 0.7s" },
  newFiller: { animation: `${grow} 0.7s` },
});

/**
 * This stands for the steps that were cut off; without an animation it gets no ring.
 */
const collapsedStep: FlowStep = { name: "collapsed", status: "progress", animation: "none" };

/** How much of the progress line is filled, in per cent. */
function getProgress(steps: readonly Pick<FlowStep, "status">[], limit: number): number {
  const drawn = Math.min(steps.length, limit);
  const worked = steps.filter(({ status }) => ["progress", "error", "warning"].includes(status)).length;
  // The fill is measured in gaps between icons: 3 of 5 steps worked gives (3 - 1) / (5 - 1) = 50%.
  // With none worked the result would be negative, hence the floor of 0, and a single step has no
  // gap to divide by. In a long list the cap stops the line short of the end: 9 of 10 with a limit
  // of 8 gives 6 / 7, about 86%.
  return drawn > 1 ? Math.max(0, ((Math.min(worked, limit - 1) - 1) / (drawn - 1)) * 100) : 0;
}

interface StepProgressBarProps {
  steps: readonly FlowStep[];
  isSuccess?: boolean;
  isError?: boolean;
  isWarning?: boolean;
  visibleStepsLimit?: number;
  isTabActive: boolean;
  className?: string;
}

/** The steps of a connection on a line that fills up to the terminal at its end. */
export function StepProgressBar({
  steps,
  isSuccess = false,
  isError = false,
  isWarning = false,
  visibleStepsLimit = 8,
  isTabActive,
  className,
}: StepProgressBarProps) {
  const { classes, cx } = useStyles();
  const all = steps.filter(({ hidden }) => !hidden);
  const isCut = all.length > visibleStepsLimit;
  // The collapsed icon comes on top of the limit: 10 visible steps with a limit of 8 draw 9 icons.
  const drawn = isCut ? [collapsedStep, ...all.slice(-visibleStepsLimit)] : all;
  const outcome = isError ? "error" : isWarning ? "warning" : isSuccess ? "success" : undefined;
  const progress = outcome ? 100 : getProgress(all, visibleStepsLimit);
  // An error recolours all steps, while a step's own warning survives a successful outcome.
  const statusOf = ({ status }: FlowStep) => {
    if (isError) return "error";
    if (isWarning || status === "warning") return "warning";
    return isSuccess ? "success" : status;
  };

  // The last step keeps the key "finish", so its icon stays mounted when a step is inserted before
  // it. The spacer in front of that new step grows from nothing, which slides the icons apart
  // instead of making them jump.
  return (
    <div
      className={cx(classes.row, className)}
      role="progressbar"
      aria-label="Progress"
      aria-valuenow={Math.round(progress)}
    >
      <div className={classes.line}>
        <div
          className={classes.filled}
          style={{ width: `${progress}%`, background: statusColors[outcome ?? "progress"] }}
        />
      </div>
      {drawn.map((step, index) => (
        // Steps are only inserted before the last one, so all other indexes are stable keys.
        <Fragment key={index === drawn.length - 1 ? "finish" : `${index} ${step.name}`}>
          {index > 0 && (
            <span className={cx(classes.filler, index === drawn.length - 2 && classes.newFiller)} />
          )}
          <StepIcon step={{ ...step, status: statusOf(step) }} isTabActive={isTabActive} />
        </Fragment>
      ))}
    </div>
  );
}
