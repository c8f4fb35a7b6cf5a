import LibraryCheckbox, { type CheckboxProps as LibraryProps } from "@mui/material/Checkbox";
import { defineStyles } from "../define-styles.ts";
import { createIcon } from "../icons/create-icon.tsx";
import { RadioDotIcon } from "../icons/interface-icons.tsx";
import { focusRing, inDark } from "../shared-rules.ts";

interface CheckboxProps extends LibraryProps {
  /** A dot in place of the check mark. */
  radioIcon?: boolean;
  /** Colour of the checked and the indeterminate mark. */
  customColor?: string;
  classNames?: { uncheckedIcon?: string };
}

const frame = { width: 16, height: 16 };

const UncheckedIcon = createIcon(
  "UncheckedIcon",
  frame,
  <circle cx={8} cy={8} r={7.25} stroke="currentColor" strokeWidth={1.5} />,
);

const createCutOutIcon = (name: string, path: string) =>
  createIcon(name, frame, (id) => (
    <>
      <mask id={id("mark")}>
        <rect width={16} height={16} fill="white" />
        <path
          d={path}
          stroke="black"
          strokeWidth={1.75}
          strokeLinecap="round"
          strokeLinejoin="round"
          fill="none"
        />
      </mask>
      <circle cx={8} cy={8} r={8} fill="currentColor" mask={`url(#${id("mark")})`} />
    </>
  ));

const CheckedIcon = createCutOutIcon("CheckedIcon", "M4.75 8.25 7 10.5l4.25-4.75");
const IndeterminateIcon = createCutOutIcon("IndeterminateIcon", "M5 8h6");

const useStyles = defineStyles()({
  checkbox: {
    padding: 0,
    borderRadius: "50%",
    color: "var(--text-secondary)",
    cursor: "default",
    "&:hover": { backgroundColor: "transparent", color: "var(--light-grey-3)" },
    "&.Mui-checked, &.MuiCheckbox-indeterminate": { color: "var(--button-accent)" },
    "&.Mui-checked:hover, &.MuiCheckbox-indeterminate:hover": {
      backgroundColor: "transparent",
      color: "var(--button-hover-overlay-accent)",
    },
    "&.Mui-disabled": { opacity: 0.5 },
    "&:has(:focus-visible)": focusRing,
    "& input": { cursor: "default" },
    [inDark]: {
      "&:not(.Mui-checked, .MuiCheckbox-indeterminate)": { color: "var(--dark-grey-6)" },
      "&:not(.Mui-checked, .MuiCheckbox-indeterminate):hover": { color: "var(--dark-grey-7)" },
    },
  },
  radio: { height: 16, borderRadius: "50%", boxShadow: "inset 0 0 0 1.5px currentColor" },
});

/** A round check mark. */
export function Checkbox({ radioIcon, customColor, classNames, className, ...checkboxProps }: CheckboxProps) {
  const { classes, cx } = useStyles();
  const style = customColor ? { color: customColor } : undefined;
  return (
    <LibraryCheckbox
      disableRipple
      {...checkboxProps}
      className={cx(classes.checkbox, className)}
      icon={<UncheckedIcon className={classNames?.uncheckedIcon} />}
      checkedIcon={
        radioIcon ? <RadioDotIcon className={classes.radio} style={style} /> : <CheckedIcon style={style} />
      }
      indeterminateIcon={<IndeterminateIcon style={style} />}
    />
  );
}

const useTagStyles = defineStyles()({
  tag: { display: "flex", alignItems: "center", minWidth: 0, overflow: "hidden" },
  standard: { height: 28, color: "var(--main-color)", fontSize: 12, lineHeight: "26px" },
  uppercase: { textTransform: "uppercase" },
  name: { marginLeft: 10, overflow: "hidden", textOverflow: "ellipsis", whiteSpace: "nowrap" },
});

interface TagProps {
  name: string;
  selected?: boolean;
  uppercase?: boolean;
  /** Inherits size and colours from the parent. */
  noCustom?: boolean;
}

/** A name with a check mark, as a row of a menu. */
export function Tag({ name, selected = false, uppercase, noCustom }: TagProps) {
  const { classes, cx } = useTagStyles();
  return (
    <div className={cx(classes.tag, !noCustom && classes.standard)}>
      <Checkbox checked={selected} customColor="var(--button-accent)" tabIndex={-1} readOnly />
      <span className={cx(classes.name, uppercase && classes.uppercase)}>{name}</span>
    </div>
  );
}
