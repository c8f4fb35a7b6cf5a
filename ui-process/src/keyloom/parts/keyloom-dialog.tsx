import { type ReactNode, useEffect, useRef } from "react";
import {
  Button,
  type ButtonProps,
  CircularProgress,
  DialogPanel,
  DialogPanelActions,
  defineStyles,
  InputField,
  type InputFieldProps,
} from "../../kit/index.ts";
import { KeyloomHeading, type KeyloomHeadingProps } from "./keyloom-heading.tsx";

interface KeyloomDialogProps extends KeyloomHeadingProps {
  /** The buttons at the two ends of the bottom row. */
  start?: ReactNode;
  end?: ReactNode;
  /** Called for a submit button and for Enter in a field, unless that button is disabled. */
  onSubmit?: () => void;
  children?: ReactNode;
}

const size = { width: 720, height: 540 };

const useStyles = defineStyles()({
  content: {
    "&&": { paddingBlock: 24 },
    alignItems: "center",
    justifyContent: "safe center",
    gap: 20,
    animation: "kit-fade-in 300ms",
  },
  end: { display: "flex", gap: 10, minWidth: 0, "& > *": { flexShrink: 1 } },
  field: { flexShrink: 0, width: 370, maxWidth: "100%" },
});

/** One screen of a Keyloom dialog, with its frame. */
export function KeyloomDialog({ start, end, onSubmit, children, ...heading }: KeyloomDialogProps) {
  const { classes } = useStyles();
  const actions = <DialogPanelActions start={start} end={<div className={classes.end}>{end}</div>} />;
  return (
    <form
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit?.();
      }}
    >
      <DialogPanel
        size={size}
        ariaLabel={heading.title}
        slotProps={{ content: { className: classes.content } }}
        content={
          <>
            <KeyloomHeading {...heading} />
            {children}
          </>
        }
        actions={(start || end) && actions}
      />
    </form>
  );
}

export function CancelButton(props: ButtonProps) {
  return (
    <Button variant="ghost" {...props}>
      Cancel
    </Button>
  );
}

/** How a button looks while there is something to wait for. */
export const waitingButtonProps = {
  color: "accent",
  disabled: true,
  leftIcon: <CircularProgress size={14} aria-hidden />,
} as const;

interface DialogFieldProps extends Omit<InputFieldProps, "error" | "onChange"> {
  placeholder: string;
  error?: string;
  maxLength?: number;
  onChange: (text: string) => void;
}

/** The one field of a screen. It takes the focus, also after a request during which it was disabled. */
export function DialogField({ error, maxLength, onChange, ...fieldProps }: DialogFieldProps) {
  const { classes } = useStyles();
  const input = useRef<HTMLInputElement>(null);
  useEffect(() => input.current?.focus(), [fieldProps.disabled]);
  return (
    <InputField
      {...fieldProps}
      inputRef={input}
      autoComplete="off"
      className={classes.field}
      error={error ? { message: error } : false}
      slotProps={{ htmlInput: { "aria-label": fieldProps.placeholder, spellCheck: false, maxLength } }}
      onChange={({ target }) => onChange(target.value)}
    />
  );
}
