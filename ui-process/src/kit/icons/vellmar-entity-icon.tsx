/*
 * Draws the coloured square that stands for a record. An icon name is looked up in the icon table,
 * its drawing is put on a square in the brand's or the caller's colour, and the result can be
 * wrapped in a spinner. The corner radius is set on the outermost element only; the layers inside,
 * the spinner's included, inherit it.
 */
import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import { type IconEntry, icons } from "./entity-icons.tsx";
import { RectangleSpinnerImpl, type SpinnerStatus } from "./rectangle-spinner.tsx";

const useStyles = defineStyles()({
  square: { display: "flex", flexShrink: 0, borderRadius: "var(--corner-radius-medium)" },
  shape: {
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    width: 36,
    height: 36,
    borderRadius: "inherit",
    color: "var(--white)",
  },
  bright: { color: "var(--dark-grey-1)" },
});

interface ShapedIconProps {
  children: ReactNode;
  className?: string;
  color?: string;
}

/** Puts an icon on a square of a colour. */
export function ShapedIcon({ children, className, color = "var(--dark-blue-solid)" }: ShapedIconProps) {
  // The default colour also applies when undefined is passed, which is how entries without a brand
  // colour get their background.
  const { classes, cx } = useStyles();
  return (
    <span className={cx(classes.shape, className)} style={{ background: color }}>
      {children}
    </span>
  );
}

interface EntityIconProps {
  icon?: string;
  color?: string;
  iconClassName?: string;
}

export function EntityIcon({ icon = "unknown", color, iconClassName }: EntityIconProps) {
  const { classes, cx } = useStyles();
  // Object.hasOwn keeps inherited names such as "toString" from being taken for entries; they fall
  // back to "unknown" like other missing names. The capital in Drawing matters, as JSX would read
  // a lowercase name as an HTML tag.
  const {
    icon: Drawing,
    color: brandColor,
    isBright,
  }: IconEntry = icons[Object.hasOwn(icons, icon) ? icon : "unknown"]!;
  // The dark drawing is meant for the bright brand background only. So "linux" alone is drawn
  // dark, but with a colour from the caller it is white again.
  return (
    <ShapedIcon
      color={color ?? brandColor}
      className={cx(isBright && !color && classes.bright, iconClassName)}
    >
      <Drawing />
    </ShapedIcon>
  );
}

interface VellmarEntityIconProps extends EntityIconProps {
  className?: string;
  displaySpinner?: boolean;
  spinnerStatus?: SpinnerStatus;
}

/** The square icon of a host, group, key or any other record. */
export function VellmarEntityIcon({
  className,
  displaySpinner = false,
  spinnerStatus = "pending",
  ...iconProps
}: VellmarEntityIconProps) {
  const { classes, cx } = useStyles();
  const icon = <EntityIcon {...iconProps} />;
  return (
    <span className={cx(classes.square, className)}>
      {displaySpinner ? (
        <RectangleSpinnerImpl status={spinnerStatus} color="var(--button-accent)" shape="solid">
          {icon}
        </RectangleSpinnerImpl>
      ) : (
        icon
      )}
    </span>
  );
}
