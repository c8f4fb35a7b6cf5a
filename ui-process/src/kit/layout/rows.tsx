/*
 * Lays its children out in a flex row, and builds on that a row for buttons with a choice of gaps.
 * `ButtonRow` renders `Row` with two more classes: one gives the children a margin read from a
 * custom property, the other sets that property on the row, from where the children inherit it.
 */
import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";

interface RowProps {
  alignRight?: boolean;
  hidden?: boolean;
  fullHeight?: boolean;
  className?: string;
  children?: ReactNode;
}

const margins = { sm: 5, md: 10, lg: 15, xl: 20, xxl: 40 };

const useStyles = defineStyles()({
  row: { display: "flex", width: "100%" },
  alignRight: { justifyContent: "flex-end" },
  hidden: { overflow: "hidden" },
  fullHeight: { height: "100%" },
  buttons: {
    alignItems: "center",
    width: "auto",
    "& > :not(:last-child)": { marginRight: "var(--button-row-margin)" },
  },
});

export function Row({ alignRight, hidden, fullHeight, className, children }: RowProps) {
  const { classes, cx } = useStyles();
  return (
    <div
      className={cx(
        classes.row,
        alignRight && classes.alignRight,
        hidden && classes.hidden,
        fullHeight && classes.fullHeight,
        className,
      )}
    >
      {children}
    </div>
  );
}

interface ButtonRowProps extends Pick<RowProps, "alignRight" | "className" | "children"> {
  margin?: keyof typeof margins;
}

/**
 * Makes one class for each entry of `margins`, so `md: 10` becomes a class `md` that sets the
 * property to `10px`. `Object.fromEntries` forgets the exact key names, hence the cast.
 */
const useMargins = defineStyles()(
  Object.fromEntries(
    Object.entries(margins).map(([name, space]) => [name, { "--button-row-margin": `${space}px` }]),
  ) as Record<keyof typeof margins, { "--button-row-margin": string }>,
);

/** Buttons side by side, with equal room between them. */
export function ButtonRow({ margin = "md", className, ...rowProps }: ButtonRowProps) {
  const { classes, cx } = useStyles();
  const { classes: marginClasses } = useMargins();
  return <Row {...rowProps} className={cx(classes.buttons, marginClasses[margin], className)} />;
}
