import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { type ModelReply, startModelServer } from "#testing/model-server.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { connectToCloud, startTestCloud } from "../background-process/src/api/test-cloud.ts";
import type { Account } from "./accounts/accounts.ts";
import { openDatabaseIn } from "./database.ts";
import { ShellAssist } from "./shell-assist.ts";
import { signUp, type TestUser } from "./test-client.ts";

/**
 * Must run before the service or a `ShellAssist` is created, because the class reads these
 * variables once, as its fields are initialised.
 */
async function setModel(t: TestContext) {
  const model = await startModelServer(t);
  const settings = { ...model.environment, VELLMAR_MODEL_KEY: "the key" };
  Object.assign(process.env, settings);
  // The environment belongs to the whole process; variables left behind would give later tests a
  // model they did not ask for.
  t.after(() => {
    for (const name in settings) delete process.env[name];
  });
  return model;
}

const isOffered = async ({ api }: TestUser) =>
  (await api.bulkAccount()).account.authorized_features?.shell_assist;

test("a service without a model says so, and offers no generation", async (t) => {
  const user = await signUp(await startTestCloud(t));
  assert.equal(await isOffered(user), false);
  await assert.rejects(user.api.getShellAssistAnswer({ prompt: "list files" }), {
    status: 503,
    responseJSON: { detail: "No model is set for this service." },
  });
});

test("a service with a model", async (t) => {
  const model = await setModel(t);
  const folder = temporaryFolder(t);
  const service = await startTestCloud(t, folder);
  const [user, other] = [await signUp(service), await signUp(service)];
  const generate = async (reply: ModelReply, { api } = user) => {
    // Queued before the request is made, as the model answers while the call below is still
    // waiting.
    model.replyNext(reply);
    return (await api.getShellAssistAnswer({ prompt: "a private wish", meta: { shell_type: "zsh" } }))!;
  };
  const answer = { command: "du -sh private-folder", description: "Sums it up.", risk: "low" };

  await t.test("passes on the request and the model's command, and stores neither", async () => {
    assert.equal(await isOffered(user), true);
    // The id is chosen by the database, so it is set aside; the rest has to match exactly. The
    // risk goes in as "low" and comes out as "LOW".
    const { id: _, ...generated } = await generate(answer);
    assert.deepEqual(generated, {
      result: answer.command,
      description: "Sums it up.",
      risk_level: "LOW",
      execution_counter: 0,
    });
    const { path, authorization, body } = model.requests[0]!;
    assert.deepEqual(
      [path, authorization, body.model],
      ["/v1/chat/completions", "Bearer the key", "test-model"],
    );
    // The fields of `meta` lie beside the request, not nested under a key of their own.
    assert.deepEqual(JSON.parse(body.messages[1]!.content), { request: "a private wish", shell_type: "zsh" });
    // The prefix also takes in files that SQLite keeps beside the database, such as
    // `cloud.sqlite-wal`, where fresh rows may still be.
    const files = readdirSync(join(folder, "cloud")).filter((name) => name.startsWith("cloud.sqlite"));
    const stored = Buffer.concat(files.map((name) => readFileSync(join(folder, "cloud", name))));
    // Finding the email proves that the search can see stored text. Without it, the two misses
    // would prove nothing.
    assert.deepEqual(
      [stored.includes(user.email), stored.includes("private wish"), stored.includes("private-folder")],
      [true, false, false],
    );
  });

  await t.test("counts the runs of a command for each account by itself", async () => {
    const { id } = await generate(answer);
    await user.api.markAsExecuted(id);
    await user.api.markAsExecuted(id);
    // The update asks for both id and account, so another user's id matches no row and counts
    // nothing.
    await assert.rejects(other.api.markAsExecuted(id), { status: 404 });
    // The same command hashes to the same row, so the two runs marked above come back. For the
    // other account it is a new row that starts at 0.
    assert.equal((await generate(answer)).execution_counter, 2);
    assert.equal((await generate(answer, other)).execution_counter, 0);
  });

  await t.test("takes an answer in a code fence and without a risk", async () => {
    // The fence is cut off before parsing, and a missing risk falls back to "UNKNOWN" instead of
    // failing the answer.
    const { result, risk_level } = await generate('```json\n{"command": "ls"}\n```');
    assert.deepEqual([result, risk_level], ["ls", "UNKNOWN"]);
  });

  await t.test("makes no command out of rubbish", async () => {
    // In turn: text that is no JSON, a command that is empty once trimmed, an answer without a
    // command, and an error status from the model's server. The last must not reach the user as
    // 401, which would speak of their own session.
    for (const reply of ["Sure! Try ls.", { command: " " }, { description: "x" }, 401]) {
      await assert.rejects(generate(reply), { status: 502 }, JSON.stringify(reply));
    }
  });

  await t.test("serves nobody without a session", async () => {
    const { api } = connectToCloud(service);
    // An unchanged count shows that the refusal comes before the model is asked.
    const asked = model.requests.length;
    await assert.rejects(api.getShellAssistAnswer({ prompt: "list files" }), { status: 401 });
    await assert.rejects(api.markAsExecuted(1), { status: 401 });
    assert.equal(model.requests.length, asked);
  });
});

test("a silent model is given up on", async (t) => {
  (await setModel(t)).replyNext("silence");
  const database = openDatabaseIn(temporaryFolder(t));
  t.after(() => database.close());
  // Waits 200 ms instead of 45 seconds. An account with nothing but an id is enough, since the
  // call fails before the database is used.
  await assert.rejects(
    new ShellAssist(database, 200).generate({ id: 1 } as Account, { prompt: "list files" }),
    {
      status: 502,
      message: "The model did not answer in time.",
    },
  );
});
