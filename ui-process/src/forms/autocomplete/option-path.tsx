/*
 * Draws a path as its folders, with an arrow after each, followed by the name. In one line long
 * parts are cut with an ellipsis; in wrapped form the parts may flow onto further lines.
 */
import { Fragment } from "react";
import { DownArrowIcon, defineStyles } from "../../kit/index.ts";
import { ellipsis } from "../../kit/shared-rules.ts";

const useStyles = defineStyles()({
  path: { display: "flex", alignItems: "center", gap: 3, minWidth: 0 },
  wrapped: { flexWrap: "wrap" },
  folder: { minWidth: 12, color: "var(--text-secondary)", ...ellipsis },
  arrow: {
    flexShrink: 0,
    width: 10,
    height: 10,
    color: "var(--text-secondary)",
    transform: "rotate(-90deg)",
  },
  name: { flexShrink: 0, maxWidth: "100%", color: "var(--text-primary)", ...ellipsis },
  // The folders give way first, but never all their room.
  afterFolders: { maxWidth: "55%" },
});

/** A name after the folders that it lies in. */
export function OptionPath({ path, isWrapped }: { path: string[]; isWrapped?: boolean }) {
  // The path a, b, c gives the folders a and b and the name c. A path of one entry is just the
  // name and may take the full width, as there are no folders to leave room for.
  const { classes, cx } = useStyles();
  return (
    <span className={cx(classes.path, isWrapped && classes.wrapped)}>
      {path.slice(0, -1).map((folder, level) => (
        <Fragment key={level}>
          <span className={classes.folder}>{folder}</span>
          <DownArrowIcon className={classes.arrow} />
        </Fragment>
      ))}
      <span className={cx(classes.name, path.length > 1 && !isWrapped && classes.afterFolders)}>
        {path.at(-1)}
      </span>
    </span>
  );
}
