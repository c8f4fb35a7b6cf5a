/*
 * Draws the opened groups as a row of buttons behind a root button. It holds no state: a click
 * only hands the caller a shortened path, and the row changes once the caller passes other groups.
 */
import { Fragment } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { DownArrowIcon } from "../../kit/icons/interface-icons.tsx";
import { ellipsis, innerFocusRing } from "../../kit/shared-rules.ts";

interface GroupPathProps<Crumb> {
  /** The opened groups, outermost first. */
  groups: readonly Crumb[];
  /** Gets the path up to the chosen group; an empty one for the top. */
  onClick: (groups: Crumb[]) => void;
  rootLabel?: string;
  className?: string;
}

/**
 * A crumb can shrink to 30 pixels in a long path, while the arrows keep their size. The turn by
 * -90 degrees makes the down arrow point right.
 */
const useStyles = defineStyles()({
  path: { display: "flex", flexShrink: 0, alignItems: "center", gap: 2, padding: "12px 14px 0" },
  crumb: {
    minWidth: 30,
    padding: "3px 6px",
    border: "none",
    borderRadius: "var(--corner-radius-small-increased)",
    background: "none",
    color: "var(--text-accent)",
    font: "inherit",
    fontSize: 14,
    fontWeight: 500,
    lineHeight: "20px",
    ...ellipsis,
    "&:hover": { background: "var(--surface-hover-basic)" },
    "&:focus-visible": innerFocusRing,
    "&[aria-current]": { color: "var(--text-primary)" },
  },
  arrow: { flexShrink: 0, color: "var(--text-secondary)", transform: "rotate(-90deg)" },
});

/** The way from the top to the opened group, each step of which leads back there. */
export function GroupPath<Crumb extends { label: string; local_id: number | null }>({
  groups,
  onClick,
  rootLabel = "All hosts",
  className,
}: GroupPathProps<Crumb>) {
  const { classes, cx } = useStyles();
  // At the top there is nowhere to go back to, so not even the root button is drawn. The return
  // has to stay below the hook, which must run on each render.
  if (groups.length === 0) return null;
  // With groups A, B and C, a click on B has place 1 and yields slice(0, 2), that is A and B.
  return (
    <nav aria-label="Path" className={cx(classes.path, className)}>
      <button type="button" className={classes.crumb} onClick={() => onClick([])}>
        {rootLabel}
      </button>
      {groups.map(({ label, local_id }, place) => (
        <Fragment key={local_id}>
          <DownArrowIcon className={classes.arrow} />
          <button
            type="button"
            title={label}
            aria-current={place === groups.length - 1 ? "location" : undefined}
            className={classes.crumb}
            onClick={() => onClick(groups.slice(0, place + 1))}
          >
            {label}
          </button>
        </Fragment>
      ))}
    </nav>
  );
}
