import { buffers, type EventChannel, eventChannel } from "redux-saga";
import { call, put, select, take } from "typed-redux-saga";
import type { DesktopShell } from "#native/desktop-shell/desktop-shell.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import type { Dispose } from "#shared/dispose.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { logger } from "#shared/logger/logger.ts";
import { rehydrate } from "#shared/state/lifecycle.ts";
import { type NativeThemeState, setNativeTheme } from "#shared/state/native-theme.ts";
import { changeTheme, currentThemeValueSelector } from "#shared/state/ui.ts";
import { openPortalThemeSource } from "./portal-theme-source.ts";

/** Delivers what the system prefers now, then every change, until it is disposed. */
export type ThemeSource = (deliver: (theme: NativeThemeState) => void) => Dispose;

/** Follows the light or dark setting of the operating system where it has one that can be asked. */
export function* syncSystemTheme(platformSource: ThemeSource): Workflow {
  if (!getEnvironment().isSystemDarkThemeSupported) return;
  let themes: EventChannel<NativeThemeState> | undefined;
  try {
    // The user's own choice of a theme comes with the stored settings.
    yield* take(rehydrate.type);
    const source = yield* call(chooseSource, platformSource);
    themes = eventChannel(source, buffers.sliding(1));
    while (true) {
      const theme = yield* take(themes);
      yield* put(setNativeTheme(theme));
      const choice = yield* select(currentThemeValueSelector);
      if (choice !== "auto") continue;
      yield* put(
        changeTheme({ theme: theme.shouldUseDarkColors ? "dark" : "light", selectedThemeValue: "auto" }),
      );
    }
  } catch (error) {
    logger.exception("System theme sync failed", error);
  } finally {
    themes?.close();
  }
}

async function chooseSource(platformSource: ThemeSource): Promise<ThemeSource> {
  const environment = getEnvironment();
  if (environment.platform !== "linux" || !environment.isOfficialFlatpak) return platformSource;
  try {
    return await openPortalThemeSource();
  } catch (error) {
    logger.exception("Flatpak color scheme D-Bus init failed", error);
    return platformSource;
  }
}

/** What the program's pages are told by their browser. */
export const browserThemeSource =
  (shell: DesktopShell): ThemeSource =>
  (deliver) => {
    const tell = (shouldUseDarkColors: boolean) => deliver({ shouldUseDarkColors });
    if (shell.isSystemDark !== undefined) tell(shell.isSystemDark);
    shell.on("colorSchemeChanged", tell);
    return () => void shell.off("colorSchemeChanged", tell);
  };
