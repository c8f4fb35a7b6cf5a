/*
 * Checks the spinner's state and the overall status on plain records, without starting the
 * program. The first test is a table of earlier and current states; the second builds tabs and
 * terminals from short descriptions and compares the most urgent status.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { TabWithTerminal } from "#shared/state/tab-record.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { terminalRecord } from "#testing/terminals.ts";
import { getOverallTerminalTabsConnectionStatus } from "./tab-connection-status.ts";
import { getTabSpinnerState, type SpinnerInputs } from "./tab-spinner-state.ts";

test("the spinner follows a connection, and plays once when a hidden tab connects", () => {
  const calm = { showSpinner: true, isSelected: false, connectionProcess: "succeeded" } as const;
  const connecting = { ...calm, connectionProcess: "connecting" } as const;
  // Detached on purpose: sharing that is connecting shows even on a dragged tab.
  const shared = { ...calm, multiplayConnectionProcess: "connecting", isDetached: true };
  // An undefined `before` is a tab without an earlier state. The last two rows show that a change
  // of `showSpinner` is judged before the connection, which would otherwise give "pending" in the
  // last one.
  const cases: [before: SpinnerInputs | undefined, now: SpinnerInputs, spinner: string | undefined][] = [
    [undefined, connecting, "pending"],
    [undefined, { ...connecting, isDetached: true }, undefined],
    [connecting, calm, "auto"],
    [connecting, { ...calm, isSelected: true }, undefined],
    [calm, { ...calm, connectionProcess: "blocked" }, "error"],
    [calm, shared, "pending"],
    [{ ...calm, showSpinner: false }, calm, "auto"],
    [connecting, { ...connecting, showSpinner: false }, undefined],
  ];
  for (const [index, [before, now, spinner]] of cases.entries()) {
    assert.equal(getTabSpinnerState(before, now), spinner, `case ${index}`);
  }
});

test("the most urgent tab determines the overall status", (t) => {
  useTestEnvironment(t);
  // Each argument describes one tab: `isNoted` goes to the tab, the rest to its terminal. The
  // index is the id that joins the two, so three arguments give terminals "0", "1" and "2".
  const overall = (...tabs: (Partial<TerminalRecord> & { isNoted?: boolean })[]) => {
    const terminals = tabs.map(({ isNoted, ...changes }, index) =>
      terminalRecord(`${index}`, { connectionProcess: "succeeded", ...changes }),
    );
    return getOverallTerminalTabsConnectionStatus({
      tabsWithTerminal: tabs.map(
        ({ isNoted = false }, index) =>
          ({
            tabType: "terminalTab",
            terminalId: `${index}`,
            hasMultiplayerNotification: isNoted,
          }) as TabWithTerminal,
      ),
      allTerminals: Object.fromEntries(terminals.map((each) => [each.id, each])),
      multiplayerProcessingConnections: {},
      workspaces: {},
    });
  };
  // Without tabs there is no status at all, not a calm one.
  assert.equal(overall(), undefined);
  const unread = { hasUnreadOutput: true };
  assert.equal(overall({}, unread, {})?.hasUnreadOutput, true);
  // The scores are 1, 2 and 1, so the noted tab wins over unread output on both sides.
  assert.equal(overall(unread, { isNoted: true }, unread)?.hasMultiplayerNotification, true);
  const [blocked, failed] = [{ connectionProcess: "blocked" }, { connectionProcess: "error" }] as const;
  assert.equal(overall({ isNoted: true }, blocked, unread)?.connectionProcess, "blocked");
  // The scores are 3, 4 and 3: the error wins although a blocked tab comes first.
  assert.equal(overall(blocked, failed, blocked)?.connectionProcess, "error");
});
