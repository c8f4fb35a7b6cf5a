/*
 * Draws a radio group in which each option is a whole clickable card. The list is controlled: it
 * holds no choice itself, reports a new one through onChange and shows it once the parent passes
 * it back as value. The native inputs keep their keyboard behaviour, and the card's look follows
 * from their checked state in CSS.
 */
import { Fragment, type ReactNode, useId } from "react";
import { Divider, defineStyles, Typography } from "../../kit/index.ts";
import { chosenFrame, focusRing } from "../../kit/shared-rules.ts";

/**
 * Values must differ within a list, because each one is also the React key of its card.
 */
export interface RadioOption<Value extends string> {
  /** Also the id of its element. */
  value: Value;
  label: ReactNode;
  icon?: ReactNode;
  description?: ReactNode;
  /** Draws a line above the card. */
  isSeparated?: boolean;
}

interface RadioOptionsListProps<Value extends string> {
  "aria-label": string;
  options: readonly RadioOption<Value>[];
  /**
   * With null no card is chosen, and autoFocus then has no effect, since it applies to the chosen
   * card alone.
   */
  value: Value | null;
  onChange(value: Value): void;
  autoFocus?: boolean;
}

/**
 * The card finds its checked input with :has, so no class is switched when the choice changes. The
 * browser's own radio is turned off, and a thick accent border around a white centre draws the
 * dot. A minWidth of 0 lets the text column shrink so that long names can be cut off.
 */
const useStyles = defineStyles()({
  list: { display: "flex", flexDirection: "column", gap: 10 },
  separator: { margin: 0 },
  card: {
    display: "flex",
    alignItems: "center",
    gap: 15,
    padding: "14px 18px 14px 15px",
    borderRadius: "var(--corner-radius-large)",
    boxShadow: "inset 0 0 0 1px var(--border-basic)",
    transition: "background-color 0.1s, box-shadow 0.1s",
    "&:hover": { background: "var(--surface-hover-basic)" },
    "&:has(:checked)": {
      background: "color-mix(in srgb, var(--button-accent) 8%, transparent)",
      ...chosenFrame,
    },
  },
  text: { display: "flex", flex: 1, flexDirection: "column", gap: 2, minWidth: 0 },
  label: { display: "flex", alignItems: "center", gap: 8 },
  radio: {
    flexShrink: 0,
    width: 18,
    height: 18,
    margin: 0,
    border: "1.5px solid var(--text-secondary)",
    borderRadius: "50%",
    appearance: "none",
    "&:checked": { border: "5px solid var(--button-accent)", background: "var(--white)" },
    "&:focus-visible": focusRing,
  },
});

/** A choice of one among a few cards. */
export function RadioOptionsList<Value extends string>(props: RadioOptionsListProps<Value>) {
  const { classes } = useStyles();
  // Inputs with the same name exclude each other, so a generated name keeps two lists on one page
  // independent.
  const name = useId();
  // The label wraps its input, so a click anywhere on the card selects it. Clicking the card that
  // is already chosen does not call onChange.
  return (
    <div role="radiogroup" aria-label={props["aria-label"]} className={classes.list}>
      {props.options.map(({ value, label, icon, description, isSeparated }) => (
        <Fragment key={value}>
          {isSeparated && <Divider className={classes.separator} />}
          <label className={classes.card}>
            {icon}
            <span className={classes.text}>
              <Typography component="span" bold color="primary" className={classes.label}>
                {label}
              </Typography>
              {description && (
                <Typography component="span" variant="body2" color="secondary">
                  {description}
                </Typography>
              )}
            </span>
            <input
              type="radio"
              id={value}
              name={name}
              checked={value === props.value}
              // biome-ignore lint/a11y/noAutofocus: in a dialog, the choice is the first thing to do
              autoFocus={props.autoFocus && value === props.value}
              className={classes.radio}
              onChange={() => props.onChange(value)}
            />
          </label>
        </Fragment>
      ))}
    </div>
  );
}
