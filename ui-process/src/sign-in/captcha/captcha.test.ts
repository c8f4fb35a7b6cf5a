import assert from "node:assert/strict";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import type { Locator, Page } from "playwright-core";
import { button, choosePassword, enter, enterMailedCode, shows, startNewcomer } from "#testing/sign-in.ts";
import { startWebServer } from "#testing/web-server.ts";
import { connectToCloud, startTestCloud } from "../../../../background-process/src/api/test-cloud.ts";

const email = "ann@example.com";

const mediatorPage = `<!doctype html><body hidden>
<button onclick="answer('error-callback')">Fail</button>
<button onclick="answer('expired-callback')">Expire</button>
<button onclick="answer('callback')">Solve</button>
<a href="/terms" target="_blank" rel="noopener">Terms</a>
<script>
  const answer = (type) => { document.body.hidden = true; parent.postMessage({ type, token: "solved " + Math.random() }, "*"); };
  onmessage = ({ data }) => { if (data.type === "execute-recaptcha") document.body.hidden = false; };
</script>`;

/** A service whose verifier accepts each solved captcha once. */
async function startGuardedCloud(t: TestContext) {
  const seen: string[] = [];
  const verifier = await startWebServer(t, async (request, response) => {
    const { secret, response: token = "" } = Object.fromEntries(new URLSearchParams(await text(request)));
    const success = secret === "of the test" && token.startsWith("solved") && !seen.includes(token);
    seen.push(token);
    response.end(token === "breaks the verifier" ? "Out of order" : JSON.stringify({ success }));
  });
  Object.assign(process.env, { VELLMAR_CAPTCHA_VERIFY_URL: verifier, VELLMAR_CAPTCHA_SECRET: "of the test" });
  return { service: await startTestCloud(t), seen };
}

test("a solved captcha counts for one address, and nothing goes without one", async (t) => {
  const { service } = await startGuardedCloud(t);
  const { api, gateway } = connectToCloud(service);
  const missing = { responseJSON: { recaptcha: ["This field is required."] } };
  const invalid = { responseJSON: { recaptcha: ["Invalid reCAPTCHA"] } };
  await assert.rejects(api.checkEmailAvailable({ email, purpose: "sign-up" }), missing);
  await assert.rejects(api.sendEmailCode(email, "guessed"), invalid);
  await assert.rejects(gateway.signUp({ email, password: "correct horse" }), {
    message: "Invalid reCAPTCHA",
  });
  t.mock.method(console, "error", () => {});
  await assert.rejects(api.sendEmailCode(email, "breaks the verifier"), { status: 500 });
  await api.checkEmailAvailable({ email, purpose: "sign-up", recaptcha: "solved 1" });
  await assert.rejects(api.sendEmailCode("bob@example.com", "solved 1"), invalid);
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() + 16 * 60 * 1000 });
  await assert.rejects(api.sendEmailCode(email, "solved 1"), invalid);
  assert.deepEqual(service.readMails(), []);
});

test("one solved captcha carries a sign-up, and only its own page is listened to", async (t) => {
  const { service, seen } = await startGuardedCloud(t);
  let isDown = true;
  const mediator = await startWebServer(t, ({ url }, response) => {
    response
      .writeHead(isDown ? 503 : 200, { "content-type": "text/html" })
      .end(url === "/terms" ? "<title>Terms</title>Our terms" : mediatorPage);
  });
  const { page } = await startNewcomer(t, service, { env: { RECAPTCHA_MEDIATOR_URL: mediator } });
  const frame = page.frameLocator("iframe[title=ReCaptcha]");
  /** For a moment after the frame has covered the window, or has left it, the browser sends clicks where they belonged. */
  const press = async (target: Locator) => {
    do await target.hover();
    while (!(await target.evaluate((element) => element.matches(":hover"))));
    await target.click();
  };
  const tryAgain = () => press(button(page, "Continue with email"));
  const pressInFrame = (name: string) => press(frame.getByText(name));

  await enter(page, "Email", email);
  await shows(page, "Couldn't load reCAPTCHA");
  isDown = false;
  for (const [answer, message] of [
    ["Fail", /encountered an error/],
    ["Expire", /has expired/],
  ] as const) {
    await tryAgain();
    await pressInFrame(answer);
    await shows(page, message);
  }

  await tryAgain();
  // The window that the frame opens is closed, and one of ours takes its place.
  const isOurs = (opened: Page) =>
    opened
      .waitForFunction(() => document.title === "Website")
      .then(
        () => true,
        () => false,
      );
  const [terms] = await Promise.all([page.context().waitForEvent("page", isOurs), pressInFrame("Terms")]);
  await terms.getByText("Our terms").waitFor();
  await terms.close();

  await page.evaluate(() => postMessage({ type: "callback", token: "solved by a stranger" }, "*"));
  await pressInFrame("Solve");
  await enterMailedCode(page, service);
  await choosePassword(page);
  assert.match(String(seen), /^solved 0\.\d+$/);
});

test("without a captcha page, a service that asks for one is explained", async (t) => {
  const { page } = await startNewcomer(t, (await startGuardedCloud(t)).service);
  await enter(page, "Email", email);
  await shows(page, "This service asks for a captcha, but no captcha page is set up.");
  assert.equal(await page.locator("iframe").count(), 0);
});
