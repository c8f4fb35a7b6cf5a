import { defineStyles } from "../define-styles.ts";
import { DownArrowIcon } from "../icons/interface-icons.tsx";
import { ChoiceMenu, type ChoiceMenuProps } from "../menus/choice-menu.tsx";
import { ellipsis, focusRing } from "../shared-rules.ts";

interface DropDownProps<Value> extends Omit<ChoiceMenuProps<Value>, "toggler"> {
  /** Of the button. */
  id?: string;
  /** What the closed drop-down says; by default, the name of the choice. */
  text?: string;
  "aria-label"?: string;
  disabled?: boolean;
  color?: string;
}

const useStyles = defineStyles()({
  button: {
    display: "inline-flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 8,
    minWidth: 0,
    maxWidth: "100%",
    padding: "4px 8px",
    border: "none",
    borderRadius: "var(--corner-radius-small-medium)",
    background: "transparent",
    color: "inherit",
    fontSize: 14,
    lineHeight: "21px",
    "&:hover, &[aria-expanded=true]": { background: "var(--surface-hover-basic)" },
    "&:focus-visible": focusRing,
    "&:disabled": { background: "none", color: "var(--text-disabled)" },
    "& svg": { flexShrink: 0, width: 10, height: 10, transition: "transform 0.2s" },
    "&[aria-expanded=true] svg": { transform: "rotate(180deg)" },
  },
  text: ellipsis,
});

/** A small button for the end of a row that picks one of a short list. */
export function DropDown<Value>({
  id,
  text,
  "aria-label": label,
  disabled,
  color,
  ...menuProps
}: DropDownProps<Value>) {
  const { classes } = useStyles();
  const { choices, value } = menuProps;
  const button = (
    <button
      id={id}
      type="button"
      aria-label={label}
      disabled={disabled}
      className={classes.button}
      style={{ color }}
    >
      <span className={classes.text}>{text ?? choices.find((choice) => choice.value === value)?.name}</span>
      <DownArrowIcon />
    </button>
  );
  return disabled ? button : <ChoiceMenu position="right" {...menuProps} toggler={button} />;
}
