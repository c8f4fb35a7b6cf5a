/*
 * Draws the dark-themed frame of the welcome flow: a card with the current step on one side and a
 * picture on the other. The caller decides through flags whether the back button and the step dots
 * appear. Both are placed absolutely against the card, so they take no room from the children.
 */
import type { ReactNode } from "react";
import { BackButton } from "../../kit/buttons/back-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { StepDots } from "../../kit/layout/movements.tsx";
import type { ScreenImage } from "../machine/welcome-context.ts";
import { WelcomeFlowImages } from "./welcome-flow-images.tsx";

/**
 * Used only when the caller leaves the total out or passes undefined.
 */
const DEFAULT_TOTAL_STEPS = 6;
/**
 * The two queries add up. A window 600 high only makes the card fill the height and lose its
 * background; at 500 the back button also moves from 20 to 5 and the dots from 32 to 17.
 */
const isLow = "@media (max-height: 630px)";
const isVeryLow = "@media (max-height: 530px)";

/**
 * The variables set on the section apply to everything inside it, so form and button parts take on
 * the welcome colours without props of their own.
 */
const useStyles = defineStyles()({
  frame: { display: "flex", alignItems: "center", justifyContent: "center", gap: 20, height: "100%" },
  section: {
    position: "relative",
    flexShrink: 0,
    width: 540,
    maxWidth: "100%",
    height: 600,
    borderRadius: "var(--corner-radius-extra-large)",
    background: "var(--welcome-flow-foreground-gradient)",
    boxShadow: "inset 0 0 0 1px var(--white-a10)",
    "--main-form-bg": "var(--welcome-surface-low)",
    "--button-regular-light": "var(--welcome-surface-hover)",
    "--button-disabled": "var(--welcome-surface-high)",
    [isLow]: { height: "100%", background: "none", boxShadow: "none" },
  },
  back: { position: "absolute", top: 20, left: 20, [isVeryLow]: { top: 5 } },
  dots: { position: "absolute", top: 32, right: 30, [isVeryLow]: { top: 17 } },
});

interface WrapperProps {
  stepsIndex: number;
  totalSteps?: number;
  uiData: { image: ScreenImage; showStepsIndex: boolean; showBackButton: boolean };
  onBack(): void;
  children: ReactNode;
}

/** The card that holds every step, and the picture beside it. */
export function FullScreenWelcomeWrapper({
  stepsIndex,
  totalSteps = DEFAULT_TOTAL_STEPS,
  uiData,
  onBack,
  children,
}: WrapperProps) {
  const { classes, cx } = useStyles();
  return (
    <div className={cx("vellmar-dark-theme", classes.frame)}>
      <section className={classes.section}>
        {children}
        {uiData.showBackButton && (
          <BackButton color="regularLight" className={classes.back} onClick={() => onBack()}>
            Back
          </BackButton>
        )}
        {uiData.showStepsIndex && (
          <div className={classes.dots}>
            <StepDots totalSteps={totalSteps} stepsIndex={stepsIndex} />
          </div>
        )}
      </section>
      <WelcomeFlowImages currentImage={uiData.image} />
    </div>
  );
}
