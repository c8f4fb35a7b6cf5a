import assert from "node:assert/strict";
import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { configureStore } from "@reduxjs/toolkit";
import { logout } from "#shared/actions/account.ts";
import { decode, encode } from "#shared/codec/codec.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import type { CrashReport } from "#shared/logger/crash-reporting.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { getBookmarksMap } from "#shared/state/history.ts";
import { rehydrate } from "#shared/state/lifecycle.ts";
import { setTransitionToTeamStatus } from "#shared/state/onboardings.ts";
import { type RootState, rootReducer } from "#shared/state/root-reducer.ts";
import { addSnackNotification } from "#shared/state/snacks.ts";
import { setSorting } from "#shared/state/sorting.ts";
import { changeFontSize } from "#shared/state/terminal-settings.ts";
import { changeTheme, setSettingsOpenState } from "#shared/state/ui.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import type { StoredRecord } from "./migrations.ts";
import { persistState } from "./persist-state.ts";

function startProgram(userDataPath: string, state?: RootState) {
  let restored: StoredRecord | undefined;
  const store = configureStore({
    reducer: (state: RootState | undefined, action) => {
      if (rehydrate.match(action)) restored = action.payload;
      return rootReducer(state, action);
    },
    preloadedState: state,
    middleware: (standard) => standard({ serializableCheck: false, immutableCheck: false }),
  });
  const stop = persistState(store, userDataPath);
  return { store, stop, restored };
}

const filePath = (folder: string) => join(folder, "application-state");
const readFile = (folder: string) => decode(readFileSync(filePath(folder))) as StoredRecord;

test("settings survive a restart, and transient state does not", (t) => {
  const folder = temporaryFolder(t);
  const first = startProgram(folder);
  first.store.dispatch(changeTheme({ theme: "dark", selectedThemeValue: "auto" }));
  first.store.dispatch(setSettingsOpenState(true));
  first.store.dispatch(addSnackNotification({ id: "1", createdAt: new Date(), variant: "reconnect" }));
  first.store.dispatch(changeFontSize(20));
  first.stop();

  assert.equal(statSync(filePath(folder)).mode & 0o777, 0o600);
  assert.ok(!("snacks" in readFile(folder)), "only listed parts are stored");

  const second = startProgram(folder);
  const { ui, globalTerminalSettings, snacks, lifecycle } = second.store.getState();
  assert.deepEqual([ui.theme, ui.selectedThemeValue, ui.isSettingsOpened], ["dark", "auto", false]);
  assert.equal(globalTerminalSettings.fontSize, 20);
  assert.deepEqual([snacks, lifecycle], [[], { hydrated: true }]);
  second.stop();
});

test("signing out also removes the account's state from the file", (t) => {
  const folder = temporaryFolder(t);
  const { store, stop } = startProgram(folder);
  store.dispatch(getBookmarksMap.success({ 1: "secret of the customer" }, "1"));
  store.dispatch(setTransitionToTeamStatus("pending_access"));
  store.dispatch(changeFontSize(20));
  store.dispatch(logout.success(undefined, "2"));
  stop();
  const { history, onboardings, globalTerminalSettings } = readFile(folder);
  assert.deepEqual(
    [history.bookmarksMap, onboardings.teamMemberOnboarding],
    [{}, { transitionToTeamStatus: "idle" }],
  );
  assert.equal(globalTerminalSettings.fontSize, 20);
});

test("a setting that the stored file does not know has its default", (t) => {
  const folder = temporaryFolder(t);
  writeFileSync(filePath(folder), encode({ ui: { theme: "dark" }, _persist: { version: 65 } }));
  const { store, stop } = startProgram(folder);
  assert.equal(store.getState().ui.theme, "dark");
  assert.equal(store.getState().ui.isPortForwardingWizardEnabled, true);
  stop();
});

test("a restarted process stores the state that it finds in the store", (t) => {
  const folder = temporaryFolder(t);
  const first = startProgram(folder);
  first.store.dispatch(setSorting({ tab: "hosts", sort: "date", reverse: true }));
  const laterState = rootReducer(first.store.getState(), changeFontSize(33));

  const second = startProgram(folder, laterState);
  assert.equal(second.restored, undefined);
  assert.equal(readFile(folder).globalTerminalSettings.fontSize, 33);
  assert.deepEqual(second.store.getState().sorting.hosts, { by: "date", reverse: true });
  second.stop();
  first.stop();
});

test("a file that cannot be read gives the defaults and is kept", async (t) => {
  const whole = encode({ ui: { theme: "dark" }, stats: { connectionsAmount: 7 }, _persist: { version: 65 } });
  const reports = collectReports(t);
  for (const damaged of [whole.slice(0, 5), whole.slice(0, -3), new Uint8Array(), encode(7)]) {
    const folder = temporaryFolder(t);
    writeFileSync(filePath(folder), damaged);
    const { store, stop } = startProgram(folder);
    assert.equal(store.getState().ui.theme, "light");
    store.dispatch(changeFontSize(20));
    stop();

    const copy = readdirSync(folder).find((name) => name.startsWith("application-state.unreadable-"));
    assert.deepEqual(new Uint8Array(readFileSync(join(folder, copy!))), new Uint8Array(damaged));
    assert.equal(readFile(folder).globalTerminalSettings.fontSize, 20);
  }
  assert.equal(reports.length, 4);
});

test("records of every version are migrated", (t) => {
  const sidepanel = { interacted: true, screen: "snippets", hintWasShown: false, windows: {} };
  const cases: { version?: number; stored: StoredRecord; restored: StoredRecord; missing?: string[] }[] = [
    {
      stored: { experiments: { treatments: { password_strength: "Exp_1_Disabled" } }, snippetsPanel: {} },
      restored: {
        ui: { theme: "dark", selectedThemeValue: "light" },
        globalTerminalSettings: { colorScheme: "dracula", fontFamily: "Fira Code", fontSize: 18 },
        experiments: {
          treatments: { password_strength: "disabled", new_connection_flow_desktop: "disabled" },
        },
        sidepanel: { screen: "history", hintWasShown: true },
        user: { username: "", isTeamDataStale: true, access_objects: [] },
      },
      missing: ["snippetsPanel"],
    },
    {
      version: 2,
      stored: {
        experiments: { treatments: { password_strength: "Exp_1_Disabled" } },
        ui: { layout: "grid" },
      },
      restored: {
        experiments: { treatments: { password_strength: "Exp_1_Disabled" } },
        ui: { theme: "dark" },
      },
      missing: ["ui.layout", "experiments.treatments.new_connection_flow_desktop"],
    },
    {
      version: 20,
      stored: { ui: { currentWelcomeFlowStepIndex: [3, 10, 12], theme: "light" }, user: { username: "a" } },
      restored: {
        ui: { theme: "light", identityPromo: { variant: "banner" } },
        user: { username: "a", account: { team_display_name: "" } },
      },
      missing: ["ui.currentWelcomeFlowStepIndex", "ui.isTerminalSharingVisible"],
    },
    ...[0, 5].map((autocompleteDisabled) => ({
      version: 25,
      stored: {
        controlCenter: { autocompleteDisabled },
        globalTerminalSettings: {
          autocompleteForDirectories: true,
          autocompleteForPasswords: true,
          autocompleteForShellHistory: true,
        },
      },
      restored: {
        globalTerminalSettings: {
          autocompleteDisabledUntilTimestamp: autocompleteDisabled === 0 ? 0 : 1,
          enableShellHistoryImport: true,
        },
      },
      missing: ["controlCenter", "globalTerminalSettings.autocompleteForPasswords"],
    })),
    {
      version: 37,
      stored: { snippetsPanel: { ...sidepanel, windows: [1], width: 300 } },
      restored: { sidepanel },
      missing: ["sidepanel.startSharing", "sidepanel.width", "snippetsPanel"],
    },
    {
      version: 63,
      stored: { globalTerminalSettings: { terminalEmulationType: "xterm-16color" } },
      restored: { globalTerminalSettings: { terminalEmulationType: "xterm-256color" } },
    },
    {
      version: 65,
      stored: { globalTerminalSettings: { terminalEmulationType: "xterm-16color" } },
      restored: { globalTerminalSettings: { terminalEmulationType: "xterm-16color" } },
    },
  ];
  for (const { version, stored, restored, missing = [] } of cases) {
    const folder = temporaryFolder(t);
    const _persist = version === undefined ? undefined : { version };
    writeFileSync(filePath(folder), encode({ ...stored, _persist }));
    LocalStorage.setJsonItem("dark_mode", true);
    LocalStorage.setJsonItem("settings", "Dracula");
    LocalStorage.setItem("settings_font_family", "Fira Code");
    LocalStorage.setJsonItem("settings_font_size", 18);
    LocalStorage.setJsonItem("snippets_panel_shortcut_hint_was_shown", true);
    const program = startProgram(folder);
    program.stop();
    assert.partialDeepStrictEqual(program.restored, restored, `from version ${version}`);
    for (const path of missing) {
      const value = path.split(".").reduce((record, key) => record?.[key], program.restored as StoredRecord);
      assert.equal(value, undefined, `${path} from version ${version}`);
    }
    assert.ok(!("_persist" in program.restored!));
  }
});

function collectReports(t: TestContext): CrashReport[] {
  const reports: CrashReport[] = [];
  t.after(crashReporting.start((report: CrashReport) => void reports.push(report)));
  return reports;
}
