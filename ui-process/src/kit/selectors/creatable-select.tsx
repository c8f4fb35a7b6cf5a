import Chip from "@mui/material/Chip";
import Paper from "@mui/material/Paper";
import type { HTMLAttributes, KeyboardEvent, ReactNode, Ref } from "react";
import {
  type ClearIndicatorProps,
  type ControlProps,
  components,
  type GroupBase,
  type MenuProps,
  type MultiValueProps,
  type NoticeProps,
  type OptionProps,
  type PlaceholderProps,
  type SingleValueProps,
  type StylesConfig,
  type ValueContainerProps,
} from "react-select";
import LibrarySelect, { type CreatableProps } from "react-select/creatable";
import { defineStyles } from "../define-styles.ts";
import { InputField, type InputFieldProps } from "../forms/input-field.tsx";
import { CloseIcon } from "../icons/interface-icons.tsx";
import { ellipsis } from "../shared-rules.ts";

interface OwnProps {
  /** Shown after the field, in the same row. */
  endAdornment?: ReactNode;
  startAdornment?: ReactNode;
  classNames?: { rootClassName?: string; inputClassName?: string };
  textFieldProps?: InputFieldProps;
}

/** What the parts below read of the select around them. */
type Select = { selectProps: unknown };
const ownPropsOf = ({ selectProps }: Select) => selectProps as OwnProps;

export interface CreatableSelectProps<Option, IsMulti extends boolean = false>
  extends Omit<CreatableProps<Option, IsMulti, GroupBase<Option>>, "classNames">,
    OwnProps {}

const partStyles: StylesConfig<never> = {
  container: () => ({}),
  menuList: (list) => ({ ...list, maxHeight: 192, padding: "5px 0" }),
  input: (input) => ({ ...input, margin: 0, padding: 0, color: "var(--text-primary)" }),
  clearIndicator: (indicator) => ({
    ...indicator,
    padding: "0 4px",
    color: "var(--text-secondary)",
    "&:hover": { color: "var(--text-primary)" },
  }),
};

const useStyles = defineStyles()({
  row: { position: "relative", display: "flex", alignItems: "center", gap: 10, width: "100%" },
  select: { flex: 1, minWidth: 0, position: "static" },
  control: {
    "& .MuiInputBase-root": { minHeight: 36, alignItems: "center" },
    "&& .MuiInputBase-adornedStart": { paddingLeft: 10 },
    "& .MuiInputBase-root .MuiInputBase-input": { padding: "6px 12px" },
  },
  content: { display: "flex", alignItems: "center", width: "100%", cursor: "text" },
  menu: {
    position: "absolute",
    top: "calc(100% + 8px)",
    left: 0,
    zIndex: 2,
    width: "100%",
    overflow: "hidden",
    border: "1px solid var(--border-basic)",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--card-c)",
    boxShadow: "0 5px 20px rgb(0 0 0 / 15%)",
  },
  option: {
    margin: "0 5px",
    padding: "6px 10px",
    borderRadius: "var(--corner-radius-small-medium)",
    color: "var(--text-primary)",
    cursor: "default",
    fontSize: 14,
    lineHeight: "21px",
    fontWeight: 450,
    ...ellipsis,
  },
  focusedOption: { background: "var(--surface-additional-light)" },
  chosenOption: { fontWeight: 500 },
  notice: { padding: "8px 10px", color: "var(--text-secondary)", fontSize: 14, textAlign: "center" },
  chip: {
    maxWidth: 355,
    height: 22,
    borderRadius: "var(--corner-radius-small-increased)",
    background: "var(--surface-additional-basic)",
    color: "var(--text-primary)",
    fontSize: 12,
    "& .MuiChip-label": { padding: "0 8px" },
    "& .MuiChip-deleteIcon": {
      width: 8,
      height: 8,
      margin: "0 8px 0 0",
      color: "var(--text-secondary)",
      "&:hover": { color: "var(--text-primary)" },
    },
  },
  placeholder: { position: "absolute", left: 15, color: "var(--form-input-color)", ...ellipsis },
  placeholderAfterStart: { left: 36 },
  value: { position: "absolute", maxWidth: "100%", color: "var(--form-input-text-color)", ...ellipsis },
  disabledText: { color: "var(--form-disabled-input-color)" },
  values: {
    display: "flex",
    flex: 1,
    flexWrap: "wrap",
    alignItems: "center",
    gap: 4,
    minWidth: 0,
    overflow: "hidden",
    color: "var(--form-input-text-color)",
    "& input": { background: "none !important", color: "inherit !important" },
  },
});

/** Escape closes the list that is shown, and not the form around it too. */
function keepEscape(event: KeyboardEvent): void {
  if (event.key === "Escape" && event.currentTarget.querySelector("[role=option]")) event.stopPropagation();
}

/** A field in which one or more options are picked from a list, or typed anew. */
export function CreatableSelect<Option, IsMulti extends boolean = false>({
  isDisabled,
  endAdornment,
  classNames,
  noOptionsMessage = () => "No options",
  ...selectProps
}: CreatableSelectProps<Option, IsMulti>) {
  const { classes, cx } = useStyles();
  return (
    <div className={cx(classes.row, classNames?.rootClassName)} aria-disabled={isDisabled}>
      <LibrarySelect<Option, IsMulti, GroupBase<Option>>
        {...selectProps}
        {...({ inputClassName: classNames?.inputClassName } as object)}
        isDisabled={isDisabled}
        noOptionsMessage={noOptionsMessage}
        onKeyDown={keepEscape}
        className={classes.select}
        styles={partStyles as StylesConfig<Option, IsMulti>}
        components={{
          Control,
          Menu,
          Option,
          MultiValue,
          Placeholder,
          SingleValue,
          ValueContainer,
          NoOptionsMessage,
          ClearIndicator,
          DropdownIndicator: null,
          IndicatorSeparator: null,
        }}
      />
      {endAdornment}
    </div>
  );
}

/** Takes the place of the field's input, and holds the select's own input and values. */
function ControlContent({ ref, ...props }: HTMLAttributes<HTMLDivElement> & { ref?: Ref<HTMLDivElement> }) {
  return <div ref={ref} {...props} />;
}

function Control<Option, IsMulti extends boolean>(props: ControlProps<Option, IsMulti>) {
  const { classes, cx } = useStyles();
  const { startAdornment, textFieldProps } = ownPropsOf(props);
  const { inputClassName } = props.selectProps as { inputClassName?: string };
  return (
    <InputField
      fullWidth
      disabled={props.isDisabled}
      className={cx(classes.control, inputClassName)}
      InputProps={{ startAdornment }}
      {...textFieldProps}
      slotProps={{
        input: { inputComponent: ControlContent as never },
        htmlInput: {
          ...props.innerProps,
          ref: props.innerRef,
          className: classes.content,
          role: "textbox",
          "aria-label": "Creatable select field",
          children: props.children,
        },
      }}
    />
  );
}

function Menu<Option, IsMulti extends boolean>({
  innerProps,
  innerRef,
  children,
}: MenuProps<Option, IsMulti>) {
  const { classes } = useStyles();
  return (
    <Paper {...innerProps} ref={innerRef} square elevation={0} className={classes.menu}>
      {children}
    </Paper>
  );
}

function Option<Item, IsMulti extends boolean>(props: OptionProps<Item, IsMulti>) {
  const { classes, cx } = useStyles();
  return (
    <div
      {...props.innerProps}
      ref={props.innerRef}
      className={cx(
        classes.option,
        props.isFocused && classes.focusedOption,
        props.isSelected && classes.chosenOption,
      )}
    >
      {props.children}
    </div>
  );
}

function MultiValue<Option, IsMulti extends boolean>(props: MultiValueProps<Option, IsMulti>) {
  const { classes } = useStyles();
  return (
    <Chip
      tabIndex={-1}
      label={props.children}
      className={classes.chip}
      deleteIcon={<CloseIcon />}
      onDelete={props.isDisabled ? undefined : (props.removeProps.onClick as () => void)}
    />
  );
}

function Placeholder<Option, IsMulti extends boolean>(props: PlaceholderProps<Option, IsMulti>) {
  const { classes, cx } = useStyles();
  const isAfterStart = Boolean(ownPropsOf(props).startAdornment);
  return (
    <div
      {...props.innerProps}
      className={cx(
        classes.placeholder,
        isAfterStart && classes.placeholderAfterStart,
        props.isDisabled && classes.disabledText,
      )}
    >
      {props.children}
    </div>
  );
}

function SingleValue<Option, IsMulti extends boolean>(props: SingleValueProps<Option, IsMulti>) {
  const { classes, cx } = useStyles();
  return (
    <div {...props.innerProps} className={cx(classes.value, props.isDisabled && classes.disabledText)}>
      {props.children}
    </div>
  );
}

function ValueContainer<Option, IsMulti extends boolean>(props: ValueContainerProps<Option, IsMulti>) {
  return <div className={useStyles().classes.values}>{props.children}</div>;
}

function NoOptionsMessage<Option, IsMulti extends boolean>(props: NoticeProps<Option, IsMulti>) {
  return <div className={useStyles().classes.notice}>{props.children}</div>;
}

/** The library's clear indicator, with the kit's close icon. */
function ClearIndicator<Option, IsMulti extends boolean>(props: ClearIndicatorProps<Option, IsMulti>) {
  return (
    <components.ClearIndicator {...props}>
      <CloseIcon />
    </components.ClearIndicator>
  );
}
