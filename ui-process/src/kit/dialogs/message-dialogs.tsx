import {
  type FormEvent,
  type KeyboardEvent,
  type ReactNode,
  useContext,
  useEffect,
  useRef,
  useState,
} from "react";
import { Button, type ButtonColor, type ButtonProps, type ButtonVariant } from "../buttons/button.tsx";
import { defineStyles } from "../define-styles.ts";
import { InputField, type InputFieldProps } from "../forms/input-field.tsx";
import { ErrorWarning } from "../layout/hint.tsx";
import { scrollingArea } from "../shared-rules.ts";
import { Typography } from "../text/typography.tsx";
import { Bar, type BarColor } from "./bar.tsx";
import { DialogTitleId } from "./dialog-element.tsx";
import { useDismissal } from "./dismissal.ts";

export interface ActionButton extends ButtonProps {
  label: ReactNode;
}

interface MessageDialogProps {
  title?: ReactNode;
  titleColor?: BarColor;
  onClose?: () => void;
  onSubmit?: (event: FormEvent) => void;
  children?: ReactNode;
  text?: ReactNode;
  textTheme?: "primary" | "secondary";
  dark?: boolean;
  submitErrorText?: ReactNode;
  actionButtons?: ActionButton[];
  onKeyDown?: (event: KeyboardEvent) => void;
}

const useStyles = defineStyles()({
  form: {
    display: "flex",
    flexDirection: "column",
    flexGrow: 1,
    minHeight: 0,
    background: "var(--card-a)",
    color: "var(--text-primary)",
  },
  body: { flexGrow: 1, padding: "25px 30px", overflowWrap: "anywhere", ...scrollingArea },
  error: { padding: "0 30px" },
  actions: { display: "flex", flexShrink: 0, justifyContent: "flex-end", gap: 10, padding: "5px 30px 25px" },
  description: { marginBottom: 20 },
});

/** A title, a text and a row of buttons. */
export function MessageDialog({
  title,
  titleColor = "primary",
  onClose,
  onSubmit,
  children,
  text,
  textTheme = "primary",
  dark,
  submitErrorText,
  actionButtons = [],
  onKeyDown,
}: MessageDialogProps) {
  const { classes, cx } = useStyles();
  const titleId = useContext(DialogTitleId);
  const form = useRef<HTMLFormElement>(null);
  // The form only gets keys while it contains the focus, so it takes the focus if none of its controls does.
  useEffect(() => {
    if (!form.current?.contains(document.activeElement)) form.current?.focus({ preventScroll: true });
  }, []);
  return (
    <form
      ref={form}
      tabIndex={-1}
      className={cx(classes.form, dark && "vellmar-dark-theme")}
      noValidate
      autoComplete="off"
      onKeyDown={onKeyDown}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit?.(event);
      }}
    >
      {title && (
        <Bar
          title={<span id={titleId}>{title}</span>}
          color={titleColor}
          endAdornment="close"
          onEndAdornmentClick={onClose}
        />
      )}
      <Typography component="div" color={textTheme} className={classes.body}>
        {children}
        {text}
      </Typography>
      <div className={classes.error}>
        <ErrorWarning enter={Boolean(submitErrorText)} errorMessage={submitErrorText} />
      </div>
      {actionButtons.length > 0 && (
        <div className={classes.actions}>
          {actionButtons.map(({ label, ...buttonProps }, position) => (
            <Button key={position} {...buttonProps}>
              {label}
            </Button>
          ))}
        </div>
      )}
    </form>
  );
}

/**
 * Escape closes a dialog. While one is open it gets all keys: its frame traps the focus, and propagation stops
 * here, so that neither shortcuts nor the content underneath receive them.
 */
const dialogKeys =
  (onClose: (() => void) | undefined, blockKeyboardInput: boolean) => (event: KeyboardEvent) => {
    if (event.key === "Escape" && onClose) {
      event.stopPropagation();
      onClose();
    } else if (blockKeyboardInput) {
      event.stopPropagation();
    }
  };

export interface ConfirmDialogProps
  extends Pick<MessageDialogProps, "title" | "text" | "children" | "dark" | "submitErrorText"> {
  onClose: () => void;
  onOk: (event: FormEvent) => void;
  buttonColor?: ButtonColor;
  confirmButtonTitle?: ReactNode;
  cancelButtonVariant?: ButtonVariant;
  cancelButtonTitle?: ReactNode;
  /** Gives the focus to the harmless button, where Enter must not lose anything. */
  isCancelFocused?: boolean;
  fetching?: boolean;
  disabled?: boolean;
  noAutoFocus?: boolean;
  blockKeyboardInput?: boolean;
}

/** Whoever has pressed Enter or the space bar twice on "Remove" has not read the question yet. */
const READING_MS = 250;

/** Asks the user to confirm an action. */
export function ConfirmDialog({
  onClose,
  onOk,
  buttonColor = "accent",
  confirmButtonTitle = "Confirm",
  cancelButtonVariant = "contained",
  cancelButtonTitle,
  isCancelFocused,
  fetching,
  disabled,
  noAutoFocus,
  blockKeyboardInput = true,
  ...messageProps
}: ConfirmDialogProps) {
  useDismissal(onClose);
  const confirmButton = useRef<HTMLButtonElement>(null);
  const cancelButton = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    const button = isCancelFocused ? cancelButton : confirmButton;
    if (!noAutoFocus) button.current?.focus({ preventScroll: true });
  }, [noAutoFocus, isCancelFocused]);
  useEffect(() => {
    // A busy button loses the focus, at once or a moment later, so the form holds it meanwhile.
    const button = confirmButton.current!;
    const { activeElement, body } = document;
    if (fetching && (activeElement === button || activeElement === body)) {
      button.form?.focus({ preventScroll: true });
    }
    if (!fetching && !noAutoFocus && activeElement === button.form) button.focus({ preventScroll: true });
  }, [fetching, noAutoFocus]);

  const [openedAt] = useState(() => performance.now());
  const handleKeys = dialogKeys(onClose, blockKeyboardInput);

  const actionButtons: ActionButton[] = [
    {
      label: confirmButtonTitle,
      ref: confirmButton,
      type: "submit",
      color: buttonColor,
      progress: fetching,
      disabled,
    },
  ];
  if (cancelButtonTitle) {
    actionButtons.unshift({
      label: cancelButtonTitle,
      ref: cancelButton,
      color: "regular",
      variant: cancelButtonVariant,
      onClick: onClose,
    });
  }
  return (
    <MessageDialog
      {...messageProps}
      onClose={onClose}
      onSubmit={onOk}
      actionButtons={actionButtons}
      onKeyDown={(event) => {
        // The button has the focus meanwhile, so that Tab leads from it to the others at any time.
        const isRemoval = buttonColor === "destructive" && event.target === confirmButton.current;
        const isUnread = event.repeat || event.timeStamp - openedAt < READING_MS;
        if (isRemoval && isUnread && (event.key === "Enter" || event.key === " ")) event.preventDefault();
        handleKeys(event);
      }}
    />
  );
}

export interface AlertDialogProps extends Pick<MessageDialogProps, "title" | "text" | "children" | "dark"> {
  onOk?: (event: FormEvent | KeyboardEvent) => void;
  onClose?: () => void;
  /** Colour of the title. */
  type?: BarColor;
  blockKeyboardInput?: boolean;
}

/** Shows a message that needs no answer. */
export function AlertDialog({
  onOk,
  onClose,
  type = "primary",
  blockKeyboardInput = true,
  ...messageProps
}: AlertDialogProps) {
  const handleKeys = dialogKeys(onClose, blockKeyboardInput);
  return (
    <MessageDialog
      {...messageProps}
      titleColor={type}
      onClose={onClose}
      onSubmit={onOk}
      onKeyDown={(event) => {
        handleKeys(event);
        // Without a button the form can't be submitted by itself.
        if (event.key === "Enter" && !(event.target instanceof HTMLButtonElement)) onOk?.(event);
      }}
    />
  );
}

interface InputDialogProps {
  onOk: (value: string) => void;
  onClose: () => void;
  type?: string;
  title?: string;
  /** The label of the field. */
  text?: string;
  value?: string;
  /** Returns the reason why a value is invalid, or an empty string. */
  validator?: (value: string) => string;
  titleButton?: string;
  dark?: boolean;
  description?: ReactNode;
  readOnly?: boolean;
}

const requireText = (value: string) => (value ? "" : "Required");

/** Asks for one value. */
export function InputDialog({
  onOk,
  onClose,
  type = "text",
  title = "",
  text,
  value: initialValue = "",
  validator = requireText,
  titleButton = "Confirm",
  dark,
  description,
  readOnly = false,
}: InputDialogProps) {
  const { classes } = useStyles();
  const [value, setValue] = useState(initialValue);
  const [errorText, setErrorText] = useState("");
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    field.current?.focus({ preventScroll: true });
    // What is typed replaces a former name.
    field.current?.select();
  }, []);

  const takeValue: InputFieldProps["onChange"] = ({ target }) => {
    setValue(target.value);
    setErrorText(validator(target.value));
  };
  const isRefused = validator(value) !== "";

  return (
    <MessageDialog
      title={title}
      dark={dark}
      onClose={onClose}
      onSubmit={() => !isRefused && onOk(value)}
      onKeyDown={dialogKeys(onClose, true)}
      actionButtons={[{ label: titleButton, type: "submit", color: "accent", disabled: isRefused }]}
    >
      {description && <div className={classes.description}>{description}</div>}
      <InputField
        fullWidth
        inputRef={field}
        label={text}
        type={type}
        value={value}
        onChange={takeValue}
        onBlur={takeValue}
        error={errorText !== ""}
        // A space keeps the line's height, so that an error does not shift the layout.
        helperText={errorText || " "}
        disabled={readOnly}
        slotProps={{ htmlInput: { readOnly } }}
      />
    </MessageDialog>
  );
}
