/*
 * Provides a scrolling list of text fields with an add button at its end, and the field that makes
 * up one row. The list tracks on which sides content is hidden and draws a border there. A row
 * that mounts as the last one scrolls the list to the add button, which relies on the button being
 * the next sibling of that row.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { InlineButton } from "../../kit/buttons/inline-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { InputField, type InputFieldProps } from "../../kit/forms/input-field.tsx";
import { type Overflow, useOverflowDetection } from "../../kit/hooks/use-overflow-detection.ts";
import { CloseIcon, PlusIcon } from "../../kit/icons/interface-icons.tsx";

/**
 * The second type argument lets the row's hover rule refer to the generated class of the remove
 * button. That button is invisible until its row is hovered or it gets keyboard focus. The list
 * has transparent borders from the start, so colouring one doesn't shift the content.
 */
const useStyles = defineStyles<void, "remove">()((_theme, _parameters, classes) => ({
  list: {
    display: "flex",
    flexDirection: "column",
    gap: 10,
    padding: "2px 0",
    overflowY: "auto",
    borderBlock: "1px solid transparent",
  },
  start: { borderTopColor: "var(--border-basic)" },
  end: { borderBottomColor: "var(--border-basic)" },
  both: { borderBlockColor: "var(--border-basic)" },
  none: {},
  row: { [`&:hover .${classes.remove}`]: { opacity: 1 } },
  remove: { opacity: 0, "&:focus-visible": { opacity: 1 } },
  add: {
    alignSelf: "flex-start",
    margin: "0 5px",
    fontSize: 14,
    lineHeight: "24px",
    "& svg": { marginRight: 8 },
  },
}));

interface RowListProps {
  addLabel: string;
  onAdd(): void;
  /** Sets the height from which it scrolls. */
  className: string;
  children: ReactNode;
}

/** Fields one under the other, to which the user can add. A line shows on which side more of them are hidden. */
export function RowList({ addLabel, onAdd, className, children }: RowListProps) {
  const { classes, cx } = useStyles();
  const list = useRef<HTMLDivElement>(null);
  // The value doubles as a class name, so each kind of overflow needs a style of that name, even
  // the empty "none".
  const [overflow, setOverflow] = useState<Overflow>("none");
  useOverflowDetection(list, "vertical", (_, found) => setOverflow(found));
  return (
    <div ref={list} className={cx(classes.list, classes[overflow], className)}>
      {children}
      <InlineButton color="accent" className={classes.add} onClick={() => onAdd()}>
        <PlusIcon width={10} height={10} />
        {addLabel}
      </InlineButton>
    </div>
  );
}

/**
 * Both omitted props are redefined by the row: onChange passes plain text instead of an event, and
 * the adornments are put together from start, end and the remove button.
 */
interface RowFieldProps extends Omit<InputFieldProps, "onChange" | "InputProps"> {
  isLast: boolean;
  start?: ReactNode;
  end?: ReactNode;
  onChange(text: string): void;
  onRemove?(): void;
}

export function RowField({ isLast, start, end, onChange, onRemove, ...fieldProps }: RowFieldProps) {
  const { classes } = useStyles();
  const row = useRef<HTMLDivElement>(null);
  // Runs on mount only. Rows that were there before don't scroll when the one after them is
  // removed.
  useEffect(() => {
    // With the button behind it, so that the next row can be added at once.
    if (isLast) row.current?.nextElementSibling?.scrollIntoView({ behavior: "smooth", block: "nearest" });
  }, []);
  const remove = onRemove && (
    <IconButton size="small" aria-label="remove button" className={classes.remove} onClick={() => onRemove()}>
      <CloseIcon />
    </IconButton>
  );
  // The remaining props are spread last, so a className from the caller would replace the row
  // class and with it the reveal on hover.
  return (
    <InputField
      ref={row}
      fullWidth
      autoComplete="off"
      className={classes.row}
      InputProps={{
        startAdornment: start,
        endAdornment: (
          <>
            {remove}
            {end}
          </>
        ),
      }}
      onChange={({ target }) => onChange(target.value)}
      {...fieldProps}
    />
  );
}
