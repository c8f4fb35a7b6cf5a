/*
 * One email field of the invitation list. It keeps no text of its own: the parent gives the value
 * and gets each edit as a plain string.
 */
import { CloseIcon, IconButton, InputField, type InputFieldProps } from "../../kit/index.ts";

interface InviteMemberInputProps extends Pick<InputFieldProps, "autoFocus" | "inputRef" | "onKeyDown"> {
  email: string;
  onChange(email: string): void;
  onRemove?(): void;
}

export function InviteMemberInput({ email, onChange, onRemove, ...field }: InviteMemberInputProps) {
  // Without onRemove there is no button, so the parent decides whether a row may go.
  const remove = onRemove && (
    <IconButton size="small" aria-label="Remove" onClick={() => onRemove()}>
      <CloseIcon width={12} height={12} />
    </IconButton>
  );
  return (
    <InputField
      {...field}
      fullWidth
      label="Email"
      autoComplete="off"
      spellCheck={false}
      value={email}
      InputProps={{ endAdornment: remove }}
      onChange={({ target }) => onChange(target.value)}
    />
  );
}
