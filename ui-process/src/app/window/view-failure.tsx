/*
 * Shows a short notice with a button that reloads the whole page, which builds the window afresh.
 * It brings its own style provider, because it is rendered in place of the usual providers.
 */
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { StyleProvider } from "../../kit/style-provider.tsx";
import { Typography } from "../../kit/text/typography.tsx";

const useStyles = defineStyles()({
  place: {
    display: "flex",
    flexDirection: "column",
    alignItems: "center",
    justifyContent: "center",
    gap: 15,
    height: "100%",
    background: "var(--surface-base)",
  },
});

/** Replaces a view that has crashed, so that the user isn't left with an empty window. */
export function ViewFailure() {
  return (
    <StyleProvider>
      <Notice />
    </StyleProvider>
  );
}

/**
 * Stands apart from `ViewFailure` so that `useStyles` runs inside the `StyleProvider`, not above
 * it.
 */
function Notice() {
  const { classes } = useStyles();
  return (
    <main className={classes.place}>
      <Typography variant="h3">Something went wrong</Typography>
      <Button color="accent" onClick={() => location.reload()}>
        Show it again
      </Button>
    </main>
  );
}
