/*
 * Runs the whole program against a test cloud and follows three things a user is shown:
 * notifications, the survey and What's New. Each test has its own service. Most steps go through
 * the page, and the window's store is read where the screen alone would not tell when something
 * has arrived. A restart gets the same user data folder, so whatever the program remembers has to
 * come from there or from the service.
 */
import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { WHATS_NEW_SEEN } from "#shared/device-settings/whats-new.ts";
import { openTab, SFTP_TAB_ID } from "#shared/state/navigation.ts";
import { dispatchAll } from "#testing/forms.ts";
import { button, shows } from "#testing/sign-in.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { startTeam } from "#testing/team.ts";
import { email, password } from "../../../background-process/src/account/test-account.ts";
import { settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

const panelOf = (page: Page) => page.getByRole("region", { name: "Notifications" });
/**
 * Compares the headings in order and in full. Without titles it waits until there are none, which
 * also holds when no panel is open.
 */
const untilTitlesAre = (page: Page, ...titles: string[]) =>
  untilEqual(() => panelOf(page).getByRole("heading").allInnerTexts(), titles);

test("messages pop up, keep their marks over a restart, and go with the log-out", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const markup = "<b>bold</b><img src=x>";
  // Two instant messages and a plain one, with rising dates, cover both the order of the pop-ups
  // and that of the list.
  service.setMessages(
    team.owner.email,
    { id: 11, created_at: 1000, title: "Older", body: markup, instant: true },
    { id: 12, created_at: 2000, title: "Newer", body: "The service will pause on Sunday.", instant: true },
    { id: 13, created_at: 3000, title: "News", button_name: "Remove it", is_dismissible: true },
  );
  let device = await startDevice(t, service);
  let { page } = device;
  await settled(device);
  await device.ask("LOGIN", team.owner.login);
  await untilTitlesAre(page, "Newer");
  // While a message is up, this click must not open the list; otherwise the list would be there
  // once both messages are closed.
  await button(page, "Notifications").click();
  // Neither instant message has a `button_name`, so the close button is the only one in the panel.
  await panelOf(page).getByRole("button").click();
  await untilTitlesAre(page, "Older");
  // Finding the tags as text shows that the body is not treated as markup.
  await shows(page, markup);
  await panelOf(page).getByRole("button").click();
  await untilTitlesAre(page);

  // On a vault screen, a waiting member would bring a dialog over the bell.
  await dispatchAll(page, [openTab(SFTP_TAB_ID)]);
  await page.waitForFunction(() => storeForUi.store.getState().navigation.localPath === "/sftp");
  await button(page, "Notifications").click();
  // The plain message is the newest, yet it comes last because the seen instant ones go first.
  await untilTitlesAre(page, "Newer", "Older", "News");
  // Two other entries remain, so the list stays open for the next steps.
  await button(page, "Remove it").click();
  const bob = await team.addWaiting("bob");
  await untilTitlesAre(page, "Newer", "Older", "A new member is waiting");
  await team.grant(bob);
  await untilTitlesAre(page, "Newer", "Older");

  await device.program.quit();
  device = await startDevice(t, service, { userDataPath: device.program.userDataPath });
  page = device.page;
  await settled(device);
  // Once the service has answered again, messages whose marks had been lost would pop up one at a
  // time instead of standing in the list.
  await device.ask("GET_IN_APP_MESSAGES");
  await button(page, "Notifications").click();
  await untilTitlesAre(page, "Newer", "Older");
  await device.ask("LOGOUT");
  await untilTitlesAre(page);
  await shows(page, "You have no notifications.");
});

test("the survey comes after ten connections, and ends with its answer or the third dismissal", async (t) => {
  const service = await startTestCloud(t);
  async function startOldUser(email: string) {
    const device = await startDevice(t, service);
    await settled(device);
    await device.ask("EMAIL_SIGN_UP", { email, password });
    // Moves the registration back by 15 days, given in milliseconds.
    service.setAccount(email, { registeredAt: Date.now() - 15 * 24 * 60 * 60 * 1000 });
    /** Resolves to whether the survey is due after that many further connections. */
    const connect = async (count: number) => {
      // The function runs in the page and cannot see variables of the test, so the count is passed
      // as an argument.
      await device.page.evaluate((count) => {
        while (count-- > 0)
          storeForUi.store.dispatch({ type: "ESTABLISH_TERMINAL_CONNECTION", payload: "a terminal" });
      }, count);
      // The background answers in order: first it has counted the connections, and then drawn its conclusion from that.
      for (let round = 0; round < 2; round++) await device.ask("GET_IN_APP_MESSAGES");
      return device.page.evaluate(() => storeForUi.store.getState().customerExperience.isCESVisible);
    };
    return { ...device, connect, bubble: device.page.getByRole("complementary", { name: "Survey" }) };
  }

  const bob = await startOldUser("bob@example.com");
  for (let reminder = 0; reminder < 3; reminder++) {
    // The calls are awaited from left to right: nine connections are not enough, and the tenth
    // brings the survey. Since this holds in all three rounds, the count starts over after a
    // dismissal.
    assert.deepEqual([await bob.connect(9), await bob.connect(1)], [false, true]);
    await bob.bubble.getByRole("button", { name: /close/i }).click();
    // The next round expects false at first, so the old survey has to be gone by then.
    await bob.page.waitForFunction(() => !storeForUi.store.getState().customerExperience.isCESVisible);
  }
  // After the third dismissal, ten more connections bring nothing.
  assert.equal(await bob.connect(10), false);
  await bob.program.quit();

  const ada = await startOldUser(email);
  await ada.connect(10);
  await button(ada.page, "Neutral").click();
  // The typed line break is not kept: the mail has "More tabs" on one line. "Neutral" arrives
  // there as 3 of 5.
  await ada.page.getByPlaceholder("Leave your feedback here...").pressSequentially("More\n tabs");
  await button(ada.page, "Leave feedback").click();
  await untilEqual(
    () => service.readMails()[0]?.text,
    `${email} has answered the survey.\n\nScore: 3 of 5\n\nMore tabs`,
  );
  assert.equal(await ada.connect(10), false);
});

test("What's New shows once to a user who returns, and its videos play", async (t) => {
  const service = await startTestCloud(t);
  let device = await startDevice(t, service);
  const { userDataPath } = device.program;
  await settled(device);
  await device.ask("EMAIL_SIGN_UP", { email, password });
  // The settings file is edited only after the program has quit, so that the running program
  // cannot write over the change.
  await device.program.quit();
  const file = join(userDataPath, "device-settings.json");
  // `JSON.stringify` leaves out keys that are undefined, so the mark disappears from the file
  // altogether.
  writeFileSync(
    file,
    JSON.stringify({ ...JSON.parse(readFileSync(file, "utf8")), [WHATS_NEW_SEEN]: undefined }),
  );

  device = await startDevice(t, service, { userDataPath });
  await shows(device.page, "What’s New");
  for (let index = 0; index < 3; index++) {
    const video = device.page.locator("video").nth(index);
    await video.scrollIntoViewIfNeeded();
    // A position above zero proves that the video is really playing and has not merely been
    // loaded.
    await untilEqual(() => video.evaluate((playing: HTMLVideoElement) => playing.currentTime > 0), true);
  }
  // A click beside the dialog must not close it, as the button is still needed afterwards.
  await device.page.mouse.click(5, 300);
  await button(device.page, "Got it!").click();
  await device.page.getByRole("dialog").waitFor({ state: "detached" });
  await device.program.quit();

  device = await startDevice(t, service, { userDataPath });
  // That no dialog appears means something only once the program has had its chance to show one,
  // so the test first waits for the user's data and a finished sync.
  await device.page.waitForFunction(() => storeForUi.store.getState().user.devices.length > 0);
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  assert.equal(await device.page.evaluate(() => storeForUi.store.getState().dialogs.length), 0);
});
