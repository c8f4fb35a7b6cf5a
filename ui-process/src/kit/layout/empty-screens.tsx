/*
 * Lays out what is shown where a list has nothing to show. A wrapper centres its content in the
 * area, a card stacks icon, texts, extra content and buttons, and a tile gives the icon its
 * background. The pieces are independent, and the last component puts all three together for a
 * search without results. Sizes and gaps shrink when the window is low.
 */
import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import { SearchIcon } from "../icons/interface-icons.tsx";
import { Typography } from "../text/typography.tsx";
import { Row } from "./rows.tsx";

/**
 * Used as a computed key inside several rules, so all of them switch at the same height.
 */
const inLowWindow = "@media (max-height: 500px)";

/**
 * The gaps are nested: outer separates the icon from the rest, inner separates the blocks below
 * it, and text separates title and text. The wrapper needs minHeight 0 so that it can shrink
 * inside a flex parent and scroll, instead of growing with its content.
 */
const useStyles = defineStyles()({
  wrapper: {
    display: "flex",
    // What is taller than the window can be scrolled to its very top.
    alignItems: "safe center",
    justifyContent: "center",
    width: "100%",
    height: "100%",
    minHeight: 0,
    overflowY: "auto",
  },
  tile: {
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    width: 72,
    height: 72,
    borderRadius: "var(--corner-radius-large-increased)",
    background: "var(--surface-additional-basic)",
    color: "var(--text-secondary)",
    "& > svg": { width: 32, height: 32 },
    [inLowWindow]: {
      width: 48,
      height: 48,
      borderRadius: "var(--corner-radius-large)",
      "& > svg": { width: 24, height: 24 },
    },
  },
  card: { width: "100%", maxWidth: 400 },
  column: { display: "flex", flexDirection: "column", alignItems: "center", width: "100%" },
  outer: { gap: 30, padding: "10px 20px", [inLowWindow]: { gap: 15 } },
  outerCompact: { gap: 20 },
  inner: { gap: 20, [inLowWindow]: { gap: 15 } },
  text: { gap: 10, textAlign: "center", textWrap: "balance" },
  textCompact: { gap: 5 },
  titleRow: { alignItems: "center", justifyContent: "center", gap: 8, width: "auto" },
  icon: { display: "flex", justifyContent: "center" },
});

/** Centres the card of an empty screen in the whole area. */
export function EmptyScreenWrapper({ className, children }: { className?: string; children: ReactNode }) {
  const { classes, cx } = useStyles();
  return <div className={cx(classes.wrapper, className)}>{children}</div>;
}

/** An icon in a tile. */
export function EmptyScreenIcon({ className, children }: { className?: string; children: ReactNode }) {
  // The rule sizes only an svg that is a direct child, 32 pixels or 24 in a low window, and
  // overrides the icon's own width and height. An icon wrapped in another element keeps its own
  // size.
  const { classes, cx } = useStyles();
  return <span className={cx(classes.tile, className)}>{children}</span>;
}

/**
 * Every part is optional, and a part that is left out renders no element, so it leaves no double
 * gap.
 */
interface EmptyScreenCardProps {
  icon?: ReactNode;
  /**
   * Without a title the suffix is not shown either, since both stand in one row.
   */
  title?: ReactNode;
  /** Shown after the title, in the same row. */
  titleSuffix?: ReactNode;
  text?: ReactNode;
  /**
   * Placed between the texts and the buttons.
   */
  children?: ReactNode;
  /**
   * Stands above the secondary button; either can be given alone.
   */
  primaryButton?: ReactNode;
  secondaryButton?: ReactNode;
  /**
   * Tightens the gap below the icon from 30 to 20 and the one between title and text from 10 to 5;
   * the other gaps stay.
   */
  isCompactView?: boolean;
  classNameRoot?: string;
  classNameIcon?: string;
  classNameTitle?: string;
  classNameText?: string;
}

/** Shown in place of an empty list: what belongs there, and how to begin. */
export function EmptyScreenCard({
  icon,
  title,
  titleSuffix,
  text,
  children,
  primaryButton,
  secondaryButton,
  isCompactView = false,
  classNameRoot,
  classNameIcon,
  classNameTitle,
  classNameText,
}: EmptyScreenCardProps) {
  const { classes, cx } = useStyles();
  // The compact classes follow the normal ones in each list because they replace only the gap and
  // rely on the rest.
  return (
    <div className={cx(classes.card, classNameRoot)} data-empty-screen-card>
      <div className={cx(classes.column, classes.outer, isCompactView && classes.outerCompact)}>
        {icon && <span className={cx(classes.icon, classNameIcon)}>{icon}</span>}
        <div className={cx(classes.column, classes.inner)}>
          {(title || text) && (
            <div className={cx(classes.column, classes.text, isCompactView && classes.textCompact)}>
              {title && (
                <Row className={classes.titleRow}>
                  <Typography variant="h3" align="center" bold className={classNameTitle}>
                    {title}
                  </Typography>
                  {titleSuffix}
                </Row>
              )}
              {text && (
                <Typography color="secondary" className={classNameText}>
                  {text}
                </Typography>
              )}
            </div>
          )}
          {children}
          {(primaryButton || secondaryButton) && (
            <div className={cx(classes.column, classes.inner)}>
              {primaryButton}
              {secondaryButton}
            </div>
          )}
        </div>
      </div>
    </div>
  );
}

/** A search that found nothing. */
export function EmptySearchScreen() {
  // Takes no properties: the wrapper fills its parent, so it can stand directly in place of the
  // results.
  return (
    <EmptyScreenWrapper>
      <EmptyScreenCard
        icon={
          <EmptyScreenIcon>
            <SearchIcon />
          </EmptyScreenIcon>
        }
        title="No results found"
        text="Adjust your search and try again."
      />
    </EmptyScreenWrapper>
  );
}
