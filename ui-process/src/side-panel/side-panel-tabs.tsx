import { keyframes } from "@emotion/react";
import { mdiCodeBraces, mdiHistory, mdiPaletteOutline, mdiRocketLaunchOutline } from "@mdi/js";
import type { SidepanelScreen } from "#shared/state/sidepanel.ts";
import { createPathIcon, defineStyles, sidePanelTokens, Tooltip } from "../kit/index.ts";
import { innerFocusRing } from "../kit/shared-rules.ts";

const tab = (screen: SidepanelScreen, title: string, path: string) => ({
  screen,
  title,
  TabIcon: createPathIcon(`${title}TabIcon`, path, 18),
});

const tabs = [
  tab("productivity", "Productivity", mdiRocketLaunchOutline),
  tab("snippets", "Snippets", mdiCodeBraces),
  tab("history", "History", mdiHistory),
  tab("theme", "Themes", mdiPaletteOutline),
];

const glow = keyframes({ "30%": { background: "var(--universal-positive)", color: "var(--white)" } });

const useStyles = defineStyles()({
  tabs: { display: "flex", flexShrink: 0, gap: 5, padding: 10 },
  tab: {
    display: "flex",
    flex: 1,
    alignItems: "center",
    justifyContent: "center",
    height: 32,
    border: "none",
    borderRadius: "var(--corner-radius-small-medium)",
    background: sidePanelTokens.iconBackgroundColor.value,
    color: sidePanelTokens.iconColor.value,
    "&:hover": {
      background: sidePanelTokens.iconBackgroundColorHover.value,
      color: sidePanelTokens.iconColorHover.value,
    },
    "&[aria-selected=true]": {
      background: sidePanelTokens.iconBackgroundColorActive.value,
      color: sidePanelTokens.iconColorActive.value,
    },
    "&:focus-visible": innerFocusRing,
  },
  saved: { animation: `${glow} 1s` },
});

interface SidePanelTabsProps {
  screen: SidepanelScreen;
  hideTabs?: readonly SidepanelScreen[];
  /** The snippets' tab lights up, to show where a saved command has gone. */
  wasSnippetSaved: boolean;
  onAnimationEnd: () => void;
  onChoose: (screen: SidepanelScreen) => void;
}

export function SidePanelTabs({
  screen: shown,
  hideTabs = [],
  wasSnippetSaved,
  onAnimationEnd,
  onChoose,
}: SidePanelTabsProps) {
  const { classes, cx } = useStyles();
  return (
    <div role="tablist" className={classes.tabs} onAnimationEnd={onAnimationEnd}>
      {tabs
        .filter(({ screen }) => !hideTabs.includes(screen))
        .map(({ screen, title, TabIcon }) => (
          <Tooltip key={screen} title={title} disableInteractive>
            <button
              type="button"
              role="tab"
              aria-label={title}
              aria-selected={screen === shown}
              className={cx(classes.tab, screen === "snippets" && wasSnippetSaved && classes.saved)}
              onClick={() => onChoose(screen)}
            >
              <TabIcon />
            </button>
          </Tooltip>
        ))}
    </div>
  );
}
