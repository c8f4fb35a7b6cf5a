/*
 * Thin wrappers that turn the kit's input field into a labelled text, a field for a one-time code
 * and a drop-down list, plus a frameless input built straight on the library's base. The order in
 * which props are spread decides what a caller may override: what stands before the caller's props
 * is a default, what stands after them is fixed. The drop-down is a read-only input with a choice
 * menu anchored to it. It keeps only whether the menu is open; the chosen value stays with the
 * caller.
 */
import InputBase, { type InputBaseProps } from "@mui/material/InputBase";
import { type ChangeEvent, type ClipboardEvent, useRef, useState } from "react";
import { defineStyles } from "../define-styles.ts";
import { DownArrowIcon } from "../icons/interface-icons.tsx";
import { type Choice, ChoiceMenu } from "../menus/choice-menu.tsx";
import { InputField, type InputFieldProps, shrunkInputLabel } from "./input-field.tsx";

/** A labelled text. */
export function TextField(props: InputFieldProps) {
  return <InputField fullWidth {...shrunkInputLabel} {...props} />;
}

const useStyles = defineStyles()({
  bare: {
    color: "inherit",
    fontSize: 14,
    lineHeight: "20px",
    "& .MuiInputBase-input": { height: "auto", padding: 0, background: "none", color: "inherit" },
    "& .MuiInputBase-input::placeholder": { color: "var(--text-secondary)", opacity: 1 },
  },
  code: {
    "& .MuiInputBase-input": {
      padding: "12px 12px 12px 20px",
      fontSize: 22,
      fontWeight: 500,
      letterSpacing: 8,
      lineHeight: "28px",
      textAlign: "center",
    },
  },
  select: { "& .MuiInputBase-root, & .MuiInputBase-input": { cursor: "default", userSelect: "none" } },
  arrow: { marginRight: 6, transition: "transform 0.2s" },
  turned: { transform: "rotate(180deg)" },
});

/** Text without a frame, for places that draw their own. */
export function Input({ className, ...props }: InputBaseProps) {
  const { classes, cx } = useStyles();
  return <InputBase {...props} className={cx(classes.bare, className)} />;
}

interface VerificationCodeProps
  extends Pick<
    InputFieldProps,
    "error" | "disabled" | "fullWidth" | "autoFocus" | "className" | "placeholder"
  > {
  value: string;
  onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => void;
  /** Receives the pasted text, which is then not inserted into the field. */
  onPaste?: (text: string) => void;
}

/** The field for a code that the user was sent. */
export function VerificationCode({ onPaste, className, ...fieldProps }: VerificationCodeProps) {
  const { classes, cx } = useStyles();
  // Without an onPaste prop the browser inserts the text as usual. With one, the insertion is
  // prevented, so the field does not change by itself and the caller has to put the pasted text
  // into value.
  const handlePaste = (event: ClipboardEvent) => {
    if (!onPaste) return;
    event.preventDefault();
    onPaste(event.clipboardData.getData("text"));
  };
  // A caller can replace the placeholder, which comes before the spread. The label for screen
  // readers and the paste handler come after it and stay fixed.
  return (
    <InputField
      placeholder="CODE"
      {...fieldProps}
      slotProps={{
        htmlInput: { "aria-label": "Verification code", autoComplete: "one-time-code", spellCheck: false },
      }}
      onPaste={handlePaste}
      className={cx(classes.code, className)}
    />
  );
}

interface SelectProps<Value>
  extends Pick<
    InputFieldProps,
    "label" | "error" | "helperText" | "disabled" | "fullWidth" | "placeholder" | "className"
  > {
  value: Value;
  onChange: (value: Value) => void;
  items: readonly Choice<Value>[];
}

/** A drop-down list in the shape of a field. */
export function Select<Value>({ value, onChange, items, className, ...fieldProps }: SelectProps<Value>) {
  const { classes, cx } = useStyles();
  const field = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Values are compared by identity, so an object has to be the same one as in items, not an equal
  // copy. With no match the field shows an empty text; of two items with one value, the first
  // gives the name.
  const chosen = items.find((item) => item.value === value);
  // Clicks and keys both open the menu through here, so the disabled check holds for both.
  const open = () => !fieldProps.disabled && setOpen(true);

  return (
    <>
      <InputField
        fullWidth
        {...shrunkInputLabel}
        {...fieldProps}
        value={chosen?.name ?? ""}
        className={cx(classes.select, className)}
        InputProps={{
          endAdornment: <DownArrowIcon className={cx(classes.arrow, isOpen && classes.turned)} />,
        }}
        slotProps={{
          ...shrunkInputLabel.slotProps,
          input: { ref: field },
          htmlInput: { readOnly: true, role: "combobox", "aria-haspopup": "menu", "aria-expanded": isOpen },
        }}
        onClick={open}
        onKeyDown={(event) => {
          // Other keys keep their usual effect, so that Tab still moves on to the next control.
          if (!["Enter", " ", "ArrowDown", "ArrowUp"].includes(event.key)) return;
          // Otherwise Space and the arrows could scroll the page, and Enter could submit a form
          // around the field.
          event.preventDefault();
          open();
        }}
      />
      <ChoiceMenu
        choices={items}
        value={value}
        onChange={onChange}
        open={isOpen}
        onClose={() => setOpen(false)}
        anchorEl={field.current}
        style={{ width: field.current?.offsetWidth, maxWidth: "none", marginTop: 5 }}
      />
    </>
  );
}
