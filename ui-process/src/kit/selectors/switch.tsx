import LibrarySwitch, { type SwitchProps as LibraryProps } from "@mui/material/Switch";
import { type CSSProperties, type ReactNode, useId } from "react";
import { defineStyles } from "../define-styles.ts";
import { ellipsis, focusRing, inDark } from "../shared-rules.ts";

interface SwitchProps extends LibraryProps {
  label?: ReactNode;
  /** The label at the start of the row, the switch at its end. */
  fullWidth?: boolean;
  cursor?: CSSProperties["cursor"];
}

const useStyles = defineStyles<{ cursor: CSSProperties["cursor"] }>()((_theme, { cursor }) => ({
  row: { display: "inline-flex", alignItems: "center", minWidth: 0, maxWidth: "100%" },
  fullWidth: { display: "flex", justifyContent: "space-between", width: "100%" },
  dimmed: { opacity: 0.5 },
  label: { marginRight: 4, color: "inherit", fontSize: 14, lineHeight: "21px", ...ellipsis },
  disabledLabel: { color: "var(--text-secondary)" },
  switch: {
    flexShrink: 0,
    // The library leaves room around the switch, which would keep it from lining up with text.
    margin: "-12px -12px -12px -4px",
    "& .MuiSwitch-switchBase": {
      cursor,
      "&:hover, &.Mui-checked:hover": { backgroundColor: "transparent" },
      "&.Mui-checked": { color: "var(--button-accent)" },
      "&.Mui-checked + .MuiSwitch-track": { backgroundColor: "var(--button-accent)", opacity: 0.5 },
      "&.Mui-disabled": { color: "var(--light-grey-4)" },
      "&.Mui-disabled + .MuiSwitch-track": { backgroundColor: "var(--light-grey-4)", opacity: 0.5 },
    },
    "& .MuiSwitch-input": { cursor },
    "& .MuiSwitch-track": { backgroundColor: "var(--light-grey-4)", opacity: 1 },
    "& .MuiSwitch-switchBase:has(:focus-visible) .MuiSwitch-thumb": focusRing,
    [inDark]: {
      "& .MuiSwitch-switchBase:not(.Mui-checked)": { color: "var(--dark-grey-6)" },
      "& .MuiSwitch-switchBase.Mui-disabled": { color: "var(--dark-grey-6)" },
      "& .MuiSwitch-switchBase:not(.Mui-checked) + .MuiSwitch-track": {
        backgroundColor: "var(--dark-grey-5)",
      },
      "& .MuiSwitch-switchBase.Mui-disabled + .MuiSwitch-track": {
        backgroundColor: "var(--dark-grey-5)",
        opacity: 1,
      },
    },
  },
}));

/** On or off, with a label that can be clicked as well. */
export function Switch({
  label,
  fullWidth,
  disabled = false,
  cursor = "default",
  className,
  ...switchProps
}: SwitchProps) {
  const { classes, cx } = useStyles({ cursor });
  const id = `switch-${useId()}`;
  return (
    <div className={cx(classes.row, fullWidth && classes.fullWidth, disabled && classes.dimmed, className)}>
      <label htmlFor={id} className={cx(classes.label, disabled && classes.disabledLabel)}>
        {label}
      </label>
      <LibrarySwitch {...switchProps} id={id} disabled={disabled} disableRipple className={classes.switch} />
    </div>
  );
}

interface SwitcherProps extends Omit<SwitchProps, "onChange"> {
  onChange: (isOn: boolean) => void;
}

/** The same switch for callers that only want to know its new state. */
export function Switcher({ onChange, ...props }: SwitcherProps) {
  return <Switch {...props} onChange={(_, isOn) => onChange(isOn)} />;
}
