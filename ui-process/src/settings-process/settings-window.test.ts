/*
 * Runs the real program and drives its settings window, from missing outside addresses through the
 * feature portal to the choice of a backend. Each test starts its own program, and where needed a
 * local web server or test cloud, with environment variables deciding what is on offer. The checks
 * read what the user sees, and sometimes the store, the clipboard or the settings file on disk.
 * Steps within a test build on each other, so their order matters.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { jwtVerify } from "jose";
import { Host } from "#shared/records/host.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { startProgram } from "#testing/program.ts";
import { openSettings, openSettingsTab } from "#testing/settings.ts";
import { button, field, shows } from "#testing/sign-in.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { startWebServer } from "#testing/web-server.ts";
import { email, password } from "../../../background-process/src/account/test-account.ts";
import { startDevice } from "../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

test("without outside addresses, every link says what is not offered, and developers' pages are out of reach", async (t) => {
  const program = await startProgram(t);
  const first = await program.window(3);
  await first.waitForFunction(() => storeForUi.store.getState().authorized);
  // Saved before the settings window opens, so the wait further down proves that a window opened
  // later receives existing records.
  await saveRecord(first, "SAVE_HOST", { host: new Host({ address: "old" }) });
  // This path is not offered without developer tools, so the account page has to appear in its
  // place.
  const settings = await openSettings(program, "/developer-tools");
  await shows(settings, "to enable secure sync");
  // The user's records follow the first page.
  await settings.waitForFunction(() => storeForUi.store.getState().entities.hosts[0]?.address === "old");
  assert.equal(await button(settings, "Developer Tools").count(), 0);
  await shows(settings, "This installation has no website for these.");
  for (const link of ["Report a Bug", "Vellmar Beta Program", "Changelog"])
    assert.ok(await button(settings, link).isDisabled());
  // Starts waiting before the click, since the new window's event could otherwise pass unnoticed.
  const opened = settings.context().waitForEvent("page");
  await openSettingsTab(settings, "Documentation");
  const documentation = await opened;
  await documentation.getByRole("link", { name: "Your data" }).first().click();
  await documentation.getByRole("heading", { name: "Where it lies" }).waitFor();
  await documentation.close();
  for (const open of [
    () => button(settings, "Let us know").click(),
    () => openSettingsTab(settings, "Request a Feature"),
  ]) {
    // Leaves the portal page between the rounds. Otherwise the second check would be met by the
    // text that the first round left on the screen.
    await openSettingsTab(settings, "Terminal");
    await open();
    await shows(settings, "This service has no place for feature requests.");
  }
});

test("the portal gets a token that verifies, and loads without one if the service gives none", async (t) => {
  // Answers each request with its own path and query as plain text, which the browser shows in a
  // pre element. That lets the test read the address the frame was loaded with.
  const portal = await startWebServer(t, ({ url }, response) =>
    response.setHeader("content-type", "text/plain").end(url),
  );
  const service = await startTestCloud(t);
  const device = await startDevice(t, service, {
    env: { VELLMAR_FEATURE_PORTAL: portal, VELLMAR_PRODUCT_SITE: portal },
  });
  const settings = await openSettings(device.program);
  await device.ask("EMAIL_SIGN_UP", { email, password });
  // Goes to another page first, so that the portal mounts again and asks for a new token. A frame
  // text of "/?token=abc" gives "abc", and one without a query gives null.
  const visit = async () => {
    await openSettingsTab(settings, "Shortcuts");
    await openSettingsTab(settings, "Request a Feature");
    return new URL(await settings.frameLocator("iframe").locator("pre").innerText(), portal).searchParams.get(
      "token",
    );
  };
  // The user is signed in, but the service has no secret to sign with yet, so the portal must open
  // without a token.
  assert.equal(await visit(), null);

  // Set while the service is already running; the next visit succeeds because the secret is looked
  // up when a token is asked for. It is removed after the test so that later tests in this process
  // do not see it.
  process.env.VELLMAR_PORTAL_SECRET = "shared with the portal";
  t.after(() => delete process.env.VELLMAR_PORTAL_SECRET);
  const { payload } = await jwtVerify((await visit())!, Buffer.from("shared with the portal"));
  // Both claims count seconds, so the token is valid for ten minutes.
  assert.deepEqual([payload.email, payload.exp! - payload.iat!], [email, 600]);

  await openSettingsTab(settings, "Account");
  await button(settings, "Add the second device").click();
  await settings.getByRole("tab", { name: "Linux" }).click();
  await button(settings, "Copy the link").click();
  await button(settings, "Copied").waitFor();
  assert.equal(await settings.evaluate(() => navigator.clipboard.readText()), `${portal}/download/linux`);
  await settings.keyboard.press("Escape");

  // With the service gone, the token request fails as a network error. The portal's own server
  // still runs, so the offline screen comes from that failure alone.
  await service.close();
  await openSettingsTab(settings, "Request a Feature");
  await shows(settings, "Offline");
});

test("a developer can name another service, but only a web address and only while signed out", async (t) => {
  const device = await startDevice(t, undefined, {
    env: { VELLMAR_DEVELOPER_TOOLS: "1", STORYBOOK_MODE: "1" },
  });
  const settings = await openSettings(device.program, "/developer-tools");
  // Reads the file again on each call, as the program writes it in its own time. The values are
  // strings that hold JSON, which is why the expected address below has quotes inside it.
  const stored = (key: string) =>
    JSON.parse(readFileSync(join(device.program.userDataPath, "device-settings.json"), "utf8"))[key];
  const custom = settings.getByLabel("Enable custom backend API (restart required)");
  await settings.getByLabel("ip_version").click();
  await untilEqual(() => stored("feature_toggle:ip_version"), "false");

  await custom.click();
  await button(settings, "Local").click();
  await field(settings, "Backend URL").fill("file:///etc");
  // Leaving the field is what submits the address, so the complaint is expected after this and not
  // while typing.
  await field(settings, "Backend URL").blur();
  await shows(settings, /must begin with http/);
  // The refused address must not replace the one stored by the "Local" button.
  await untilEqual(() => stored("custom_backend_api_url"), '"http://127.0.0.1:7420"');
  await custom.click();
  // Switching the option off removes the key from the file instead of storing an empty value.
  await untilEqual(() => stored("custom_backend_api_url"), undefined);

  // Signing in locks the choice of backend, so this has to follow the steps that change it.
  await device.ask("EMAIL_SIGN_UP", { email, password });
  await shows(settings, /Log out first/);
  assert.equal(await custom.isDisabled(), true);
});
