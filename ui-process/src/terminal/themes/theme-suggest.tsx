import { useEffect, useState } from "react";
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
    "&:enabled:hover": { borderColor: "currentColor", color: "var(--text-accent)" },
    "&:disabled": { cursor: "default" },
    "&:focus-visible": focusRing,
  },
  text: { flex: 1, textAlign: "left" },
});

/** Links to the page on which users can suggest more schemes. */
export function ThemeSuggest({ source }: { source?: string }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const [hasNoSite, setHasNoSite] = useState(false);
  // What needs the main process is imported on demand, because the kit shows this without one.
  useEffect(() => {
    import("../../sign-in/use-outside-services.ts")
      .then(({ getOutsideServices }) => getOutsideServices())
      .then(({ productSite }) => setHasNoSite(productSite === ""))
      .catch(() => {});
  }, []);
  const open = async () => {
    dispatch(analytics("Suggest Terminal Theme Button Pressed", { TerminalThemeSource: source }));
    const { redirectToSuggestNewTheme } = await import("../../base/desktop/external-links.ts");
    redirectToSuggestNewTheme();
  };
  return (
    <button type="button" className={classes.entry} disabled={hasNoSite} onClick={open}>
      <PlusIcon />
      <div className={classes.text}>
        <Typography color="inherit">Suggest new</Typography>
        {hasNoSite && (
          <Typography color="inherit" fontSize={12}>
            This installation has no website for this.
          </Typography>
        )}
      </div>
      <ExternalLinkIcon />
    </button>
  );
}
