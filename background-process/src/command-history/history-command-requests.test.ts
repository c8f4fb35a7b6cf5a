import assert from "node:assert/strict";
import { test } from "node:test";
import { saveHistoryCommands } from "#shared/actions/entities.ts";
import { HistoryCommand } from "#shared/records/history-command.ts";
import { patchEntities } from "#shared/state/entities.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import { startRecordRequests } from "../records/test-requests.ts";
import { MOST_HISTORY_COMMANDS } from "../storage/local-tables/history-command-repository.ts";
import { serveHistoryCommandRequests } from "./history-command-requests.ts";

const ranAt = (script: string, completed_at: number) => new HistoryCommand({ script, completed_at });

test("a full history drops the least recently used command, and the windows get only what has changed", async (t) => {
  const { ask, actions, getState, store } = await startRecordRequests(t, serveHistoryCommandRequests);
  await ask(
    saveHistoryCommands,
    Array.from({ length: MOST_HISTORY_COMMANDS }, (_, at) => ranAt(`echo ${at}`, at + 1)),
  );
  await ask(saveHistoryCommands, [
    ranAt("echo 0", 20_000),
    ranAt("echo new", 20_001),
    ranAt(" hidden", 20_002),
  ]);

  const { changed } = actions.filter(patchEntities.match).at(-1)!.payload.historyCommands!;
  assert.deepEqual(
    changed.map(({ script, rating }) => [script, rating]),
    [
      ["echo 0", 2],
      ["echo new", 1],
    ],
  );
  await store.historyCommandRepository.init();
  for (const commands of [getState().entities.historyCommands, store.historyCommandRepository.list()]) {
    assert.equal(commands.length, MOST_HISTORY_COMMANDS);
    assert.deepEqual(
      commands.slice(0, 2).map(({ script }) => script),
      ["echo 0", "echo 2"],
    );
  }
});

test("the history follows a change of the device's key, and goes with the user's other data", async (t) => {
  const { ask, store } = await startRecordRequests(t, serveHistoryCommandRequests);
  const repository = store.historyCommandRepository;
  await ask(saveHistoryCommands, [ranAt("uptime", 1)]);
  await store.updateCryptor(new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey()), true);
  await repository.init();
  assert.deepEqual(
    repository.list().map(({ script }) => script),
    ["uptime"],
  );
  await store.clearAll();
  assert.deepEqual(repository.list(), []);
});
