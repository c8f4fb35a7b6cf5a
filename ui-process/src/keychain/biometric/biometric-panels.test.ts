import assert from "node:assert/strict";
import { test } from "node:test";
import { panel } from "#testing/forms.ts";
import {
  keepPicture,
  shownButton,
  shownField,
  shownText,
  startOnKeychain,
  toolbarButton,
} from "#testing/keychain.ts";
import { drawnLabels } from "#testing/lists.ts";

test("a Windows Hello key is generated, shown and removed", async (t) => {
  const preload = new URL("windows-hello.preload.ts", import.meta.url);
  const { program, page } = await startOnKeychain(t, { env: { NODE_OPTIONS: `--import=${preload}` } });
  const generate = async (label: string) => {
    await shownField(page, "Label").fill(label);
    await page.keyboard.press("Enter");
  };
  const failure = shownText(page, "An error has occurred: Windows Hello is not available on this device");

  await toolbarButton(page, "Windows Hello").click();
  await generate("unavailable");
  await failure.waitFor();
  await keepPicture(page, "biometric-generate");
  await generate("cancelled");
  await failure.waitFor({ state: "detached" });
  await generate("");
  assert.equal(await shownField(page, "Public Key").inputValue(), "public key of Windows Hello Key");
  assert.ok(await shownField(page, "Label").isDisabled());

  await toolbarButton(page, "Windows Hello").click();
  await shownButton(page, "Generate").click();
  await shownField(page, "Public Key").waitFor();
  await keepPicture(page, "biometric");
  await shownButton(page, "Context menu").click();
  await page.getByRole("menuitem", { name: "Remove" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
  await program.says(/Windows Hello has removed id of Windows Hello Key \(1\)/);
  await panel(page).waitFor({ state: "detached" });
  assert.deepEqual(await drawnLabels(page), ["Windows Hello Key"]);
});
