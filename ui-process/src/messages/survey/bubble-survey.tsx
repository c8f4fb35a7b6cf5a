/*
 * Draws a small survey bubble in the bottom left corner and leads the user from a rating to either
 * a review request or a feedback form. The hook `useBubbleSurvey` owns the score and derives the
 * step from it, while the component here draws that step and fits the bubble's height to it. A
 * click on a face hands a score to the hook, which changes the step and with it the content. The
 * feedback form keeps its own draft and gives it up only on its button. Leaving a review, leaving
 * feedback and dismissing all make the hook report `isClosing`, which starts the slide out.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { useSelector } from "react-redux";
import { isUserUnauthorizedSelector } from "#shared/state/user.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { CloseButton } from "../../kit/buttons/close-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { SLIDE_MS, useBubbleSurvey } from "./use-bubble-survey.ts";

/**
 * Handed to the textarea as `maxLength`, so the browser stops typing and pasting at this length;
 * nothing else here checks it.
 */
const LONGEST_COMMENT = 5000;

const whiteFocusRing = { "&:focus-visible": { outline: "2px solid var(--white)" } };

const useStyles = defineStyles()({
  bubble: {
    position: "fixed",
    bottom: 20,
    left: 20,
    zIndex: 1201,
    width: 272,
    overflow: "hidden",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--ce-survey-background)",
    boxShadow: "0 10px 30px var(--black-a25)",
    color: "var(--ce-survey-text-color)",
    transition: `opacity ${SLIDE_MS}ms, transform ${SLIDE_MS}ms, height ${SLIDE_MS}ms`,
    "@starting-style": { opacity: 0, transform: "translateX(-50%)" },
  },
  closing: { opacity: 0, transform: "translateX(-50%)" },
  close: { position: "absolute", top: 8, right: 8, zIndex: 1 },
  step: { padding: 16, fontSize: 12, lineHeight: "18px", "& p": { margin: "4px 0 12px" } },
  laterStep: { animation: "kit-fade-in 0.5s 0.1s both" },
  title: { margin: "0 20px 0 0", fontSize: 14, fontWeight: 700 },
  strip: {
    display: "flex",
    padding: "5px 0",
    border: "1px solid var(--ce-survey-border-color)",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--ce-survey-score-background)",
  },
  cell: {
    flex: 1,
    textAlign: "center",
    "& + &": { background: "linear-gradient(var(--ce-survey-score-vr) 0 0) left / 1px 33% no-repeat" },
  },
  face: {
    display: "inline-grid",
    placeItems: "center",
    width: "var(--ce-survey-score-size)",
    height: "var(--ce-survey-score-size)",
    padding: 0,
    border: "none",
    borderRadius: "50%",
    background: "none",
    verticalAlign: "top",
    transition: "transform 0.2s",
    "&:hover": { transform: "scale(1.2)" },
    ...whiteFocusRing,
  },
  form: { display: "flex", flexDirection: "column", gap: 8 },
  field: {
    padding: "8px 10px",
    border: "none",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--ce-survey-feedback-input-background)",
    color: "inherit",
    font: "inherit",
    resize: "none",
    "&::placeholder": { color: "var(--white-a75)" },
    ...whiteFocusRing,
  },
});

/** Asks how satisfied the user is, and then for a review or for what to improve. */
export function BubbleSurvey() {
  const { classes, cx } = useStyles();
  const survey = useBubbleSurvey();
  const { activeStep } = survey;
  // Decides whether the form asks for an email. Without that field the form hands over an empty
  // one, and the hook puts the username in its place.
  const hasNoAccount = useSelector(isUserUnauthorizedSelector);
  // Refers to the step inside the bubble and not to the bubble itself, whose height is set from
  // this measurement and would only give back the old value.
  const content = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState<number>();
  // Measures the new step before the browser paints. The height has to be a number, as CSS does
  // not animate to or from `auto` by default. It is taken once a step, so content that grows
  // within a step would be clipped by `overflow: hidden`.
  useLayoutEffect(() => setHeight(content.current!.offsetHeight), [activeStep]);
  // `inert` blocks a second answer while the bubble slides out. The `key` on the step makes React
  // mount a fresh element for each step, which is what plays the fade-in of the later ones.
  return (
    <aside
      aria-label="Survey"
      inert={survey.isClosing}
      className={cx(classes.bubble, survey.isClosing && classes.closing)}
      style={{ height }}
    >
      <CloseButton
        size="small"
        color="white"
        variant="ghost"
        className={classes.close}
        onClick={survey.onDismiss}
      />
      <div
        key={activeStep}
        ref={content}
        className={cx(classes.step, activeStep !== "rate" && classes.laterStep)}
      >
        <h3 className={classes.title}>{survey.title}</h3>
        <p>{survey.body}</p>
        {activeStep === "rate" && <SurveyScorePicker onSelect={survey.onSelectScore} />}
        {activeStep === "review" && (
          <Button fullWidth color="white" onClick={survey.onLeaveReview}>
            Leave a review
          </Button>
        )}
        {activeStep === "feedback" && (
          <SurveyFeedbackForm shouldRenderEmailField={hasNoAccount} onLeave={survey.onLeaveFeedback} />
        )}
      </div>
    </aside>
  );
}

/**
 * The order carries the meaning, since a face's score is its index plus one: "Neutral" at index 2
 * gives 3, and "Satisfied" gives 4, the first score that leads to the review. Each `mouth` starts
 * with its own `M`, so it can be appended to the path of the eyes.
 */
const faces = [
  { name: "Very dissatisfied", color: "var(--red-light)", mouth: "M6 15q4-5 8 0" },
  { name: "Dissatisfied", color: "var(--orange)", mouth: "M6.5 14q3.5-2.5 7 0" },
  { name: "Neutral", color: "var(--yellow)", mouth: "M6.5 13.25h7" },
  { name: "Satisfied", color: "var(--lime-green)", mouth: "M6.5 12.5q3.5 3 7 0" },
  { name: "Very satisfied", color: "var(--green-lighter)", mouth: "M5.5 11.75q4.5 6.5 9 0z" },
];

function SurveyScorePicker({ onSelect }: { onSelect(score: number): void }) {
  const { classes } = useStyles();
  return (
    <div className={classes.strip}>
      {faces.map(({ name, color, mouth }, index) => (
        <span key={name} className={classes.cell}>
          <button
            type="button"
            aria-label={name}
            className={classes.face}
            onClick={() => onSelect(index + 1)}
          >
            <svg
              aria-hidden="true"
              width={20}
              height={20}
              fill="none"
              strokeLinecap="round"
              strokeLinejoin="round"
            >
              <circle cx={10} cy={10} r={10} fill={color} />
              <path d={`M7 7v1M13 7v1${mouth}`} stroke="var(--dark-grey-1)" strokeWidth={1.5} />
            </svg>
          </button>
        </span>
      ))}
    </div>
  );
}

interface FeedbackFormProps {
  shouldRenderEmailField: boolean;
  /**
   * Both texts are always passed, as empty strings where the user typed nothing.
   */
  onLeave(feedback: { comment: string; email: string }): void;
}

function SurveyFeedbackForm({ shouldRenderEmailField, onLeave }: FeedbackFormProps) {
  const { classes } = useStyles();
  const [feedback, setFeedback] = useState({ comment: "", email: "" });
  // Builds the props that both fields share. The caller gives `autoFocus` to the first field on
  // show: the email if it is rendered, otherwise the comment.
  const field = (name: keyof typeof feedback, autoFocus: boolean) => ({
    autoFocus,
    className: classes.field,
    value: feedback[name],
    // Copies the other field's text along, because the setter replaces the whole object.
    onChange: ({ target }: { target: { value: string } }) =>
      setFeedback({ ...feedback, [name]: target.value }),
    onKeyDown(event: KeyboardEvent) {
      // Enter adds no line break to the comment.
      if (event.key === "Enter") event.preventDefault();
      // Tab still moves the focus, but handlers further up do not get to see the key.
      if (event.key === "Tab") event.stopPropagation();
    },
  });
  return (
    <div className={classes.form}>
      {shouldRenderEmailField && <input placeholder="Email (Optional)" {...field("email", true)} />}
      <textarea
        rows={3}
        maxLength={LONGEST_COMMENT}
        placeholder="Leave your feedback here..."
        {...field("comment", !shouldRenderEmailField)}
      />
      <Button fullWidth color="white" onClick={() => onLeave(feedback)}>
        Leave feedback
      </Button>
    </div>
  );
}
