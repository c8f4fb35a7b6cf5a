/*
 * Draws the settings window: a fixed title, a panel of the settings screens, and the screen that
 * belongs to the current path. Choosing an entry dispatches `setPath`, and the panel and the
 * screen both follow the one selector, so they change together.
 */
import { useDispatch, useSelector } from "react-redux";
import { currentPathSelector, setPath } from "#shared/state/navigation.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { NavigationPanel } from "../navigation/navigation-panel.tsx";
import { ScreenOfPath, settingsScreens } from "../navigation/screens.tsx";
import { WindowFrame } from "./window-frame.tsx";

const useStyles = defineStyles()({ title: { marginLeft: 7 } });

export function SettingsWindow() {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const currentPath = useSelector(currentPathSelector);
  const title = (
    <Typography variant="h3" color="primary" className={classes.title}>
      Settings
    </Typography>
  );
  const panel = (
    <NavigationPanel
      label="Settings"
      entries={settingsScreens}
      currentPath={currentPath}
      onSelect={(path) => void dispatch(setPath(path))}
    />
  );
  // Passes no `themeColorsState`, so the frame takes its default, "vaultTab", which keeps the
  // title row dark in both themes.
  return (
    <WindowFrame titleRow={title} panel={panel}>
      <ScreenOfPath screens={settingsScreens} path={currentPath} />
    </WindowFrame>
  );
}
