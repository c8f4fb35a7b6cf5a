/*
 * Builds the settings window: a panel with the tabs on offer, and beside it the page for the
 * current path. The path lives in the store, and both tabs and footer change it through navigate;
 * the next render finds the page for it. If the store stops offering the page being shown, an
 * effect moves the path to the account page.
 */
import { useEffect } from "react";
import { shallowEqual, useDispatch, useSelector } from "react-redux";
import { currentPathSelector, setPath } from "#shared/state/navigation.ts";
import { NavigationPanel } from "../app/navigation/navigation-panel.tsx";
import { WindowFrame } from "../app/window/window-frame.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { Typography } from "../kit/text/typography.tsx";
import { PORTAL_PATH } from "./portal/portal-pages.ts";
import { SettingsFooter } from "./settings-footer.tsx";
import { offeredScreensSelector } from "./settings-navigation.ts";
import { ACCOUNT_PATH, findScreen, settingsScreens } from "./settings-screens.ts";
import { useClosingKeys } from "./use-closing-keys.ts";

const useStyles = defineStyles()({ title: { marginLeft: 7 } });

export function SettingsWindowLayout() {
  const { classes } = useStyles();
  useClosingKeys();
  const dispatch = useDispatch();
  const currentPath = useSelector(currentPathSelector);
  // The selector filters into a new array each time. Comparing the elements avoids a render on
  // every change of the store, and works because the screen objects themselves stay the same.
  const screens = useSelector(offeredScreensSelector, shallowEqual);
  const screen = findScreen(screens, currentPath);
  const navigate = (path: string) => void dispatch(setPath(path));
  // A page can stop being offered while it is shown, for example when the user leaves their team.
  const isWithdrawn = !screen && findScreen(settingsScreens, currentPath) !== undefined;
  useEffect(() => {
    if (isWithdrawn) navigate(ACCOUNT_PATH);
  }, [isWithdrawn]);

  const title = (
    <Typography variant="h3" color="primary" className={classes.title}>
      Settings
    </Typography>
  );
  // Passes the screen's main path, so that "/keyloom/setup" still marks the Keyloom tab as the
  // current one.
  const panel = (
    <NavigationPanel
      label="Settings"
      entries={screens.flatMap(({ path, tab }) => (tab ? { path, ...tab } : []))}
      currentPath={screen?.path ?? currentPath}
      onSelect={navigate}
      footer={
        <SettingsFooter
          isProductBoardOpened={currentPath.startsWith(PORTAL_PATH)}
          onOpenProductBoard={() => navigate(`${PORTAL_PATH}main`)}
        />
      }
    />
  );
  return (
    <WindowFrame titleRow={title} panel={panel}>
      {screen && <screen.Content />}
    </WindowFrame>
  );
}
