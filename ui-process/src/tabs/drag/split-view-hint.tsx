import { useDispatch, useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { dismissSplitViewHint } from "#shared/state/tabs.ts";
import { selectTerminalTabById } from "#shared/state/terminals-selectors.ts";
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { TabControl } from "../tab-control.tsx";

const useStyles = defineStyles()({
  hint: {
    position: "absolute",
    inset: "6px 10px 10px 50%",
    zIndex: 2,
    display: "flex",
    flexDirection: "column",
    alignItems: "center",
    justifyContent: "center",
    gap: 15,
    padding: 20,
    border: `1px dashed ${themeColors.foregroundColorA50}`,
    borderRadius: "var(--corner-radius-medium)",
    background: `color-mix(in srgb, ${themeColors.uiColor} 10%, ${themeColors.backgroundColor})`,
    color: themeColors.foregroundColor,
    fontSize: 14,
    lineHeight: "20px",
    textAlign: "center",
    animation: "kit-fade-in 150ms",
  },
  dismiss: {
    "--tab-control-size": "36px",
    padding: "0 20px",
    background: themeColors.uiColorA20,
    fontSize: 14,
  },
});

/** Invites the user to drag a tab onto the terminal, while the tab's flag says so. */
export function SplitViewHint({ tabId }: { tabId: string }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const isShown = useSelector((state: RootState) => selectTerminalTabById(state, tabId)?.showSplitViewHint);
  if (!isShown) return null;
  return (
    <div className={classes.hint}>
      <span>
        Drag & Drop a terminal tab here
        <br />
        to see it in a workspace view
      </span>
      <TabControl
        label="Dismiss"
        className={classes.dismiss}
        onClick={() => dispatch(dismissSplitViewHint(tabId))}
      >
        Dismiss
      </TabControl>
    </div>
  );
}
