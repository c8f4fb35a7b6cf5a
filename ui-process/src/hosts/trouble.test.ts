/*
 * Runs the program against an SSH server and checks what the user sees when a host cannot be
 * reached or stored. The subtests depend on their order: the first leaves hosts "one" and "two" on
 * the same port, and after a restart on the same user data, with writes to the hosts refused, the
 * others work with those two.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { updateEntities } from "#shared/state/entities.ts";
import { connectionFlow } from "#testing/connection-flow.ts";
import { dispatchAll, panel, storedHosts, untilSaved } from "#testing/forms.ts";
import { freePort } from "#testing/free-port.ts";
import { refuseWrites } from "#testing/full-disk.ts";
import { editRecord, saveSlidForm, slidForm } from "#testing/host-forms.ts";
import { chooseInCardMenu } from "#testing/hosts-screen.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { openSftpScreen, sftpPanel } from "#testing/sftp-screen.ts";
import { ownUserName } from "#testing/ssh-connection.ts";

test("hosts in trouble", async (t) => {
  const program = await startProgram(t);
  let page = await program.window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  const { ssh_key } = (await saveHost("one")).ssh_config!.identity!;

  await t.test("a host that the file screen cannot reach is corrected on the Hosts screen", async () => {
    // The port comes from freePort and not from the server, so the first connection fails and the
    // flow offers "Edit host".
    await saveHostAt(page, "two", await freePort(), { username: ownUserName, ssh_key });
    await chooseInCardMenu(page, "two", "Connect", "with SFTP");
    await connectionFlow(page).getByRole("button", { name: "Edit host" }).click();
    await panel(page).getByLabel("SSH port").fill(String(sshd.port));
    await untilSaved(page);
    await openSftpScreen(page);
    // The file screen still holds the failed attempt; starting over has to pick up the port saved
    // just before.
    await connectionFlow(page).getByRole("button", { name: "Start over" }).click();
    await sftpPanel(page, "right").untilIdle();
  });

  await program.quit();
  // Comes after the setup and the quit, because both hosts must be stored before writes are
  // refused.
  refuseWrites(program.userDataPath, "hosts");
  page = await (await startProgram(t, { userDataPath: program.userDataPath })).window(3);
  const notice = (title: string) => page.getByRole("alert").getByText(title).waitFor();

  await t.test("hosts that cannot be moved into the suggested group keep their own port", async () => {
    await editRecord(page, "one");
    const groupIcon = panel(page).getByRole("button", { name: "Create Group icon" });
    await groupIcon.waitFor();
    await panel(page).getByLabel("SSH port").press("Tab");
    // Tab moves the focus from the port to the user name. Waiting for it lets the form settle
    // before the icon is clicked.
    await panel(page).locator("[name=username]:focus").waitFor();
    await groupIcon.click();
    await slidForm(page, "New Group").getByPlaceholder("Label").fill("fleet");
    await saveSlidForm(page, "New Group");
    await notice("The hosts were not moved");
    assert.equal(await panel(page).getByLabel("SSH port").inputValue(), String(sshd.port));
    // Both hosts were to move together, so both must still have the server's port and no group.
    const kept = [sshd.port, null];
    assert.deepEqual(
      (await storedHosts(page)).map(({ ssh_config, group }) => [ssh_config?.port, group]),
      [kept, kept],
    );
  });

  await t.test("a duplicate that cannot be stored is reported", async () => {
    await chooseInCardMenu(page, "two", "Duplicate");
    await notice("Nothing was duplicated");
    assert.equal((await storedHosts(page)).length, 2);
  });

  await t.test(
    "a first host that cannot be stored is reported, and its address stays in the field",
    async () => {
      // With no hosts or groups in the state, the screen shows the address field for a first host.
      await dispatchAll(page, [updateEntities({ hosts: [], groups: [] })]);
      const address = page.getByPlaceholder("Type IP or Hostname");
      await address.fill("first.example");
      await address.press("Enter");
      await notice("The host was not saved");
      assert.equal(await address.inputValue(), "first.example");
    },
  );
});
