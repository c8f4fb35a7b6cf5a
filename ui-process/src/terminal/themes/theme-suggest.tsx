import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { ExternalLinkIcon, PlusIcon } from "../../kit/icons/interface-icons.tsx";
import { focusRing } from "../../kit/shared-rules.ts";
import { Typography } from "../../kit/text/typography.tsx";

const useStyles = defineStyles()({
  entry: {
    display: "flex",
    alignItems: "center",
    gap: 8,
    minHeight: 60,
    padding: "4px 12px",
    border: "1px dashed var(--text-disabled, currentColor)",
    borderRadius: "var(--corner-radius-medium)",
    background: "none",
    color: "var(--text-secondary)",
    cursor: "pointer",
    "&:hover": { borderColor: "currentColor", color: "var(--text-accent)" },
    "&:focus-visible": focusRing,
  },
  text: { flex: 1, textAlign: "left" },
});

/** Links to the page on which users can suggest more schemes. */
export function ThemeSuggest({ source }: { source?: string }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const open = async () => {
    dispatch(analytics("Suggest Terminal Theme Button Pressed", { TerminalThemeSource: source }));
    // Imported on demand, because that module needs a window, and cards are also rendered outside of one.
    const { redirectToSuggestNewTheme } = await import("../../base/desktop/external-links.ts");
    redirectToSuggestNewTheme();
  };
  return (
    <button type="button" className={classes.entry} onClick={open}>
      <PlusIcon />
      <Typography color="inherit" className={classes.text}>
        Suggest new
      </Typography>
      <ExternalLinkIcon />
    </button>
  );
}
