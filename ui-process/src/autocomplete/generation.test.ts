/*
 * Drives a running program, a local bash and a test cloud service to check that a typed sentence
 * can become a command. `askForCommand` types the same wish in each case and chooses the row that
 * offers to generate; the cases differ in whether someone is signed in and in what the model
 * server has been told to reply. The subtests of the second test share one device, one home folder
 * and one growing list of model requests, so their order matters: the first runs signed out, and
 * the later ones need the log-in that follows it.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { Page } from "playwright-core";
import {
  abandonLine,
  chooseRow,
  descriptionOf,
  makeHome,
  openLocalShell,
  popupOf,
  typedLine,
  untilAutocompleteIsReady,
  untilLineIs,
  untilPopupIsClosed,
  untilRowsBegin,
} from "#testing/autocomplete.ts";
import { type ModelReply, startModelServer } from "#testing/model-server.ts";
import { button, untilSignedInAs } from "#testing/sign-in.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";
import { settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";
import { password, signUp } from "../../../cloud-service/test-client.ts";

const wish = "kindly mark this folder";
/**
 * Begins like the wish's last word without its final letter, so its row fits "folde" and has to go
 * at "folder".
 */
const ALMOST_FOLDER = "folde-";

function makeHomeWithFolder(t: TestContext): string {
  const home = makeHome(t);
  mkdirSync(join(home, ALMOST_FOLDER));
  return home;
}

/**
 * Types the wish in three parts and chooses the offer only when the popup has caught up with the
 * whole sentence.
 */
async function askForCommand(page: Page): Promise<void> {
  // The first space is at index 6, so the first part is "kindly " with its space, and the second
  // word starts at 7.
  const secondWordAt = wish.indexOf(" ") + 1;
  await page.keyboard.type(wish.slice(0, secondWordAt));
  // The popup is hidden while the folder is listed for the second word, and would miss a key then.
  await popupOf(page).getByRole("option", { name: ".config/" }).waitFor();
  await page.keyboard.type(wish.slice(secondWordAt, -1));
  // The rows follow the line a little later. This one is there until the last letter.
  const almost = popupOf(page).getByRole("option", { name: ALMOST_FOLDER });
  await almost.waitFor();
  await page.keyboard.type(wish.slice(-1));
  // Until this row has gone, the popup still shows the rows of the shorter line, and row 0 might
  // be a file instead of the offer.
  await almost.waitFor({ state: "detached" });
  await untilLineIs(page, wish);
  await untilRowsBegin(page, "Generate a commandwith AI");
  await chooseRow(page, 0);
}

// Runs before the other test puts the model server's variables into `process.env`, so this service
// starts without them.
test("a user who signs in for a command is told that the service has no model", async (t) => {
  const service = await startTestCloud(t);
  const { email } = await signUp(service);
  const device = await startDevice(t, service, { env: { HOME: makeHomeWithFolder(t) } });
  const { page } = device;
  await settled(device);
  await openLocalShell(page, "/usr/bin/bash");
  await untilAutocompleteIsReady(page);
  await untilLineIs(page, "");
  await askForCommand(page);
  await button(page, "Enable AI").waitFor();
  // Logs in by a direct request instead of through a form. The wish was typed before that and must
  // survive it, as the last assertion checks.
  await device.ask("LOGIN", { username: email, password, rememberPassword: true });
  await untilSignedInAs(page, email);
  await button(page, "Later").click();
  await untilRowsBegin(page, "No model is set for this service.");
  assert.equal(await typedLine(page), wish);
});

test("commands are generated from a typed sentence", async (t) => {
  const model = await startModelServer(t);
  // Has to happen before the service starts, so that the variables are there from its beginning.
  Object.assign(process.env, model.environment);
  const service = await startTestCloud(t);
  const { email } = await signUp(service);
  const home = makeHomeWithFolder(t);
  const device = await startDevice(t, service, { env: { HOME: home } });
  const { page } = device;
  const { keyboard } = page;
  await settled(device);
  const openShell = async () => {
    const close = await openLocalShell(page, "/usr/bin/bash");
    await untilAutocompleteIsReady(page);
    await untilLineIs(page, "");
    return close;
  };
  // The reply is queued first, because choosing the row is what sends the request.
  const ask = async (reply?: ModelReply) => {
    if (reply) model.replyNext(reply);
    await askForCommand(page);
  };
  const isMade = (name: string) => existsSync(join(home, name));

  await t.test("a user who does not sign in gets the line back, and nothing is sent", async (t) => {
    // `openShell` gives the function that closes the shell, so this one is closed before the
    // shared one opens.
    t.after(await openShell());
    await ask();
    await button(page, "Later").click();
    await page.getByRole("dialog").waitFor({ state: "detached" });
    await untilTerminalHasFocus(page);
    await untilPopupIsClosed(page);
    assert.deepEqual([await typedLine(page), model.requests.length], [wish, 0]);
  });

  await device.ask("LOGIN", { username: email, password, rememberPassword: true });
  // The account's features may reach this window later than the log-in is answered. `Object()`
  // turns a missing value into an empty object, so the poll goes on instead of throwing.
  await page.waitForFunction(
    () => Object(storeForUi.store.getState().user.account.authorized_features).shell_assist,
  );
  // Stays open for all the subtests below, so each has to leave an empty line to the next.
  await openShell();

  await t.test("a command stands in the line until its row is chosen, which counts as a run", async () => {
    const answer = { command: "touch one", description: "Makes a file.", risk: "MEDIUM" };
    await ask(answer);
    await untilRowsBegin(page, "touch one", "Generate another");
    await untilLineIs(page, "touch one");
    // This is request 0 because the signed-out subtest sent none.
    assert.deepEqual(JSON.parse(model.requests[0]!.body.messages[1]!.content), {
      request: wish,
      os_name: "Linux",
      shell_type: "bash",
    });
    assert.equal(isMade("one"), false);
    await keyboard.press("ArrowDown");
    assert.equal(await descriptionOf(page).textContent(), "Makes a file.\nRisk: medium  Runs: 0");
    await keyboard.press("Enter");
    await untilEqual(() => isMade("one"), true);
    await untilLineIs(page, "");
    // The run may be counted a little after the line empties, hence the polling. Each attempt
    // queues its own reply, so that a request that reaches the model finds one.
    await untilEqual(async () => {
      model.replyNext(answer);
      return (await device.ask<{ execution_counter: number }>("GENERATE_SCRIPT", { prompt: wish }))
        .execution_counter;
    }, 1);
  });

  await t.test("a command of two lines stands only in its row", async () => {
    // "\x03" is the character of Ctrl+C. The expected row reads "touch three", so it must have
    // been dropped on the way.
    await ask({ command: "touch two\ntouch th\x03ree" });
    await untilRowsBegin(page, "touch two\ntouch three");
    await keyboard.press("ArrowDown");
    assert.match((await descriptionOf(page).textContent())!, /^touch two\ntouch three\n\s*Risk: unknown/);
    // The wish still stands in the line and no file exists: a command with a line break waits in
    // its row until Enter.
    assert.deepEqual([await typedLine(page), isMade("two")], [wish, false]);
    await keyboard.press("Enter");
    await untilEqual(() => isMade("two") && isMade("three"), true);
    await untilLineIs(page, "");
  });

  await t.test("a failure is told in a row that cannot be chosen, and another try may follow", async () => {
    await ask(429);
    await untilRowsBegin(page, "The model's server answered with status 429.", "Try again");
    // These keys must leave the list as it is, since the click below needs "Try again" to be there
    // still.
    await keyboard.press("ArrowDown");
    await keyboard.press("Enter");
    // Prose counts as an answer without a command, even when it mentions one.
    model.replyNext("Sure! Just run rm.");
    await popupOf(page).getByRole("option", { name: "Try again" }).click();
    await untilRowsBegin(page, "The model's answer holds no command.");
    assert.equal(await typedLine(page), wish);
    await abandonLine(page);
  });

  await t.test("a silent model keeps no key waiting, and its late failure disturbs nothing", async () => {
    // The list still holds the requests of the earlier subtests, so the new one is counted from
    // here.
    const asked = model.requests.length;
    await ask("silence");
    await page.getByRole("status").filter({ hasText: "Generating a command..." }).waitFor();
    // The request must have arrived before `hangUp` can break it off.
    await untilEqual(() => model.requests.length, asked + 1);
    await abandonLine(page);
    model.hangUp();
    // The pattern wants a line that is just "42", which the typed text doesn't contain, so it
    // proves that the shell got the keys and ran them.
    await keyboard.type("echo $((6 * 7))\n");
    await untilTerminalSays(page, /^42$/m);
    await untilPopupIsClosed(page);
  });
});
