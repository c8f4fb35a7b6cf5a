/*
 * Supplies small building blocks for pages and forms, none of which keeps state. Most render one
 * element with one class from the shared table and add the caller's `className` after it. Where
 * further props are accepted, they are spread before the class name, so they cannot replace the
 * block's own styling by accident.
 */
import type { ComponentPropsWithRef, ReactNode } from "react";
import { Button, type ButtonProps } from "../buttons/button.tsx";
import { defineStyles } from "../define-styles.ts";
import { ExternalLinkIcon } from "../icons/interface-icons.tsx";
import { focusRing, inDark } from "../shared-rules.ts";

/**
 * `formContent` always reserves a scrollbar, so its right padding is reduced by the bar's width:
 * with a bar of 6px, 4px of padding remain and the content still ends 10px from the edge. The
 * doubled `&&` raises the weight of a rule above that of a single class on the same element.
 */
const useStyles = defineStyles()({
  divider: {
    width: "100%",
    height: 1,
    margin: "10px 0",
    border: "none",
    background: "var(--card-b)",
    [inDark]: { background: "var(--dark-grey-5)" },
  },
  filters: {
    display: "flex",
    alignItems: "center",
    height: 30,
    marginLeft: 20,
    border: "none",
    borderRadius: "var(--corner-radius-extra-small)",
    background: "transparent",
    color: "var(--filters-header-color)",
    fill: "var(--filters-header-icon)",
    fontSize: 14,
    fontWeight: 700,
    letterSpacing: "normal",
    lineHeight: "14px",
    textTransform: "none",
    "&:hover": { color: "var(--text-accent)", fill: "var(--button-accent)" },
    "&:focus-visible": focusRing,
  },
  filtersIcon: { display: "flex", width: 20, paddingRight: 5 },
  page: {
    display: "flex",
    flexDirection: "column",
    width: "100%",
    height: "100%",
    overflow: "hidden",
    background: "var(--main-bg)",
    [inDark]: { background: "inherit" },
  },
  // The dark page itself has no dark ancestor from which it could inherit.
  darkPage: { background: "var(--main-bg)" },
  formCard: {
    padding: 15,
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--card-a)",
    "& .MuiCollapse-hidden": { marginTop: -10 },
    "&& > * + *": { marginTop: 10 },
  },
  formContent: {
    display: "flex",
    flex: 1,
    flexDirection: "column",
    gap: 20,
    minHeight: 0,
    padding: "10px calc(10px - var(--scrollbar-width)) 20px 10px",
    overflowX: "hidden",
    overflowY: "scroll",
    "& > *": { flexShrink: 0 },
    [inDark]: {
      "&::-webkit-scrollbar-thumb": { visibility: "hidden", backgroundColor: "var(--dark-grey-6)" },
      "&&:hover::-webkit-scrollbar-thumb": { visibility: "visible" },
    },
  },
  card: { padding: 20, borderRadius: "var(--corner-radius-large)", background: "var(--card-a)" },
  iconContainer: {
    display: "inline-flex",
    flexShrink: 0,
    alignItems: "center",
    justifyContent: "center",
    "& > svg": { maxWidth: "100%", maxHeight: "100%" },
  },
});

/** A line between sections. */
export function Divider({ className }: { className?: string }) {
  const { classes, cx } = useStyles();
  return <hr className={cx(classes.divider, className)} />;
}

interface FiltersButtonProps extends ComponentPropsWithRef<"button"> {
  icon?: ReactNode;
}

/** The label that opens a small menu of filters. */
export function FiltersButton({ icon, className, children, ...buttonProps }: FiltersButtonProps) {
  const { classes, cx } = useStyles();
  // The `type` stands before the spread, so a caller can change it. Without it, a button inside a
  // form would submit that form when clicked.
  return (
    <button type="button" {...buttonProps} className={cx(classes.filters, className)}>
      {icon && <span className={classes.filtersIcon}>{icon}</span>}
      {children}
    </button>
  );
}

/** Leads to a page outside the program. */
export function LinkButton(props: ButtonProps) {
  // Only the icon is added here; where a click leads comes from the caller's props. As `rightIcon`
  // follows the spread, a caller's own one is replaced.
  return <Button {...props} rightIcon={<ExternalLinkIcon width={14} height={14} />} />;
}

interface PageWrapperProps {
  id?: string;
  className?: string;
  /**
   * Only `wrapper` is read, and it lands on the same element as `className`.
   */
  classes?: { wrapper?: string };
  /** Dark regardless of the window's theme. */
  dark?: boolean;
  children?: ReactNode;
}

/** The container of a whole page. */
export function PageWrapper({ id, className, classes: given, dark, children }: PageWrapperProps) {
  const { classes, cx } = useStyles();
  // The theme class sits on the page element, so it covers the elements nested in it. Content that
  // is portalled to another place in the document lies outside its reach.
  return (
    <div
      id={id}
      className={cx(
        classes.page,
        dark && classes.darkPage,
        dark && "vellmar-dark-theme",
        given?.wrapper,
        className,
      )}
    >
      {children}
    </div>
  );
}

/** A section of a form. */
export function FormCard({ className, ...blockProps }: ComponentPropsWithRef<"div">) {
  const { classes, cx } = useStyles();
  // Each child after the first gets a top margin of 10, so children need no spacing of their own.
  return <div {...blockProps} className={cx(classes.formCard, className)} />;
}

/** The scrolling body of a form. */
export function FormContent({ className, children }: { className?: string; children?: ReactNode }) {
  const { classes, cx } = useStyles();
  // It takes the height left over in a flex column and scrolls within it. The parent therefore
  // needs a limited height, as `PageWrapper` can give; otherwise the block grows with its content
  // and has nothing to scroll.
  return <div className={cx(classes.formContent, className)}>{children}</div>;
}

/**
 * A padded surface that, unlike `FormCard`, puts no space between its children.
 */
export function Card({ className, ...blockProps }: ComponentPropsWithRef<"div">) {
  const { classes, cx } = useStyles();
  return <div {...blockProps} className={cx(classes.card, className)} />;
}

interface IconContainerProps {
  /** Side of the square, in pixels. */
  size: number;
  className?: string;
  children: ReactNode;
}

export function IconContainer({ size, className, children }: IconContainerProps) {
  const { classes, cx } = useStyles();
  // The size is an inline style because it can be any number. With a size of 24, an svg of 32
  // pixels shrinks to 24, while one of 16 keeps its size and is centred.
  return (
    <span className={cx(classes.iconContainer, className)} style={{ width: size, height: size }}>
      {children}
    </span>
  );
}

interface MarginProps {
  top?: number;
  right?: number;
  bottom?: number;
  left?: number;
  children?: ReactNode;
}

/** Adds a margin around its content. */
export function Margin({ top = 0, right = 0, bottom = 0, left = 0, children }: MarginProps) {
  // Sides left out count as 0, so `top={10}` alone gives `10px 0px 0px 0px`.
  return <div style={{ margin: `${top}px ${right}px ${bottom}px ${left}px` }}>{children}</div>;
}
