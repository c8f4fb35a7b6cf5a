import assert from "node:assert/strict";
import { test } from "node:test";
import { lastLineOfIntegration } from "#shared/connecting/shell-integration-sequences.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { keepUnknownContexts } from "./keep-unknown-contexts.ts";

test("saving a workspace keeps the directory of a terminal that cannot report it", (t) => {
  useTestEnvironment(t);
  const startupSnippet = { startupDirectory: "/srv", snippetOrigin: "persistedInTemplate" } as const;
  const stored = new WorkspaceTemplate({
    local_id: 1,
    workspaceTerminals: [{ id: "a", protocol: "local", startupSnippet }],
  });
  const candidate = new WorkspaceTemplate({
    local_id: 1,
    workspaceTerminals: [{ id: "a", protocol: "local" }],
  });
  const directoryAfterSaving = (terminal: object) => {
    const all = { a: { workspaceTerminalId: "a", connectionEstablished: true, ...terminal } };
    const state = { entities: { workspaceTemplates: [stored] }, terminals: { all } };
    return keepUnknownContexts(candidate, state as never).workspaceTerminals[0]!.startupDirectory;
  };
  assert.equal(directoryAfterSaving({ startupContextRestorationState: "restoring", cwd: "/" }), "/srv");
  assert.equal(directoryAfterSaving({ startupContextRestorationState: "canceled" }), "/srv");
  assert.equal(directoryAfterSaving({ startupContextRestorationState: "restored", cwd: "/home/a" }), null);
  // After a reconnect, only the directory is restored, but the command is still the template's.
  const lastCommand = (command: string) => ({ cwd: "/srv", activeCommand: { command, exitCode: 0 } });
  assert.equal(directoryAfterSaving(lastCommand("cd /srv")), "/srv");
  assert.equal(directoryAfterSaving(lastCommand(lastLineOfIntegration)), "/srv");
  assert.equal(directoryAfterSaving(lastCommand("ls")), null);
});
