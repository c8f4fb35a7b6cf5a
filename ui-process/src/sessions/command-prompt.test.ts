import assert from "node:assert/strict";
import { test } from "node:test";
import xterm from "@xterm/xterm";
import { ShellIntegrationBridgeAddon } from "../terminal/addons/shell-integration-bridge-addon.ts";
import { WriteQueue } from "../terminal/write-queue.ts";
import { CommandPrompt } from "./command-prompt.ts";

const ASK_FOR_MARKS = "\x1b[?2004h";

function openTerminal() {
  const terminal = new xterm.Terminal({ allowProposedApi: true });
  const shellIntegrationBridgeAddon = new ShellIntegrationBridgeAddon();
  terminal.loadAddon(shellIntegrationBridgeAddon);
  const flowControl = new WriteQueue(terminal);
  return {
    prompt: new CommandPrompt({ terminal, flowControl, shellIntegrationBridgeAddon }),
    shell: shellIntegrationBridgeAddon,
    print: (text: string) => flowControl.write(text),
  };
}

const aMoment = () => new Promise((resolve) => setTimeout(resolve, 700));

test("a prompt is told from questions, pagers and what programs print", async () => {
  const cases: [shown: string, isPrompt: boolean][] = [
    ["ada@web:~$ ", true],
    ["~/notes λ ", true],
    ["web1% ", true],
    ["switch#", true],
    ["[root@esxi:~] ", true],
    [`➜  notes ${ASK_FOR_MARKS}`, true],
    ["", false],
    ["Welcome to web >>>\r\n", false],
    ["web login: ", false],
    ["Press any key", false],
    ["Go on? [Y/n] ", false],
    ["Enter an option: ", false],
    ["notes 9%", false],
  ];
  await Promise.all(
    cases.map(async ([shown, isPrompt]) => {
      const { prompt, print } = openTerminal();
      await print(shown);
      await aMoment();
      assert.equal(prompt.isShown, isPrompt, shown);
    }),
  );
});

test("a prompt is free once the line that the user has begun there is entered, and the next one has come", async () => {
  const { prompt, print } = openTerminal();
  let isFree = false;
  prompt.takeInput("l");
  await print(`${ASK_FOR_MARKS}$ l`);
  void prompt.untilFree().then(() => {
    isFree = true;
  });
  prompt.takeInput("s");
  prompt.takeInput("\r");
  // What still comes before the shell has read the line.
  await print("s");
  await aMoment();
  assert.equal(isFree, false);
  await print(`\r\n\x1b[?2004lnotes\r\n${ASK_FOR_MARKS}$ `);
  assert.equal(isFree, true);
});

test("the prompt that a lost session has reported is none of the next one", async () => {
  const { shell, print } = openTerminal();
  const report = (name: string) => `\x1b]4545;${shell.reportSecret};${name}\x07`;
  await print(`${report("ShellPromptBegins")}$ ${report("ShellPromptEnds")}`);
  assert.equal(shell.isAtPrompt, true);
  shell.expectReports("another secret");
  assert.equal(shell.isAtPrompt, false);
});

test("what has ended a pager is not taken for a begun line", async () => {
  const { prompt, print } = openTerminal();
  await print(`${ASK_FOR_MARKS}$ `);
  prompt.takeInput("less notes\r");
  await print("\x1b[?1049hnotes\r\n:");
  prompt.takeInput("q");
  await print(`\x1b[?1049l${ASK_FOR_MARKS}$ `);
  assert.equal(prompt.isLineEmpty, true);
  prompt.takeInput("l");
  assert.equal(prompt.isLineEmpty, false);
});
