import type { ThemeData } from "../../kit/colors/theme-data.ts";
import { defineStyles } from "../../kit/define-styles.ts";

const WIDTH = 72;

const useStyles = defineStyles()({
  preview: {
    position: "relative",
    flexShrink: 0,
    boxSizing: "border-box",
    width: WIDTH,
    height: 48,
    padding: "5px 3px",
    border: "1px solid",
    borderRadius: "var(--corner-radius-small-increased)",
    overflow: "hidden",
  },
  bar: { height: 4, borderRadius: 2 },
  selection: {
    display: "flex",
    justifyContent: "space-between",
    boxSizing: "border-box",
    height: 8,
    margin: "3px 0",
    padding: 2,
    borderRadius: 2,
  },
  prompt: { display: "flex", alignItems: "center", gap: 2, paddingLeft: 2 },
  cursor: { width: 3, height: 6 },
  palette: {
    position: "absolute",
    right: 0,
    bottom: 0,
    left: 0,
    display: "flex",
    height: 0,
    transition: "height 0.3s",
    "[role=option]:hover &": { height: 6 },
    "& > *": { flex: 1 },
  },
});

/** A terminal in a scheme's colours, small enough for a list. */
export function ThemePreview({ theme }: { theme: ThemeData }) {
  const { classes } = useStyles();
  const bar = (width: number, background = theme.defaultTextColor) => (
    <span className={classes.bar} style={{ width, background }} />
  );
  const { redColor, greenColor, yellowColor, blueColor, magentaColor, cyanColor } = theme;
  const palette = { redColor, greenColor, yellowColor, blueColor, magentaColor, cyanColor };
  return (
    <span
      aria-hidden
      className={classes.preview}
      style={{ background: theme.backgroundColor, borderColor: theme.selectionColor }}
    >
      <span
        className={classes.bar}
        style={{ display: "block", margin: "0 2px", background: theme.defaultTextColor }}
      />
      <span className={classes.selection} style={{ background: theme.selectionColor }}>
        {bar(36)}
        {bar(22)}
      </span>
      <span className={classes.prompt}>
        {bar(16, greenColor)}
        {bar(17)}
        {bar(10)}
        <span className={classes.cursor} style={{ background: theme.cursorColor }} />
      </span>
      <span className={classes.palette}>
        {Object.entries(palette).map(([name, background]) => (
          <span key={name} style={{ background }} />
        ))}
      </span>
    </span>
  );
}
