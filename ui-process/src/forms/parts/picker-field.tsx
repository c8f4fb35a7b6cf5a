import type { MouseEvent, ReactNode } from "react";
import {
  CloseIcon,
  defineStyles,
  FormInputField,
  IconButton,
  type InputFieldProps,
  Tooltip,
} from "../../kit/index.ts";

const useStyles = defineStyles()({
  field: { "& .MuiInputBase-root, & .MuiInputBase-input": { cursor: "default", userSelect: "none" } },
});

interface FieldButtonProps {
  name: string;
  tooltip?: string;
  /** -1 for one that Tab passes over, on the way to the next field. */
  tabIndex?: number;
  onClick: () => void;
  children: ReactNode;
}

/** A field keeps the focus when a button in one is pressed. The list beside a form doesn't: its keys open records. */
export function keepFieldFocus(event: MouseEvent): void {
  if (document.activeElement?.role !== "listbox") event.preventDefault();
}

/** A small button at the end of a field. The field does not see its clicks. */
export function FieldButton({ name, tooltip = "", tabIndex, onClick, children }: FieldButtonProps) {
  return (
    <Tooltip title={tooltip} placement="bottom-start" arrow={false}>
      <IconButton
        aria-label={name}
        tabIndex={tabIndex}
        size="tiny"
        color="regularLight"
        onMouseDown={keepFieldFocus}
        onClick={(event) => {
          event.stopPropagation();
          onClick();
        }}
      >
        {children}
      </IconButton>
    </Tooltip>
  );
}

interface PickerFieldProps {
  /** The accessible name, and the placeholder while nothing is in effect. */
  name: string;
  icon: ReactNode;
  /** The value in effect. */
  text?: string;
  /** An inherited value is shown as a placeholder. */
  isInherited?: boolean;
  disabled?: boolean;
  onOpen: () => void;
  onClear?: () => void;
  endAdornment?: ReactNode;
  fieldProps?: Pick<InputFieldProps, "label" | "required" | "error" | "inputRef">;
}

/** A field whose value is edited in a slider that a click on it opens. */
export function PickerField(props: PickerFieldProps) {
  const { name, text = "", disabled, onClear } = props;
  const { classes } = useStyles();
  const open = () => !disabled && props.onOpen();
  const endAdornment = (
    <>
      {text && onClear && !disabled && (
        <FieldButton name={`Clear ${name}`} onClick={onClear}>
          <CloseIcon width={14} height={14} />
        </FieldButton>
      )}
      {props.endAdornment}
    </>
  );
  return (
    <FormInputField
      {...props.fieldProps}
      value={props.isInherited ? "" : text}
      placeholder={text || name}
      disabled={disabled}
      className={classes.field}
      InputProps={{ startAdornment: props.icon, endAdornment }}
      slotProps={{ htmlInput: { readOnly: true, "aria-label": name, title: text } }}
      onClick={open}
      onKeyDown={(event) => {
        if (!(event.target instanceof HTMLInputElement) || !["Enter", " "].includes(event.key)) return;
        event.preventDefault();
        open();
      }}
    />
  );
}
