/*
 * Covers the first start from the intro to a working terminal: with the keyboard alone, with a
 * link on the command line, without a configured service, and through failing requests and bad
 * passwords. The helpers at the top carry a page over one stretch each and expect it to stand at
 * the start of that stretch. Tests that start a program again with the same userDataPath check
 * what survives a restart. In the last test the subtests share one page, so their order is fixed.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { apiCertificateChecked } from "#shared/state/api-certificate.ts";
import { answer, connectionFlow } from "#testing/connection-flow.ts";
import { dispatchAll } from "#testing/forms.ts";
import { untilFirstScreen } from "#testing/hosts-screen.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import {
  button,
  choosePassword,
  enter,
  enterMailedCode,
  field,
  STRONG_PASSWORD,
  shows,
  startNewcomer,
  untilSignedInAs,
} from "#testing/sign-in.ts";
import { sidePanel } from "#testing/snippets.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import { runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";
import { startWebServer } from "#testing/web-server.ts";
import {
  connectToCloud,
  startTestCloud,
  testDevice,
} from "../../../background-process/src/api/test-cloud.ts";

const email = "ann@example.com";

/** Presses Tab until the control is reached, as somebody without a mouse does, then Enter. */
async function pressByKeyboard(page: Page, name: string): Promise<void> {
  // Restricting the locator to enabled controls makes evaluate wait until the button exists and
  // can be used.
  const control = button(page, name).and(page.locator(":enabled"));
  for (let count = 0; !(await control.evaluate((element) => element === document.activeElement)); count++) {
    // Tab is pressed at most 15 times, for counts 0 to 14; if the control still lacks the focus
    // after that, the test fails here. A control that has the focus from the start needs no Tab.
    assert.ok(count < 15, `"${name}" cannot be reached by keyboard`);
    await page.keyboard.press("Tab");
  }
  await page.keyboard.press("Enter");
}

const untilFocused = (page: Page, label: string) => field(page, label).and(page.locator(":focus")).waitFor();

async function runLocally(page: Page): Promise<void> {
  // The shortcut has to wait until the flow's dialog is gone.
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await page.keyboard.press("Control+L");
  await untilConnected(page);
  // The result 42 does not occur in the typed command, so it proves that a shell has computed it.
  assert.equal(await runInTerminal(page, "echo $((6*7))"), "42");
  await sidePanel(page).getByRole("tab", { name: "Themes", selected: true }).waitFor();
}

/**
 * Expects the name field to have the focus, since the text goes to whatever is focused. With no
 * name nothing is typed and the button to press is "Skip"; with "Ann" it is "Next".
 */
async function passFirstSteps(page: Page, firstName = ""): Promise<void> {
  await page.keyboard.type(firstName);
  for (const name of [firstName ? "Next" : "Skip", "I work on my own", "Import later", "Do it later"])
    await pressByKeyboard(page, name);
  // The step before also has a "Next" button, so the heading is awaited to be sure that the right
  // one gets pressed.
  await shows(page, "Set up your email updates");
  for (const name of ["Next", "Start connecting"]) await pressByKeyboard(page, name);
}

const untilCodeIsOffered = (page: Page) => button(page, "Copy code").and(page.locator(":focus")).waitFor();

/** From the mail with the code to the first step after the account. */
async function takeMailedCode(page: Page): Promise<void> {
  await untilCodeIsOffered(page);
  await page.keyboard.press("Enter");
  await untilFocused(page, "Verification code");
  // Copying is asynchronous. Pasting before the eight digits are in the clipboard would insert its
  // former content.
  await page.waitForFunction(async () => /^\d{8}$/.test(await navigator.clipboard.readText()));
  await page.keyboard.press("Control+V");
  await untilFocused(page, "Encryption password");
  await page.keyboard.type(STRONG_PASSWORD);
  await shows(page, "No breach check is set up.");
  // Submits from within the password field, without going to the button.
  await page.keyboard.press("Enter");
  await pressByKeyboard(page, "I saved my encryption password");
  await shows(page, "Let's get personal");
}

test("without any setting, the keyboard alone leads to an account and a terminal, and only once", async (t) => {
  const program = await startProgram(t, { newcomer: true });
  const page = await program.window(3);
  await pressByKeyboard(page, "Get Started");
  await untilFocused(page, "Email");
  // The newline is typed as the Enter key and submits the address.
  await page.keyboard.type(`${email}\n`);
  await shows(page, /sends no mail/);
  // The step behind the mail changes meanwhile, and a mail that was closed too early comes back.
  await page.getByText(/code from the inbox/).waitFor();
  await untilCodeIsOffered(page);
  // Closes the mail before its code was copied, which must not lose it.
  await page.keyboard.press("Escape");
  await button(page, "Show the mail again").click();
  await takeMailedCode(page);
  // Once the account exists, there is no way back to the steps that made it.
  assert.equal(await button(page, "go back").count(), 0);
  await passFirstSteps(page);
  await runLocally(page);
  await program.quit();

  // The second start is told to be a newcomer too, so it is the kept user data that signs it in
  // and leaves out the flow.
  const again = await (await startProgram(t, { newcomer: true, userDataPath: program.userDataPath })).window(
    3,
  );
  await untilSignedInAs(again, email);
  assert.equal(await again.getByRole("dialog").count(), 0);
});

test("from a fresh profile, few keys lead to a shell on a host", needsRoot("to make a user"), async (t) => {
  const [sshd, user] = [await startSshd(t), makeTestUser(t)];
  const page = await (await startProgram(t, { newcomer: true })).window(3);
  // Typed text is not counted.
  const pressed = t.mock.method(page.keyboard, "press").mock;
  // The mock above still calls the real press and merely counts, so each Tab inside
  // pressByKeyboard adds to the total checked at the end.
  await pressByKeyboard(page, "Get Started");
  await untilFocused(page, "Email");
  await page.keyboard.type(email);
  await page.keyboard.press("Enter");
  await takeMailedCode(page);
  await passFirstSteps(page);
  await untilFirstScreen(page);
  await page.keyboard.press("Control+Shift+F");
  await page.keyboard.type(`ssh ${user.name}@127.0.0.1 -p ${sshd.port}`);
  await page.keyboard.press("Enter");
  await connectionFlow(page)
    .getByText(/can not be established/)
    .waitFor();
  await page.keyboard.press("Enter");
  // The password prompt must have taken the focus by itself, since no Tab leads there in this
  // test.
  await page.getByLabel("Password:").and(page.locator(":focus")).waitFor();
  await page.keyboard.type(user.password);
  await page.keyboard.press("Enter");
  await untilConnected(page);
  assert.equal(await runInTerminal(page, "whoami"), user.name);
  assert.ok(pressed.callCount() <= 30, `${pressed.callCount()} keys`);
});

test(
  "a start with an ssh link ends the flow in that connection, and the user keeps the typed name",
  needsRoot("to make a user"),
  async (t) => {
    const [service, sshd, user] = [await startTestCloud(t), await startSshd(t), makeTestUser(t)];
    // The link is given as a program argument, so it is known before the account exists and has to
    // wait for the end of the flow.
    const { page } = await startNewcomer(t, service, { args: [`ssh://${user.name}@127.0.0.1:${sshd.port}`] });
    await enter(page, "Email", email);
    await enterMailedCode(page, service);
    await choosePassword(page);
    // The refused email preferences must neither stop the flow nor cost the name typed in its
    // first step.
    service.answerNext("setEmailPreferences", 400);
    await passFirstSteps(page, "Ann");
    await page.getByRole("dialog").waitFor({ state: "detached" });
    await answer(page, /can not be established/);
    await page.getByLabel("Password:").waitFor();
    await answer(page, "Password", user.password);
    await untilConnected(page);
    assert.equal(await runInTerminal(page, "whoami"), user.name);
    assert.equal(await page.evaluate(() => storeForUi.store.getState().user.account.full_name), "Ann");
  },
);

test("what this installation lacks says so, and only a live-terminal link leads past the flow", async (t) => {
  const first = await startNewcomer(t);
  // Escape must not close the flow: the "Log in" button still has to be there afterwards.
  await first.page.keyboard.press("Escape");
  await button(first.page, "Log in").click();
  await first.program.quit();
  // A flow that was not finished starts again.
  const { program, page } = await startNewcomer(t, undefined, { userDataPath: first.program.userDataPath });

  for (const link of ["Terms of Service", "Privacy Policy"]) {
    await button(page, link).click();
    await shows(page, "This installation has no such page.");
    await button(page, "OK").click();
  }
  await button(page, "Log in").click();
  for (const provider of ["Google", "Apple", "SAML SSO"]) {
    await button(page, `Continue with ${provider}`).click();
    await shows(page, `This service doesn't offer sign-in with ${provider}. Continue with your email.`);
  }
  // No provider may have opened a window, as each attempt ended in a message.
  assert.equal(program.pages().length, 1);
  await enter(page, "Email", email);
  await shows(page, "You don't have an account yet");

  // The link arrives while the flow stands on a login that cannot go on; the same page then leaves
  // it.
  await program.startAgain(["vellmar://live-terminals#peerId=p&connectionId=c&version=2.0.0&pwd=secret"]);
  await page.getByText("You don't have an account yet").waitFor({ state: "detached" });
  await runLocally(page);
  // The terminal works although nobody has signed in.
  assert.equal(await page.evaluate(() => storeForUi.store.getState().user.username), "");
});

test("a sign-up gets past failures and bad passwords, and what was typed stays", async (t) => {
  const service = await startTestCloud(t);
  const breached = "lantern walrus paints eleven comets";
  // The breach check works on SHA-1 in upper-case hex: the first five digits are sent, and the
  // other 35 are compared with the lines of the answer.
  const hashOf = (text: string) => createHash("sha1").update(text).digest("hex").toUpperCase();
  const asked: string[] = [];
  const breachCheck = await startWebServer(t, ({ url, rawHeaders }, response) => {
    asked.push(url!);
    // Looks in the headers for seven hex digits in a row that end in a letter, as a longer piece
    // of the hash would have. "12AB34C" would fail the test, while a plain number such as
    // "1234567" would not.
    assert.doesNotMatch(rawHeaders.join(), /[0-9A-F]{6}[A-F]/);
    // Each line holds the rest of a hash and a count. The strong password is listed with 0, which
    // must be read as not breached.
    response.end(`${hashOf(breached).slice(5)}:3\r\n${hashOf(STRONG_PASSWORD).slice(5)}:0\r\n`);
  });
  const env = { VELLMAR_BREACH_CHECK_URL: breachCheck, VELLMAR_PRODUCT_SITE: "https://vellmar.example" };
  const { program, page } = await startNewcomer(t, service, { env });

  await t.test("a lost answer is shown under the address", async () => {
    service.answerNext("checkEmailAvailable", "lost", "lost", "lost", "lost");
    await enter(page, "Email", email);
    await shows(page, "Network error");
    // With the certificate check marked as failed, the same trouble must send the user to support.
    // The mark is taken back below, so that later steps are not affected.
    await dispatchAll(page, [apiCertificateChecked({ failed: true })]);
    await enter(page, "Email", email);
    await shows(page, "Contact support.");
    await dispatchAll(page, [apiCertificateChecked({ failed: false })]);
    // This request gets no answer at all, so "go back" has to free the field while the check is
    // still running.
    service.answerNext("checkEmailAvailable", "silence");
    await enter(page, "Email", email);
    await button(page, "go back").click();
    await field(page, "Email").and(page.locator(":enabled")).waitFor();
    service.answerNext("checkEmailAvailable");
    assert.equal(await field(page, "Email").inputValue(), email);
  });

  await t.test("each address gets one code a minute", async () => {
    // Three entries but two mails: the second round for the first address falls within its minute
    // and sends nothing, though the screen still counts down.
    for (const address of [email, "bob@example.com", email]) {
      await enter(page, "Email", address);
      await button(page, /Resend in \d+ seconds/).waitFor();
      await button(page, "go back").click();
    }
    const mails = service.readMails();
    assert.deepEqual(
      mails.map(({ to }) => to),
      ["bob@example.com", email],
    );
    await enter(page, "Email", email);
    // Like a picture, this has no code in it.
    await page.evaluate(() => navigator.clipboard.writeText(" "));
    // The paste that follows must leave these four digits as they are.
    await field(page, "Verification code").fill("1234");
    await page.keyboard.press("Control+V");
    assert.equal(await field(page, "Verification code").inputValue(), "1234");
    // The newest mail comes first, so index 0 holds bob's code, which must not work for this
    // address, and index 1 holds the right one.
    await enter(page, "Verification code", mails[0]!.code!);
    await shows(page, "The code is wrong or has expired.");
    await enter(page, "Verification code", mails[1]!.code!);
  });

  // Locators are looked up anew at each use, so these two stay valid while the subtests leave the
  // step and return to it.
  const password = field(page, "Encryption password");
  const checkLink = button(page, /exposed in data breaches/);
  await t.test("the verdict on a strong password does not pass a weak one", async () => {
    await password.fill(STRONG_PASSWORD);
    await checkLink.waitFor();
    await page.keyboard.press("Control+A");
    // The Enter follows "a" before a new verdict can be expected. It must not go through on the
    // verdict of the strong password that was just replaced.
    await page.keyboard.type("a\n");
    await page.getByRole("img", { name: "Strength: unsafe" }).waitFor();
    // Upper case does not make the address an acceptable password.
    await password.fill(email.toUpperCase());
    await shows(page, "Encryption password must not be a derivative of the email.");
    assert.equal(await button(page, "Continue").isDisabled(), true);
  });

  await t.test("a breached password is refused, and five digits are all that is told of it", async () => {
    await password.fill(breached);
    await checkLink.click();
    await shows(page, /has previously appeared in a data breach/);
    assert.equal(await button(page, "Continue").isDisabled(), true);
    await password.fill(STRONG_PASSWORD);
    await checkLink.click();
    await shows(page, /hasn't appeared in a data breach/);
    // Two clicks on the link make exactly two requests, in this order. The strong password typed
    // in the subtest before was not sent, because its link was never clicked.
    assert.deepEqual(
      asked,
      [breached, STRONG_PASSWORD].map((text) => `/range/${hashOf(text).slice(0, 5)}`),
    );
  });

  await t.test("a failed sign-up returns to the password", async () => {
    // The failure strikes on the confirmation step, but its message appears on the password step,
    // with the typed password still in the field.
    service.answerNext("sign-up", 429);
    await button(page, "Continue").click();
    await button(page, "I saved my encryption password").click();
    await shows(page, "Refused.");
    assert.equal(await password.inputValue(), STRONG_PASSWORD);
    await choosePassword(page);
  });

  await t.test("a phone that logs in is noticed", async () => {
    await button(page, "Skip").click();
    await button(page, "I work on my own").click();
    await button(page, "Import later").click();
    await shows(page, /Scan the QR code/);
    // "Next" stays disabled until a phone has logged in.
    assert.equal(await button(page, "Next").isDisabled(), true);
    const device = { ...testDevice("Ann's phone"), mobile_type: "iPhone" };
    // Logs in through the service directly with the same account, as a phone would, without
    // touching the page.
    await connectToCloud(service).gateway.login({ email, password: STRONG_PASSWORD, device });
    await shows(page, "Ann's phone");
    await button(page, "Next").click();
    await shows(page, "Set up your email updates");
  });

  await t.test("closed after the account was made, the program opens signed in", async (t) => {
    // The flow was not finished, but the account exists, and that is enough to be signed in at the
    // next start. The program quits first, as the new one takes over its user data.
    await program.quit();
    const options = {
      newcomer: true,
      userDataPath: program.userDataPath,
      env: { BACKEND_URL: service.address },
    };
    const again = await (await startProgram(t, options)).window(3);
    await untilSignedInAs(again, email);
    assert.equal(await again.getByRole("dialog").count(), 0);
  });
});
