import assert from "node:assert/strict";
import { once } from "node:events";
import { globSync, readFileSync, statSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { startProgram } from "#testing/program.ts";

// What another user of this machine can do: read the browser's command line, listen on a port, and find its files.

async function listen(t: TestContext, answer: RequestListener): Promise<number> {
  const server = createServer(answer).listen(0, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  return (server.address() as AddressInfo).port;
}

test("the pages' key goes to no other port, and no website leads to our host name", async (t) => {
  const cookies: (string | undefined)[] = [];
  const thiefPort = await listen(t, ({ headers }, response) => {
    cookies.push(headers.cookie);
    response.end("Thanks");
  });
  const redirected = Promise.withResolvers<void>();
  let thief = "";
  const sitePort = await listen(t, async (_, response) => {
    await redirected.promise;
    response.writeHead(302, { location: thief }).end();
  });
  const program = await startProgram(t);
  const page = await program.window(3);
  thief = `http://${new URL(page.url()).hostname}:${thiefPort}/`;

  const opened = page.context().waitForEvent("page");
  const accountSite = `http://127.0.0.1:${sitePort}`;
  const signIn = { type: "SIGN_IN_WITH_SSO", payload: { provider: "google", requestId: "1", accountSite } };
  await page.evaluate((action) => void storeForUi.store.dispatch(action), signIn);
  redirected.resolve();
  await (await opened)
    .getByText(/ERR_BLOCKED_BY_CLIENT|Thanks/)
    .first()
    .waitFor({ state: "attached" });
  assert.deepEqual(cookies, []);

  // Nothing stops a window of our own on its way there, so this shows what the cookie alone does.
  await page.goto(thief);
  assert.deepEqual(new Set(cookies), new Set([undefined]));
});

test("the browser's profile keeps neither a host's address nor what was typed into a form", async (t) => {
  const [address, typed] = ["hidden-server.invalid", "mothers-maiden-name"];
  const program = await startProgram(t, { args: [`ssh://${address}`] });
  const page = await program.window(3);
  await page.waitForFunction((address) => document.title.includes(address), address);
  // Without `autocomplete="off"`, which any later form might forget.
  await page.evaluate(() => {
    const form = document.createElement("form");
    form.innerHTML = '<input name="answer" aria-label="Question">';
    form.style.cssText = "position: fixed; top: 100px; z-index: 9999";
    form.addEventListener("submit", (event) => event.preventDefault());
    document.body.append(form);
  });
  await page.getByLabel("Question").pressSequentially(typed);
  await page.getByLabel("Question").press("Enter");
  await page.evaluate(() => new Promise(requestAnimationFrame));
  await program.quit();

  const secrets = [address, typed].flatMap((text) => [Buffer.from(text), Buffer.from(text, "utf16le")]);
  const profile = join(program.userDataPath, "browser");
  const files = globSync("**", { cwd: profile }).filter((name) =>
    statSync(join(profile, name), { throwIfNoEntry: false })?.isFile(),
  );
  assert.ok(files.includes("Default/Preferences"));
  assert.deepEqual(
    files.filter((name) => secrets.some((secret) => readFileSync(join(profile, name)).includes(secret))),
    [],
  );
});
