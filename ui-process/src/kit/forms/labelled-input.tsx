import FilledInput from "@mui/material/FilledInput";
import FormControl from "@mui/material/FormControl";
import FormHelperText from "@mui/material/FormHelperText";
import Input from "@mui/material/Input";
import type { InputBaseProps } from "@mui/material/InputBase";
import InputLabel, { type InputLabelProps } from "@mui/material/InputLabel";
import OutlinedInput from "@mui/material/OutlinedInput";
import type { TextFieldProps } from "@mui/material/TextField";
import { useId } from "react";

export interface LabelledInputProps
  extends Omit<TextFieldProps, "select" | "slots" | "slotProps" | "variant"> {
  variant?: "outlined" | "standard" | "filled";
  slotProps?: {
    input?: InputBaseProps;
    inputLabel?: InputLabelProps;
    htmlInput?: InputBaseProps["inputProps"];
  };
}

const inputs = { outlined: OutlinedInput, standard: Input, filled: FilledInput };

/**
 * An input with its label above and a line below. The library's own text field does the same, but can also be a
 * drop-down list, for which every window would load menus that it never shows.
 */
export function LabelledInput({
  variant = "outlined",
  id: givenId,
  label,
  helperText,
  slotProps = {},
  // These are the input's; all others go to the element around the three parts.
  autoComplete,
  autoFocus,
  defaultValue,
  inputRef,
  maxRows,
  minRows,
  multiline,
  name,
  onBlur,
  onChange,
  onFocus,
  placeholder,
  rows,
  type,
  value,
  ...controlProps
}: LabelledInputProps) {
  const ownId = useId();
  const id = givenId ?? ownId;
  const helperTextId = helperText ? `${id}-helper-text` : undefined;
  const Field = inputs[variant];
  // An outline has a gap for the label.
  const outline = variant === "outlined" && { label, notched: slotProps.inputLabel?.shrink };
  return (
    <FormControl {...controlProps} variant={variant}>
      {label && (
        <InputLabel htmlFor={id} id={`${id}-label`} {...slotProps.inputLabel}>
          {label}
        </InputLabel>
      )}
      <Field
        id={id}
        autoComplete={autoComplete}
        autoFocus={autoFocus}
        defaultValue={defaultValue}
        inputRef={inputRef}
        maxRows={maxRows}
        minRows={minRows}
        multiline={multiline}
        name={name}
        onBlur={onBlur}
        onChange={onChange}
        onFocus={onFocus}
        placeholder={placeholder}
        rows={rows}
        type={type}
        value={value}
        {...outline}
        aria-describedby={helperTextId}
        fullWidth={controlProps.fullWidth}
        inputProps={slotProps.htmlInput}
        {...slotProps.input}
      />
      {helperText && <FormHelperText id={helperTextId}>{helperText}</FormHelperText>}
    </FormControl>
  );
}
