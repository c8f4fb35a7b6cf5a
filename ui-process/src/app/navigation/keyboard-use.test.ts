import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { Host } from "#shared/records/host.ts";
import { HOSTS_TAB_ID, openTab, SFTP_TAB_ID } from "#shared/state/navigation.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { dispatchAll } from "#testing/forms.ts";
import { editRecord } from "#testing/host-forms.ts";
import { startProgram } from "#testing/program.ts";
import { openSettings, openSettingsTab } from "#testing/settings.ts";

const NAMED_ROLES =
  /^(button|checkbox|combobox|link|listbox|menuitem\w*|radio|searchbox|slider|switch|tab|textbox)$/;

/** The controls on screen that a screen reader could not name, as HTML. */
async function namelessControls(page: Page): Promise<string[]> {
  const browser = await page.context().newCDPSession(page);
  const { nodes } = await browser.send("Accessibility.getFullAXTree");
  const nameless = nodes.filter(
    ({ ignored, role, name }) => !ignored && NAMED_ROLES.test(role?.value) && !name?.value?.trim(),
  );
  const found = await Promise.all(
    nameless.map(({ backendDOMNodeId: backendNodeId }) =>
      browser.send("DOM.getOuterHTML", { backendNodeId }),
    ),
  );
  await browser.detach();
  return found.map(({ outerHTML }) => outerHTML.slice(0, 300));
}

/** What the Tab key reaches on screen although nothing in or around it changes its look with the focus, as HTML. */
const controlsWithoutFocusRing = (page: Page): Promise<string[]> =>
  page.evaluate(async () => {
    const seen = ["outline", "boxShadow", "borderColor", "backgroundColor", "opacity", "color"] as const;
    const look = async (element: HTMLElement) => {
      await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
      for (const movement of document.getAnimations())
        if (movement.effect?.getComputedTiming().endTime !== Infinity) movement.finish();
      let field = element;
      while (field.parentElement && field.parentElement.querySelectorAll("*").length < 25)
        field = field.parentElement;
      return String(
        [field, ...field.querySelectorAll("*")].flatMap((each) => {
          const style = getComputedStyle(each);
          return seen.map((property) => style[property]);
        }),
      );
    };
    const isReached = (element: HTMLElement) =>
      element.tabIndex >= 0 &&
      !element.closest(":disabled, [inert]") &&
      // A list's chosen entry shows where the keyboard is.
      !element.getAttribute("aria-activedescendant") &&
      element.checkVisibility({ visibilityProperty: true });

    const bare: string[] = [];
    const controls = document.querySelectorAll<HTMLElement>("a[href], button, input, textarea, [tabindex]");
    for (const control of [...controls].filter(isReached)) {
      (document.activeElement as HTMLElement).blur();
      const before = await look(control);
      control.focus({ focusVisible: true, preventScroll: true });
      const after = await look(control);
      if (document.activeElement === control && after === before) bare.push(control.outerHTML.slice(0, 300));
    }
    return bare;
  });

test("each control of the main screens has a name, and shows when it has the focus", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await saveRecord(page, "SAVE_HOST", { host: new Host({ label: "Web", address: "192.0.2.1" }) });

  async function check(page: Page, screen: string): Promise<void> {
    assert.deepEqual(await namelessControls(page), [], `without a name: ${screen}`);
    assert.deepEqual(await controlsWithoutFocusRing(page), [], `without a focus ring: ${screen}`);
  }
  for (const name of ["Keychain", "Port Forwarding", "Snippets", "Known Hosts", "Logs", "Hosts"]) {
    await page.getByRole("navigation").getByRole("button", { name, exact: true }).click();
    await check(page, name);
  }
  await editRecord(page, "Web");
  await check(page, "the panel of a host");
  await dispatchAll(page, [openTab(SFTP_TAB_ID)]);
  await page.getByRole("grid", { name: "Files" }).waitFor();
  await check(page, "SFTP");
  await dispatchAll(page, [openTab(HOSTS_TAB_ID)]);

  const settings = await openSettings(program);
  for (const name of ["Account", "Terminal", "Shortcuts", "SFTP"]) {
    await openSettingsTab(settings, name);
    await check(settings, `the settings for ${name}`);
  }
});
