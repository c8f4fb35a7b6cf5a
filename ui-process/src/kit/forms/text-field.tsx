/*
 * Wraps the library's text field and gives its label, input and helper text the kit's classes. The
 * variant selects one of two sets: "filled" has its own, while "standard" and "outlined" share the
 * other. Slot props from the caller are merged part by part, so the caller can add to a part
 * without losing the kit's class on it.
 */
import InputAdornment from "@mui/material/InputAdornment";
import LibraryTextField, { type TextFieldProps as LibraryProps } from "@mui/material/TextField";
import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";

interface TextFieldImplProps extends Omit<LibraryProps, "variant"> {
  variant?: "standard" | "filled" | "outlined";
  /** Shown at the end of the input. */
  endAdornment?: ReactNode;
}

/**
 * The browser paints autofilled inputs with a background that ordinary rules do not override, so
 * an inset shadow wide enough to fill the field covers it.
 */
const filledInput = {
  borderRadius: "var(--corner-radius-medium)",
  background: "var(--light-grey-5)",
  color: "var(--dark-grey-1)",
  fontSize: 14,
  "&:hover, &.Mui-focused": { background: "var(--light-grey-5)" },
  "& .MuiInputBase-input": { background: "none", color: "inherit" },
  "& .MuiInputBase-input:-webkit-autofill": {
    borderRadius: "inherit",
    boxShadow: "inset 0 0 0 1000px var(--light-grey-5)",
  },
};

const useStyles = defineStyles()({
  label: { fontFamily: "inherit" },
  input: { "& .MuiInputBase-input": { background: "none" } },
  helperText: { fontFamily: "inherit", lineHeight: "16px" },
  filledLabel: {
    color: "var(--light-grey-1)",
    fontSize: 14,
    lineHeight: "18px",
    "&.Mui-focused, &.Mui-error": { color: "var(--light-grey-1)" },
  },
  filledInput,
  filledHelperText: {
    marginTop: 10,
    marginLeft: 0,
    color: "var(--light-grey-1)",
    "&.Mui-error": { color: "var(--red)" },
  },
});

type ClassesOfPart = { classes?: object } | undefined;

/** A field with a line under it, or filled. */
export function TextFieldImpl({
  variant = "standard",
  endAdornment,
  slotProps,
  ...fieldProps
}: TextFieldImplProps) {
  const { classes } = useStyles();
  const isFilled = variant === "filled";
  // A class that the caller passes for a part replaces the kit's.
  const part = (given: unknown, root: string) => ({
    ...(given as object),
    classes: { root, ...(given as ClassesOfPart)?.classes },
  });

  // The cast only settles which of the library's prop types applies; the real variant is still
  // passed on. The adornment is set after the caller's input props, so one inside slotProps.input
  // is overwritten, even when endAdornment is undefined.
  return (
    <LibraryTextField
      {...fieldProps}
      variant={variant as "standard"}
      slotProps={{
        ...slotProps,
        inputLabel: part(slotProps?.inputLabel, isFilled ? classes.filledLabel : classes.label),
        formHelperText: part(
          slotProps?.formHelperText,
          isFilled ? classes.filledHelperText : classes.helperText,
        ),
        input: {
          ...(isFilled && { disableUnderline: true }),
          ...part(slotProps?.input, isFilled ? classes.filledInput : classes.input),
          endAdornment: endAdornment && <InputAdornment position="end">{endAdornment}</InputAdornment>,
        },
      }}
    />
  );
}
