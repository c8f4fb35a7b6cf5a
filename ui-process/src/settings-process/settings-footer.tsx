/*
 * Fills the bottom of the settings panel with the theme chooser, the help links and the program's
 * version. Links that need the product's website are disabled when the installation has none, and
 * a line of text says why. The page for feature requests belongs to this window, so opening it is
 * left to the parent, which also tells whether it is showing. The theme chooser keeps just its
 * menu's state here; the chosen theme lives in the store.
 */
import { useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { changeTheme, currentThemeValueSelector, type ThemeChoice } from "#shared/state/ui.ts";
import { isPanelCompact, NavigationButton } from "../app/navigation/navigation-panel.tsx";
import {
  redirectToBeta,
  redirectToChangelog,
  redirectToDocumentation,
  redirectToSupportPage,
} from "../base/desktop/external-links.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { DownArrowIcon } from "../kit/icons/interface-icons.tsx";
import { ChoiceMenu } from "../kit/menus/choice-menu.tsx";
import { useOutsideServices } from "../sign-in/use-outside-services.ts";
import { BookIcon, BugIcon, BulbIcon, ChangesIcon, StarIcon, ThemeIcon } from "./settings-icons.tsx";

/**
 * The order of the keys is the order in the menu, which is built with Object.keys. The Record type
 * makes the compiler ask for a name when ThemeChoice gains a value.
 */
const themeNames: Record<ThemeChoice, string> = { auto: "Auto", light: "Light", dark: "Dark" };

const useStyles = defineStyles()({
  footer: {
    display: "flex",
    flexDirection: "column",
    marginTop: 10,
    paddingTop: 8,
    borderTop: "1px solid var(--border-light)",
  },
  version: {
    padding: "8px 10px 0",
    color: "var(--text-disabled)",
    fontSize: 12,
    [isPanelCompact]: { display: "none" },
  },
});

interface SettingsFooterProps {
  /**
   * Marks the feature request button as selected, as that page has no tab in the panel to mark.
   */
  isProductBoardOpened: boolean;
  onOpenProductBoard(): void;
}

export function SettingsFooter({ isProductBoardOpened, onOpenProductBoard }: SettingsFooterProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const { installSource, appVersion } = getEnvironment();
  // Until the services are known this compares undefined and gives false, so the links start
  // enabled and the explanation does not flash up.
  const hasNoSite = useOutsideServices()?.productSite === "";
  // Returns a click handler and does nothing before the click. For example, reported("Changelog",
  // redirectToChangelog) first dispatches helpButtonPressed with "Changelog" and then opens the
  // page.
  const reported = (helpButtonType: string, open: () => void) => () => {
    dispatch(analytics("helpButtonPressed", { helpButtonType }));
    open();
  };
  return (
    <div className={classes.footer}>
      <ThemeChooser />
      <NavigationButton
        isSmall
        title="Documentation"
        icon={BookIcon}
        onClick={reported("Documentation", redirectToDocumentation)}
      />
      <NavigationButton
        isSmall
        title="Request a Feature"
        icon={BulbIcon}
        isSelected={isProductBoardOpened}
        onClick={reported("Feature Request", onOpenProductBoard)}
      />
      <NavigationButton
        isSmall
        title="Report a Bug"
        icon={BugIcon}
        disabled={hasNoSite}
        onClick={reported("Bug Report", redirectToSupportPage)}
      />
      {installSource !== "App Store" && (
        <NavigationButton
          isSmall
          title="Vellmar Beta Program"
          icon={StarIcon}
          disabled={hasNoSite}
          onClick={redirectToBeta}
        />
      )}
      <NavigationButton
        isSmall
        title="Changelog"
        icon={ChangesIcon}
        disabled={hasNoSite}
        onClick={reported("Changelog", redirectToChangelog)}
      />
      {hasNoSite && <span className={classes.version}>This installation has no website for these.</span>}
      <span className={classes.version}>Version {appVersion}</span>
    </div>
  );
}

/**
 * The button shows the chosen value, so it reads "Auto" even while the system's dark theme is in
 * use.
 */
function ThemeChooser() {
  const dispatch = useDispatch();
  const chosen = useSelector(currentThemeValueSelector);
  const isSystemDark = useSelector((state: RootState) => state.nativeTheme.shouldUseDarkColors);
  // Closing changes only open and keeps anchorEl, so the menu still has its place beside the
  // button while it goes away.
  const [menu, setMenu] = useState<{ open: boolean; anchorEl?: HTMLElement }>({ open: false });
  const choose = (choice: ThemeChoice) => {
    const systemTheme = isSystemDark ? "dark" : "light";
    // The store needs a concrete theme in each case. With a dark system, "auto" becomes theme
    // "dark" with selectedThemeValue "auto", which remembers that the user follows the system;
    // "light" is sent as theme "light" alone.
    dispatch(
      changeTheme(choice === "auto" ? { theme: systemTheme, selectedThemeValue: "auto" } : { theme: choice }),
    );
  };
  return (
    <>
      <NavigationButton
        isSmall
        title="Theme"
        icon={ThemeIcon}
        end={
          <>
            {themeNames[chosen]}
            <DownArrowIcon />
          </>
        }
        onClick={({ currentTarget }) => setMenu({ open: true, anchorEl: currentTarget })}
      />
      <ChoiceMenu
        {...menu}
        choices={(Object.keys(themeNames) as ThemeChoice[]).map((value) => ({
          value,
          name: themeNames[value],
        }))}
        value={chosen}
        onChange={choose}
        onClose={() => setMenu({ ...menu, open: false })}
      />
    </>
  );
}
