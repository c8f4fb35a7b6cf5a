/*
 * Checks which kinds of terminal change may be saved by running the resolver's static test for
 * each kind against one fake terminal record. The helper pairs that record with a mediator whose
 * integration result is fixed, so that each assertion varies a single condition from the settled
 * case.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { TerminalChangeType } from "#shared/state/workspace-record.ts";
import { WorkspaceChangesResolver } from "./workspace-changes-resolver.ts";

/**
 * Works detached from the class because the method refers to `WorkspaceChangesResolver` by name
 * and not through `this`.
 */
const { canSaveTerminalChange } = WorkspaceChangesResolver;

/** The changes that count for a connected terminal, with or without shell integration. */
function savedChanges(isIntegrated: boolean, changes: object = {}): TerminalChangeType[] {
  const terminal = {
    id: "a",
    connectionEstablished: true,
    activeCommand: { command: "top", isDurational: true, isRestorationCommand: false },
    ...changes,
  };
  const mediatorPool = { find: () => ({ isShellIntegrationSucceeded: () => isIntegrated }) };
  const types: TerminalChangeType[] = ["terminal_label", "terminal_directory", "terminal_command"];
  return types.filter((type) => canSaveTerminalChange(type, terminal as never, { mediatorPool } as never));
}

test("directories and commands only count once a terminal has been restored", () => {
  const all = ["terminal_label", "terminal_directory", "terminal_command"];
  assert.deepEqual(savedChanges(true), all);
  assert.deepEqual(savedChanges(false), ["terminal_label"]);
  assert.deepEqual(savedChanges(true, { startupContextRestorationState: "restoring" }), ["terminal_label"]);
  assert.deepEqual(savedChanges(true, { connectionEstablished: false }), ["terminal_label"]);
  // Without an `exitCode` the restoration command counts as still running, so the command drops
  // out while label and directory stay.
  const restored = { command: "top", isDurational: true, isRestorationCommand: true };
  assert.deepEqual(savedChanges(true, { activeCommand: restored }), all.slice(0, 2));
});
