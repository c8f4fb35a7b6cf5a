/*
 * Renders the contents of list rows in two forms that share the same text block. `ItemLayout` is a
 * passive line to be placed inside some row, while `PickerItem` is a complete `li` that can be
 * clicked, focused and hidden. In the latter, the presence of a click handler decides whether the
 * row can be reached by Tab, and Enter is turned into a click, so pointer and keyboard end in the
 * same handler.
 */
import type { ComponentPropsWithoutRef, ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import { VellmarEntityIcon } from "../icons/vellmar-entity-icon.tsx";
import { ellipsis, innerFocusRing } from "../shared-rules.ts";

interface ItemLayoutProps {
  icon?: ReactNode;
  title?: ReactNode;
  subtitle?: ReactNode;
  endAdornment?: ReactNode;
  className?: string;
}

/**
 * The icon and the end part do not shrink, so in a narrow row it is the text that gives way.
 */
const useStyles = defineStyles()({
  row: {
    display: "flex",
    alignItems: "center",
    minWidth: 0,
    background: "inherit",
    overflow: "visible",
  },
  icon: { display: "flex", flexShrink: 0, marginRight: 10 },
  text: { flex: 1, minWidth: 0, overflow: "hidden" },
  first: {
    display: "block",
    color: "var(--text-primary)",
    fontSize: 14,
    fontWeight: 500,
    lineHeight: "20px",
    ...ellipsis,
  },
  second: { display: "block", color: "var(--text-secondary)", fontSize: 12, lineHeight: "16px", ...ellipsis },
  end: { display: "flex", flexShrink: 0, alignItems: "center", marginLeft: 10 },
});

/** One line, or two where there are a title and a subtitle. */
function TwoLines({ title, subtitle }: Pick<ItemLayoutProps, "title" | "subtitle">) {
  // A subtitle without a title moves up to the first line and takes its style, and the second line
  // is left out so that it does not appear twice. With neither, an empty first line remains.
  const { classes } = useStyles();
  return (
    <span className={classes.text}>
      <span className={classes.first}>{title || subtitle}</span>
      {title && subtitle && <span className={classes.second}>{subtitle}</span>}
    </span>
  );
}

/** The inside of a row: icon, text, and something at the end. */
export function ItemLayout({ icon, title, subtitle, endAdornment, className }: ItemLayoutProps) {
  const { classes, cx } = useStyles();
  return (
    <div className={cx(classes.row, className)}>
      {icon && <span className={classes.icon}>{icon}</span>}
      <TwoLines title={title} subtitle={subtitle} />
      {endAdornment && <span className={classes.end}>{endAdornment}</span>}
    </div>
  );
}

const usePickerStyles = defineStyles()({
  item: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    minWidth: 0,
    padding: "7px 10px",
    borderRadius: "var(--corner-radius-medium)",
    "&:focus-visible": innerFocusRing,
  },
  hidden: { display: "none" },
  hover: { "&:hover": { background: "var(--surface-hover-basic)" } },
  hostchain: { padding: "5px 10px", background: "var(--card-c)" },
  withoutPaddings: { padding: 0 },
  hostchainIcon: { width: 28, height: 28, borderRadius: "var(--corner-radius-small-medium)" },
});

/**
 * The native `title` is a string, so it is removed from the inherited props to let any node take
 * its place. It is used as text and does not reach the `li` as a tooltip.
 */
export interface PickerItemProps extends Omit<ComponentPropsWithoutRef<"li">, "title"> {
  title?: ReactNode;
  subtitle?: ReactNode;
  /** The name of an entity icon. */
  icon?: string;
  hostchain?: boolean;
  /**
   * Unless this is set, an icon is drawn even when `icon` is left out, under the name `unknown`.
   */
  disableIcons?: boolean;
  disableHover?: boolean;
  disablePaddings?: boolean;
  /**
   * The row stays mounted and is only taken out of the layout, so state inside it survives.
   */
  hide?: boolean;
}

/** A row of the lists from which identities, keys or charsets are picked. */
export function PickerItem({
  title,
  subtitle,
  icon = "unknown",
  hostchain,
  disableIcons,
  disableHover,
  disablePaddings,
  hide,
  onClick,
  className,
  children,
  ...rowProps
}: PickerItemProps) {
  const { classes, cx } = usePickerStyles();
  // `tabIndex` stands before the spread, so a list that manages the focus itself can pass its own
  // value. The handlers and the class name come after it and belong to the row.
  return (
    <li
      tabIndex={onClick ? 0 : undefined}
      {...rowProps}
      onClick={onClick}
      onKeyDown={({ key, target, currentTarget }) => {
        // Key presses in a button or field inside the row bubble up to here. Comparing the targets
        // ignores them, so Enter on such a button does not also choose the row.
        if (key === "Enter" && target === currentTarget) currentTarget.click();
      }}
      className={cx(
        classes.item,
        hide && classes.hidden,
        !disableHover && classes.hover,
        hostchain && classes.hostchain,
        disablePaddings && classes.withoutPaddings,
        className,
      )}
    >
      {!disableIcons && (
        <VellmarEntityIcon icon={icon} iconClassName={hostchain ? classes.hostchainIcon : undefined} />
      )}
      <TwoLines title={title} subtitle={subtitle} />
      {children}
    </li>
  );
}
