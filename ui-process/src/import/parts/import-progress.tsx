import { CircularProgress, defineStyles, Typography } from "../../kit/index.ts";

const useStyles = defineStyles()({
  progress: { display: "flex", flexDirection: "column", alignItems: "center", gap: 30, margin: "auto" },
  circle: { color: "var(--button-accent)" },
});

export function ImportProgress({ title }: { title?: string }) {
  const { classes } = useStyles();
  return (
    <div className={classes.progress}>
      {title && (
        <Typography variant="h2" color="primary">
          {title}
        </Typography>
      )}
      <CircularProgress size={80} thickness={3} aria-label={title ?? "Reading"} className={classes.circle} />
    </div>
  );
}
