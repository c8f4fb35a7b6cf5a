import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import type { ConnectionDelegate } from "#shared/connecting/connection-delegate.ts";
import type { Init } from "#shared/records/base-entity.ts";
import type { HostFields } from "#shared/records/host.ts";
import { connectionFlow } from "#testing/connection-flow.ts";
import { startProgram } from "#testing/program.ts";
import { openShells, tabsOf, untilEqual } from "#testing/tab-bar.ts";

const dispatch = (page: Page, type: string, payload: unknown, meta?: { scope: "local" }) =>
  page.evaluate((action) => void storeForUi.store.dispatch(action as never), { type, payload, meta });

const local = { scope: "local" } as const;

/** Stands in for the connecting code: each shell that is asked for gives its delegate to the test. */
async function takeOverConnecting(page: Page) {
  const taken = await page.evaluateHandle(() => {
    const delegates: ConnectionDelegate[] = [];
    const provider = singletonsForUi.serviceProviders.select({ protocol: "ssh" } as never);
    provider.shell = ({ delegate }) => {
      delegates.push(delegate);
      return new Promise(() => {});
    };
    return { delegates, answers: [] as unknown[][] };
  });
  return {
    /** How many shells were asked for. */
    attempts: () => taken.evaluate(({ delegates }) => delegates.length),
    /** The answers since the last question. */
    answers: () => taken.evaluate(({ answers }) => answers),
    ask: (operation: keyof ConnectionDelegate, before: unknown[], after: unknown[]) =>
      taken.evaluate(
        ({ delegates, answers }, [operation, before, after]) => {
          answers.length = 0;
          const answer = (...given: unknown[]) => void answers.push(given);
          (delegates.at(-1)![operation] as (...args: unknown[]) => void)(...before, answer, ...after);
        },
        [operation, before, after] as const,
      ),
  };
}

/** Shows the terminal as a pane, in the focus view, and in a tab of its own again. `look` looks at each of them. */
async function moveAround(
  page: Page,
  terminalId: string,
  targetTerminalId: string,
  look: () => Promise<unknown>,
): Promise<void> {
  const split = { terminalId, targetTerminalId, layout: "horizontal", position: "end", windowId: 3 };
  await dispatch(page, "SPLIT_TERMINAL", split, local);
  const workspace = await page.waitForFunction(
    () => Object.values(storeForUi.store.getState().workspaces.all)[0],
  );
  const { id: workspaceId } = (await workspace.jsonValue())!;
  await page.locator(`[data-pane="${terminalId}"]`).waitFor();
  await dispatch(page, "MAXIMIZE_SPLIT_VIEW_CONNECTION_FLOW", { workspaceId, terminalId });
  await look();
  await dispatch(page, "MINIMIZE_SPLIT_VIEW_CONNECTION_FLOW", { workspaceId });
  await dispatch(page, "CHANGE_WORKSPACE_VIEW_MODE", { workspaceId, viewMode: "focusView" });
  await page.getByRole("list", { name: "Terminals" }).waitFor();
  await look();
  const newTabId = `/tabs/terminals/${crypto.randomUUID()}`;
  const move = { workspaceId, terminalId, newTabId, newTabIndex: 1 };
  await dispatch(page, "MOVE_WORKSPACE_TERMINAL_TO_NEW_TAB", move, local);
  await untilEqual(() => tabsOf(page).count(), 2);
  await dispatch(page, "OPEN_TAB", newTabId, local);
  await look();
}

const openConnection = (page: Page, protocol: string | null, host: Init<HostFields>) =>
  dispatch(page, "OPEN_CONNECTIONS_IN_EXISTED_WINDOW", {
    windowId: 3,
    connections: [{ connection: { protocol, host }, connectionOrigin: "Test" }],
  });

test("a question stays open wherever its terminal is moved, and is asked and answered once", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.setViewportSize({ width: 1200, height: 900 });
  await openShells(page, "beside");
  const connecting = await takeOverConnecting(page);
  const shellId = await page.evaluate(() => Object.keys(storeForUi.store.getState().terminals.all)[0]!);
  const flow = connectionFlow(page);
  const newTerminal = async () => {
    const id = await page.waitForFunction(
      (shellId) => Object.keys(storeForUi.store.getState().terminals.all).find((id) => id !== shellId),
      shellId,
    );
    return (await id.jsonValue())!;
  };

  const ssh_config = { port: 22, identity: { username: "root" } } as never;
  const questionsBeforeConnecting: [string | null, Init<HostFields>, string][] = [
    [null, { address: "a.example" }, "Choose protocol"],
    ["serial", {}, "Serial Port"],
    ["ssh", { address: "a.example", ssh_config: { port: 22 } as never }, "Who do you want to log in as?"],
    ["ssh", { address: "a.example", ssh_config, credentials_mode: "multikey" }, "MultiKey is deprecated"],
  ];
  for (const [protocol, host, text] of questionsBeforeConnecting) {
    await openConnection(page, protocol, host);
    const id = await newTerminal();
    await moveAround(page, id, shellId, () => flow.getByText(text).first().waitFor());
    assert.equal(await connecting.attempts(), 0, text);
    await flow.getByRole("button", { name: "Close" }).click();
    await untilEqual(() => tabsOf(page).count(), 1);
  }

  await openConnection(page, "ssh", { address: "a.example", ssh_config });
  const id = await newTerminal();
  await untilEqual(connecting.attempts, 1);
  const type = async (text: string) => {
    await flow.locator("input:focus").waitFor();
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
  };
  const choose = (name: string) => flow.getByText(name, { exact: true }).dblclick();
  const server = { host: "a.example", port: 22 };
  const prompt = { prompt: "Code:", echo: true };
  const key = { publicKey: "ssh-ed25519 AAAA", label: "Blue key" };
  const questions: [
    operation: keyof ConnectionDelegate,
    before: unknown[],
    after: unknown[],
    text: string | RegExp,
    reply: () => Promise<unknown>,
    answer: unknown[],
  ][] = [
    [
      "hostVerifier",
      [server, "notfound", "abc", "ssh-ed25519 AAAA", "ssh-ed25519"],
      [],
      /can not be established/,
      () => flow.getByRole("button", { name: "Continue", exact: true }).click(),
      [true],
    ],
    [
      "requestAuthMethod",
      [["password"]],
      [],
      "Password:",
      () => type("secret"),
      [{ method: "password", password: "secret" }],
    ],
    [
      "requestKeyboardInteractive",
      ["", "", false, [prompt]],
      [],
      "Code:",
      () => type("42"),
      [[{ text: "42" }]],
    ],
    [
      "requestPassphrase",
      [],
      ["Passphrase of the vault:"],
      "Passphrase of the vault:",
      () => type("p"),
      ["p"],
    ],
    ["requestPIN", [], [], "Please enter PIN for key", () => type("1234"), ["1234"]],
    ["requestDiscoverableSKKeys", [[key]], [], "Please select a key", () => choose("Blue key"), [key]],
  ];
  for (const [operation, before, after, text, reply, answer] of questions) {
    await connecting.ask(operation, before, after);
    await flow.getByText(text).first().waitFor();
    await moveAround(page, id, shellId, () => flow.getByText(text).first().waitFor());
    assert.deepEqual(await connecting.answers(), [], `${operation} waits for the user`);
    await reply();
    await untilEqual(connecting.answers, [answer]);
  }
  const notices: [operation: keyof ConnectionDelegate, before: unknown[], text: string][] = [
    ["requestSKPresence", [true], "Please confirm user presence"],
    ["connectingWithKeyloom", [], "Logging in with Keyloom…"],
    ["requestChooseKey", [], "You have no keys to select"],
    [
      "chooseKeyloomRegularPasskeys",
      [[{ passkey: { public_key: "a" }, state: "to-use" }]],
      "Select passkeys",
    ],
  ];
  const showEverywhere = async ([operation, before, text]: (typeof notices)[number]) => {
    await connecting.ask(operation, before, []);
    await flow.getByText(text).first().waitFor();
    await moveAround(page, id, shellId, () => flow.getByText(text).first().waitFor());
  };
  for (const notice of notices) await showEverywhere(notice);
  assert.equal(await connecting.attempts(), 1, "the connection is made once");
  await flow.getByRole("button", { name: "Start over" }).click();
  await untilEqual(connecting.attempts, 2);
  await showEverywhere(["chooseKeyloomSecurityPasskeys", [[], null, []], "Select FIDO2 key"]);
  assert.equal(await connecting.attempts(), 2);
});
