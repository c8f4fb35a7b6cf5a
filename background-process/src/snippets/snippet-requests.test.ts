import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import {
  deleteSnippets,
  deleteSnippetsPackages,
  entitiesRemoved,
  moveSnippetToSnippetsPackage,
  setSnippet,
  setSnippetsPackage,
} from "#shared/actions/entities.ts";
import { withFormEdit } from "#shared/actions/form-edit.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { startRecordRequests } from "../records/test-requests.ts";
import { serveSnippetRequests } from "./snippet-requests.ts";

async function start(t: TestContext) {
  const requests = await startRecordRequests(t, serveSnippetRequests);
  const { ask, getState } = requests;
  const snippetsPackage = await ask(setSnippetsPackage, new SnippetsPackage({ label: "Chores" }));
  const snippet = await ask(setSnippet, new Snippet({ label: "Load", script: "uptime" }));
  return {
    ...requests,
    snippet,
    snippetsPackage,
    move: () => ask(moveSnippetToSnippetsPackage, { snippetsPackage, snippets: [snippet], cancelable: true }),
    shown: () => getState().entities.snippets.map((each) => [each.script, each.package?.label]),
  };
}

test("an undone move fails as cancelled, and one that goes ahead keeps what was edited meanwhile", async (t) => {
  const { ask, answerUndo, move, shown, snippet } = await start(t);
  const undone = move();
  assert.equal(answerUndo("canceled"), "Moving Load to Chores");
  await assert.rejects(undone, UserCancelDialogueError);
  assert.deepEqual(shown(), [["uptime", undefined]]);

  const moved = move();
  await ask(setSnippet, { ...snippet, script: "w" });
  answerUndo("processed");
  await moved;
  assert.deepEqual(shown(), [["w", "Chores"]]);
});

test("nothing is moved into a package that is gone or lies in another vault", async (t) => {
  const { ask, answerUndo, move, shown, snippet, snippetsPackage } = await start(t);
  const ofTeam = await ask(
    setSnippetsPackage,
    new SnippetsPackage({ label: "Team", is_shared: true, encrypted_with: 7 }),
  );
  await assert.rejects(ask(moveSnippetToSnippetsPackage, { snippetsPackage: ofTeam, snippets: [snippet] }));

  const moved = move();
  await ask(deleteSnippetsPackages, [snippetsPackage]);
  answerUndo("processed");
  await assert.rejects(moved);
  assert.deepEqual(shown(), [["uptime", undefined]]);
});

test("a package goes with its snippets, and a form's late save brings no removed snippet back", async (t) => {
  const { ask, actions, shown, snippet, snippetsPackage } = await start(t);
  await ask(setSnippet, new Snippet({ script: "df", package: snippetsPackage }));
  await ask(deleteSnippetsPackages, [snippetsPackage]);
  assert.deepEqual(shown(), [["uptime", undefined]]);
  assert.deepEqual(actions.find(entitiesRemoved.match)?.payload.entitiesLocalPath, [
    new SnippetsPackage(snippetsPackage).entityLocalPath,
  ]);

  await ask(deleteSnippets, [snippet]);
  await assert.rejects(
    ask(withFormEdit(setSnippet, { formId: "form", base: snippet }), { ...snippet, script: "w" }),
  );
  assert.deepEqual(shown(), []);
});
