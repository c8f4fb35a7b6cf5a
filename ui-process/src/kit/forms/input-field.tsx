/*
 * Builds the text field on top of `LabelledInput`: restyles the library's outlined input, adds a
 * button that reveals a password, and shows a hint or an error below. `InputField` translates its
 * own props, such as an error that may be a flag or an object, into those that `LabelledInput`
 * takes, and picks its style classes from the same values. `FormInputField` wraps the result for a
 * full-width row. The only state kept here is whether the password is revealed; the text itself
 * passes through untouched.
 */
import { type ReactNode, useState } from "react";
import { Button } from "../buttons/button.tsx";
import { defineStyles } from "../define-styles.ts";
import { EyeIcon, EyeOffIcon } from "../icons/interface-icons.tsx";
import { SlidingLine } from "../layout/sliding-line.tsx";
import { inDark } from "../shared-rules.ts";
import { HelperText } from "./helper-text.tsx";
import { LabelledInput, type LabelledInputProps } from "./labelled-input.tsx";

/**
 * The library's `error` and `size` are replaced by wider types, so neither may be handed on as it
 * is: `error` is turned into a boolean, and `size` only picks a class.
 */
export interface InputFieldProps extends Omit<LabelledInputProps, "error" | "size"> {
  /**
   * Any value but "medium" leaves out the medium spacing, for callers that bring their own.
   */
  size?: string;
  warning?: boolean;
  /** An object's message takes the place of the helper text. */
  error?: boolean | { message?: string } | null;
  /**
   * Only these two are read; other settings of the input go through `slotProps.input`.
   */
  InputProps?: { startAdornment?: ReactNode; endAdornment?: ReactNode };
}

/**
 * The library's own class names for the parts of an outlined input. The rules below depend on
 * them, so they must match the installed library.
 */
const outline = ".MuiOutlinedInput-notchedOutline";
const root = ".MuiOutlinedInput-root";
const label = ".MuiInputLabel-root";

/**
 * The warning and error rules repeat the hover and focus selectors because a plain one would lose
 * to the more specific rules in `colors`, and the border would change back under the pointer. In
 * `medium`, the resting label is shifted by 12px and 8px, the same as the input's padding, so that
 * it lies where the text will begin; change the two together.
 */
const useStyles = defineStyles()({
  base: {
    [`& ${root}`]: {
      borderRadius: "var(--corner-radius-medium)",
      background: "var(--main-form-bg)",
      // The label sits on the outline, where it would straddle the edge of a fill that stands out from the page.
      [inDark]: { background: "none" },
      fontSize: 14,
      lineHeight: "20px",
    },
    "& .MuiInputBase-input": { height: "auto", background: "none", textOverflow: "ellipsis" },
    "& .MuiInputBase-input::placeholder": { color: "var(--form-input-color)", opacity: 1 },
    // The browser gives autofilled values its own background, which only a shadow can cover.
    "& .MuiInputBase-input:-webkit-autofill": {
      borderRadius: "inherit",
      boxShadow: "0 0 0 100px var(--main-form-bg) inset",
      WebkitTextFillColor: "var(--form-input-text-color)",
    },
    [`& ${outline}`]: { borderColor: "var(--border-basic)", transition: "border-color 0.1s" },
    "& .MuiFormHelperText-root": {
      margin: 0,
      color: "var(--text-secondary)",
      fontSize: 12,
      lineHeight: "16px",
    },
  },
  colors: {
    [`& ${root}`]: { color: "var(--form-input-text-color)" },
    [`& ${label}`]: { color: "var(--text-secondary)" },
    [`& ${label}.Mui-focused`]: { color: "var(--input-border-focused)" },
    [`& ${root}:hover ${outline}`]: { borderColor: "var(--border-strong)" },
    [`& ${root}.Mui-focused ${outline}`]: { borderWidth: 2, borderColor: "var(--input-border-focused)" },
  },
  medium: {
    "& .MuiInputBase-input": { padding: "8px 12px" },
    "& .MuiInputBase-multiline": { padding: 0 },
    "& .MuiInputBase-multiline .MuiInputBase-input": { padding: "10px 12px" },
    "& .MuiInputBase-adornedStart": { paddingLeft: 12 },
    "& .MuiInputBase-adornedEnd": { paddingRight: 6 },
    "& .MuiInputBase-inputAdornedStart": { paddingLeft: 8 },
    "& .MuiInputBase-inputAdornedEnd": { paddingRight: 6 },
    [`& ${label}`]: { lineHeight: "20px", transform: "translate(12px, 8px)" },
    [`& ${label}.MuiInputLabel-shrink`]: { transform: "translate(12px, -9px) scale(0.8571)" },
    // The gap for the label follows the field's narrower spacing.
    [`& ${outline}`]: { padding: "0 6px" },
    [`& ${outline} legend`]: { fontSize: 12 },
  },
  disabled: {
    [`& ${root}`]: { color: "var(--text-disabled)" },
    [`& ${root} .MuiInputBase-input.Mui-disabled`]: { WebkitTextFillColor: "var(--text-disabled)" },
    [`& ${label}.Mui-disabled`]: { color: "var(--text-disabled)" },
    [`& ${root}.Mui-disabled ${outline}`]: { borderColor: "var(--border-light)" },
  },
  warning: {
    [`& ${root} ${outline}, & ${root}:hover ${outline}, & ${root}.Mui-focused ${outline}`]: {
      borderColor: "var(--universal-warning)",
    },
  },
  error: {
    [`& ${root} ${outline}, & ${root}:hover ${outline}, & ${root}.Mui-focused ${outline}`]: {
      borderColor: "var(--universal-danger)",
    },
    [`& ${label}, & ${label}.Mui-focused, & .MuiFormHelperText-root`]: { color: "var(--text-error)" },
  },
  adornment: { display: "flex", flexShrink: 0, alignItems: "center", color: "var(--text-secondary)" },
});

/** The field for text, with a line under it for hints and errors. */
export function InputField({
  type = "text",
  size = "medium",
  warning,
  error,
  disabled,
  helperText,
  InputProps,
  slotProps,
  className,
  ...fieldProps
}: InputFieldProps) {
  const { classes, cx } = useStyles();
  const [isRevealed, setRevealed] = useState(false);
  const isPassword = type === "password";
  // The type of null is "object" too, hence the `?.`. With `true` there is no message, so the
  // field turns red but keeps its helper text; `{ message: "Too short" }` shows "Too short" in its
  // place.
  const message = typeof error === "object" && error?.message;
  // The margin is off because `FieldLine` already adds 5px above; with both, an error would sit
  // lower than a hint.
  const line = message ? (
    <HelperText status="error" disableMargin>
      {message}
    </HelperText>
  ) : (
    helperText
  );

  // False for other types, so that the end of the field then holds only what the caller has put
  // there.
  const revealButton = isPassword && (
    <Button
      size="small"
      variant="ghost"
      color="regularLight"
      iconOnly
      disableHover
      disableRipple
      disabled={disabled}
      // Tab leads to the next field: what is typed after it must not land on this button.
      tabIndex={-1}
      aria-label="Toggle password visibility"
      aria-pressed={isRevealed}
      onClick={() => setRevealed(!isRevealed)}
    >
      {isRevealed ? <EyeIcon /> : <EyeOffIcon />}
    </Button>
  );

  // The computed props follow the caller's and win over them. That holds for the adornments as
  // well: one given in `slotProps.input` is overwritten, even by undefined, so it has to come
  // through `InputProps`. `helperText` is always an element, even with no line to show, so
  // `SlidingLine` stays mounted while its content comes and goes.
  return (
    <LabelledInput
      {...fieldProps}
      type={isPassword && isRevealed ? "text" : type}
      error={Boolean(error)}
      disabled={disabled}
      helperText={<SlidingLine>{line && <FieldLine>{line}</FieldLine>}</SlidingLine>}
      slotProps={{
        ...slotProps,
        input: {
          ...slotProps?.input,
          startAdornment: InputProps?.startAdornment && (
            <span className={classes.adornment}>{InputProps.startAdornment}</span>
          ),
          endAdornment: (revealButton || InputProps?.endAdornment) && (
            <span className={classes.adornment}>
              {revealButton}
              {InputProps?.endAdornment}
            </span>
          ),
        },
      }}
      className={cx(
        classes.base,
        classes.colors,
        size === "medium" && classes.medium,
        disabled && classes.disabled,
        warning && classes.warning,
        Boolean(error) && classes.error,
        className,
      )}
    />
  );
}

/**
 * `pre-wrap` keeps the line breaks of a message that has several lines.
 */
const useLineStyles = defineStyles()({ line: { display: "block", paddingTop: 5, whiteSpace: "pre-wrap" } });

function FieldLine({ children }: { children: ReactNode }) {
  return <span className={useLineStyles().classes.line}>{children}</span>;
}

/**
 * `minWidth: 0` lets the field shrink in a flex row instead of forcing the row wider.
 */
const useFormFieldStyles = defineStyles()({
  wrapper: { width: "100%", minWidth: 0 },
  withStart: { "& .MuiInputBase-adornedStart": { paddingLeft: 10 } },
});

/** The same field in a row of a form. */
export function FormInputField({ className, ...props }: InputFieldProps) {
  // The wrapper fills the row in any case; `fullWidth` comes before the caller's props, so the
  // field inside it can still be made narrower. The class for the start is added only when there
  // is an adornment there.
  const { classes, cx } = useFormFieldStyles();
  return (
    <div className={classes.wrapper}>
      <InputField
        fullWidth
        {...props}
        className={cx(Boolean(props.InputProps?.startAdornment) && classes.withStart, className)}
      />
    </div>
  );
}

/** Keeps a field's label above it, for fields that never look empty. */
export const shrunkInputLabel = { slotProps: { inputLabel: { shrink: true } } };
