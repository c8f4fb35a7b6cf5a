import { analytics } from "#shared/actions/analytics.ts";
import { saveGroup, saveHost } from "#shared/actions/entities.ts";
import { withFormEdit } from "#shared/actions/form-edit.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { getAllowedConfigName } from "#shared/records/protocols.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import { isWorkspaceTab } from "#shared/state/tab-record.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { changeColorScheme, globalColorSchemeName } from "#shared/state/terminal-settings.ts";
import {
  colorSchemeSelector,
  getActiveTerminal,
  selectActiveTerminalTab,
  terminalFontNameSelector,
} from "#shared/state/terminals-selectors.ts";
import { increaseThemeUsageNumber } from "#shared/state/theme-usages.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import {
  type ColorSchemeSourceData,
  getColorSchemeSourceData,
} from "#shared/terminal/color-scheme-source.ts";
import { noticingFailure } from "../../base/snacks/failure-notice.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { useWindowStore } from "../../forms/saving/use-window-store.ts";
import type { WindowStore } from "../../forms/saving/window-saver.ts";

const STORE_DELAY_MS = 500;

/** By terminal id. They outlast the list, which goes when the user switches tabs. */
const waitingChoices = new Map<string, ReturnType<typeof setTimeout>>();

/** Stores a chosen scheme where the terminal takes its scheme from: on its host, on a group, or for all terminals. */
export function useTerminalThemeScope() {
  const windowStore = useWindowStore();
  return {
    /** Of a quick series of choices only the last is stored. A choice in a workspace is not stored at all. */
    onThemeChange(schemeName: string): void {
      const state = windowStore.store.getState();
      const terminal = getActiveTerminal(state, windowId());
      if (!terminal || isWorkspaceTab(selectActiveTerminalTab(state, windowId()))) return;
      clearTimeout(waitingChoices.get(terminal.id));
      const timer = setTimeout(() => {
        waitingChoices.delete(terminal.id);
        storeChoice(windowStore, terminal, schemeName);
      }, STORE_DELAY_MS);
      waitingChoices.set(terminal.id, timer);
    },
  };
}

function storeChoice({ store, runner }: WindowStore, terminal: TerminalRecord, schemeName: string): void {
  const state = store.getState();
  // The terminal's own copy of its host is as old as its connection.
  const host = hostByIdSelector(state, terminal.host?.local_id);
  const configName = getAllowedConfigName(terminal.connectionProtocol);
  const source = getColorSchemeSourceData(host, configName, globalColorSchemeName(state));
  if (source.schemeName === schemeName) return;
  if (source.fromTarget && !canEditVaultDataSelector(state, source.fromTarget)) return;

  if (source.fromTarget)
    void noticingFailure(runner, "The theme was not saved", saveOnRecord(runner, source, schemeName));
  else store.dispatch(changeColorScheme(schemeName));

  const theme = colorSchemeSelector(state, schemeName).name;
  const font = terminalFontNameSelector(state, terminal.id);
  store.dispatch(
    analytics("saveAppearanceButtonPressed", {
      globalTerminalTheme: theme,
      terminalTheme: theme,
      terminalFont: font,
      terminalFontSelected: font,
    }),
  );
  if (schemeName !== "auto") store.dispatch(increaseThemeUsageNumber(schemeName));
}

/** Sent as an edit, so that nothing but the scheme is laid over the stored record. */
function saveOnRecord(
  runner: WorkflowRunner,
  source: ColorSchemeSourceData,
  color_scheme: string,
): Promise<unknown> {
  const base = source.fromTarget!;
  const configName = source.targetConfigName!;
  const fields = { ...base, [configName]: { ...base[configName], color_scheme } };
  const edit = { formId: crypto.randomUUID(), base };
  return source.from === "host"
    ? dispatchRequest(runner, withFormEdit(saveHost, edit), { host: new Host(fields as Host) })
    : dispatchRequest(runner, withFormEdit(saveGroup, edit), new Group(fields as Group));
}
