import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { type Program, startProgram } from "#testing/program.ts";
import { pressInTopWindow } from "#testing/real-keys.ts";

const dispatch = (page: Page, type: string, payload?: unknown) =>
  page.evaluate((action) => void storeForUi.store.dispatch(action), { type, payload });

async function waitForWebsite(program: Program, address: string): Promise<Page> {
  const [page] = program.pages();
  const isWebsite = (opened: Page) => opened.url() !== page!.url();
  const website = program.pages().find(isWebsite) ?? (await page!.context().waitForEvent("page"));
  await website.waitForURL((url) => url.href.startsWith(address));
  return website;
}

test("a window keeps its size for the next start and takes the title of what it shows", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  assert.deepEqual(await page.evaluate(() => [outerWidth, outerHeight]), [1280, 800]);

  const session = await page.context().newCDPSession(page);
  const { windowId } = await session.send("Browser.getWindowForTarget");
  await session.send("Browser.setWindowBounds", { windowId, bounds: { width: 600, height: 300 } });
  await page.waitForFunction(() => outerWidth === 720 && outerHeight === 440);
  const bounds = { left: 60, top: 40, width: 900, height: 640 };
  await session.send("Browser.setWindowBounds", { windowId, bounds });
  await page.waitForFunction(() => outerWidth === 900);
  await dispatch(page, "WINDOW_TITLE_CHANGED", { title: "web server", windowId: 3 });
  await page.waitForFunction(() => document.title === "Vellmar - web server");
  await dispatch(page, "WINDOW_TITLE_CHANGED", { title: "", windowId: 3 });
  await page.waitForFunction(() => document.title === "Vellmar");
  await program.quit();

  const next = await startProgram(t, { userDataPath: program.userDataPath });
  const again = await next.window(3);
  const place = await again.evaluate(() => [screenX, screenY, outerWidth, outerHeight]);
  assert.deepEqual(place, [60, 40, 900, 640]);

  // The saved place is on the browser's command line now, where it would hold for every window.
  await again.waitForFunction(() => storeForUi.store.getState().authorized);
  await next.startAgain(["--new-window"]);
  await (await next.window(4)).waitForFunction(() => screenX === 92 && screenY === 72);
});

test("Escape leaves no window empty that is still loading", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const context = page.context();
  const holdOnce = (address: RegExp) =>
    new Promise<void>((resolve) => void context.route(address, () => resolve(), { times: 1 }));
  const parts = [holdOnce(/main\.html/), holdOnce(/\.js$/)];
  void program.startAgain(["--new-window"]);
  for (const isHeld of parts) {
    await isHeld;
    await pressInTopWindow("Escape", 2);
  }
  await program.window(4);
});

test("the settings window opens for a user at the requested page, and closes with the last primary window", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await page.keyboard.press("Control+,");
  const settings = await program.window(2);
  assert.ok(settings.url().endsWith("?type=preferences&id=2"));
  await page.waitForFunction(() => storeForUi.store.getState().ui.isSettingsOpened);
  await settings.close();
  await page.waitForFunction(() => !storeForUi.store.getState().ui.isSettingsOpened);

  await dispatch(page, "SET_AUTHORIZED", false);
  await dispatch(page, "OPEN_SETTINGS");
  await dispatch(page, "SET_AUTHORIZED", true);
  await dispatch(page, "OPEN_SETTINGS");
  await program.window(2);
  await page.close();
  await once(program.process, "exit");
});

test("a window that is closed before it has shown anything can be opened again", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const browser = await page.context().browser()!.newBrowserCDPSession();
  const targets: string[] = [];
  const closed = new Promise((resolve) => {
    browser.on("Target.targetCreated", ({ targetInfo: { type, targetId } }) => {
      // The first is the window that is open already.
      if (type !== "page" || targets.push(targetId) !== 2) return;
      resolve(browser.send("Target.closeTarget", { targetId }));
    });
  });
  await browser.send("Target.setDiscoverTargets", { discover: true });
  await page.keyboard.press("Control+,");
  await closed;
  // The program hears of the end a little later.
  while (targets.length < 3) {
    await page.keyboard.press("Control+,");
    await page.waitForTimeout(50);
  }
});

/** What a page can learn of them through a peer connection. */
const localAddresses = (page: Page): Promise<string[]> =>
  page.evaluate(async () => {
    const connection = new RTCPeerConnection();
    connection.createDataChannel("any");
    const found: string[] = [];
    const isComplete = new Promise<void>((resolve) => {
      connection.onicecandidate = ({ candidate }) =>
        candidate?.address ? void found.push(candidate.address) : resolve();
    });
    await connection.setLocalDescription();
    await isComplete;
    connection.close();
    return found;
  });

test("a website gets a window, but can neither open our address nor another window", async (t) => {
  let headers = "";
  const site = createServer((request, response) => {
    headers += JSON.stringify(request.headers);
    response.setHeader("content-type", "text/html");
    response.setHeader("set-cookie", "session=1");
    response.end("<title>Ours now</title><button onclick='more = window.open(location.href)'>More</button>");
  }).listen(0, "127.0.0.1");
  t.after(() => site.close());
  await once(site, "listening");
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;

  const program = await startProgram(t, {
    env: { VELLMAR_FEATURE_PORTAL: address },
  });
  const page = await program.window(3);
  await dispatch(page, "SIGN_IN_WITH_SSO", { provider: "google", requestId: "1", accountSite: address });
  const website = await waitForWebsite(program, address);
  assert.equal(website.url(), `${address}/sso?provider=google&requestId=1`);
  await website.waitForFunction(() => document.title === "Sign in with SSO");
  assert.ok(!headers.includes(new URL(page.url()).hostname));
  // Sharing a terminal takes this computer's addresses in its networks, which are none of a website's business.
  const isHidden = (address: string) => address.endsWith(".local");
  assert.deepEqual(new Set((await localAddresses(page)).map(isHidden)), new Set([false]));
  assert.deepEqual(new Set((await localAddresses(website)).map(isHidden)), new Set([true]));

  await website.getByRole("button").click();
  await website.waitForFunction(() => (globalThis as unknown as { more: Window }).more.closed);

  // The program goes on while only a website is open, and new windows of its own still work.
  await page.close();
  await program.startAgain(["--new-window"]);
  const next = await program.window(5);
  assert.ok(await next.evaluate(() => storeForUi.store.getState().authorized));

  // Signing out also signs the user out of the website.
  const hasCookie = async () => (await next.context().cookies(address)).length > 0;
  assert.ok(await hasCookie());
  await dispatch(next, "LOGOUT/success");
  while (await hasCookie());
});
