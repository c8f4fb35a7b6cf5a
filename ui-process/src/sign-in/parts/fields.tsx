import { useEffect, useRef } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { InputField, type InputFieldProps } from "../../kit/forms/input-field.tsx";
import { InfoIcon } from "../../kit/icons/interface-icons.tsx";
import { Checkbox } from "../../kit/selectors/checkbox.tsx";
import { Typography } from "../../kit/text/typography.tsx";

interface FieldProps extends Omit<InputFieldProps, "onChange"> {
  value: string;
  onChange?(text: string): void;
}

const useStyles = defineStyles()({
  // Leaves room for the label, which sits on the upper edge.
  field: { marginTop: 5 },
  remember: {
    display: "flex",
    alignItems: "center",
    alignSelf: "flex-start",
    gap: 8,
    "& > span": { padding: 0 },
  },
  box: {
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    gap: 10,
    height: 94,
    padding: "0 20px",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--surface-additional-light)",
    color: "var(--text-secondary)",
    textAlign: "center",
    "& > svg": { flexShrink: 0 },
  },
});

/** A field that has the focus from the start, and again whenever a request has had it disabled. */
function FirstField({ onChange, autoFocus = true, ...props }: FieldProps) {
  const input = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (autoFocus && !props.disabled) input.current?.focus();
  }, [autoFocus, props.disabled]);
  return (
    <InputField
      fullWidth
      inputRef={input}
      className={useStyles().classes.field}
      onChange={({ target }) => onChange?.(target.value)}
      {...props}
    />
  );
}

export function EmailField(props: FieldProps) {
  return <FirstField name="email" label="Email" autoComplete="off" spellCheck={false} {...props} />;
}

export function PasswordField(props: FieldProps) {
  return <FirstField name="password" type="password" label="Password" autoComplete="off" {...props} />;
}

export function RememberMe({ checked, onChange }: { checked: boolean; onChange(checked: boolean): void }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the check box holds the input
    <label className={useStyles().classes.remember}>
      <Checkbox checked={checked} onChange={(_, isChecked) => onChange(isChecked)} />
      <Typography color="secondary">Remember me</Typography>
    </label>
  );
}

/** Replaces the password field. */
export function TooManyFailedLoginAttemptsErrorContent({
  error,
}: {
  error: { message: string } | undefined;
}) {
  const { classes } = useStyles();
  if (!error) return null;
  return (
    <div role="alert" className={classes.box}>
      <InfoIcon width={16} height={16} />
      <Typography>{error.message}</Typography>
    </div>
  );
}
