import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import type { Choice } from "../menus/choice-menu.tsx";
import { DropDown } from "./drop-down.tsx";

interface SelectFieldProps<Value> {
  /** Of the button. */
  id?: string;
  title: ReactNode;
  value: Value;
  onChange: (value: Value) => void;
  items: readonly Choice<Value>[];
  className?: string;
}

const useStyles = defineStyles()({
  row: {
    display: "flex",
    alignItems: "center",
    justifyContent: "space-between",
    gap: 10,
    width: "100%",
    color: "var(--text-primary)",
    fontSize: 14,
    lineHeight: "21px",
    // The button's text, not its edge, lines up with what stands above it.
    "& > button": { flexShrink: 1, margin: "-4px -8px -4px 0" },
  },
});

/** A title and a small button that picks one of a short list. */
export function SelectField<Value>({
  id,
  title,
  value,
  onChange,
  items,
  className,
}: SelectFieldProps<Value>) {
  const { classes, cx } = useStyles();
  const shown = items.find((item) => item.value === value) ?? items[0];
  return (
    <div className={cx(classes.row, className)}>
      {title}
      <DropDown id={id} choices={items} value={shown?.value ?? value} onChange={onChange} />
    </div>
  );
}
