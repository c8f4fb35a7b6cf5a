/*
 * Saves live terminals as a template, turns its entries back into connections and terminals, and
 * checks the scripts, titles and panes that come out. The helpers give a live terminal "a" the
 * entry id "entry a", so a result can be traced to its source by name. Every test sets up the test
 * environment first, and one of them runs a generated command in bash, which must be installed.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { useTestEnvironment } from "#testing/environment.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { terminalRecord } from "#testing/terminals.ts";
import { parseShellIntegrationSequence } from "../connecting/shell-integration-sequences.ts";
import { Host } from "../records/host.ts";
import { SplitViewLayoutTree } from "../split-view/split-view-layout-tree.ts";
import type { TerminalRecord } from "../state/terminal-record.ts";
import { makeWorkspace } from "../state/workspace-record.ts";
import { colorSchemes } from "../terminal/color-schemes.ts";
import { getTerminalCwdWithTilde } from "./terminal-cwd.ts";
import { WorkspaceTemplate } from "./workspace-template.ts";
import { WorkspaceTerminal } from "./workspace-terminal.ts";

/**
 * The only host that `save` passes as existing, so a terminal on a host with another local id
 * cannot be restored.
 */
const web = new Host({ local_id: 1, label: "web", ssh_config: {} });

/** A terminal that was opened in a workspace. */
const live = (id: string, changes: Partial<TerminalRecord> = {}, host?: Host) =>
  terminalRecord(
    id,
    { workspaceTerminalId: `entry ${id}`, ...changes },
    { protocol: host ? "ssh" : "local", host },
  );

/**
 * Without an exit code the command counts as still running. The check is against undefined because
 * 0 is an exit code too: running("top", 0) has finished.
 */
const running = (command: string, exitCode?: number) => ({
  activeCommand: {
    command,
    isDurational: true,
    isRead: true,
    isRestorationCommand: false,
    ...(exitCode !== undefined && { exitCode }),
  },
});

function save(...terminals: TerminalRecord[]): WorkspaceTemplate | undefined {
  const ids = terminals.map(({ id }) => id);
  return WorkspaceTemplate.createTemplateFromWorkspace({
    workspace: makeWorkspace({
      windowId: 3,
      orderedTerminalIds: ids,
      layout: SplitViewLayoutTree.buildBalancedTree(ids),
    }),
    allTerminals: Object.fromEntries(terminals.map((terminal) => [terminal.id, terminal])),
    existingHosts: [web],
  });
}

test("the home directory is abbreviated, and nothing else", (t) => {
  useTestEnvironment(t, { homePath: "/users/alice" });
  // Local paths are compared with the configured home, remote ones with a home guessed from the
  // start of the path. "/rootless" begins with "/root", but the rest, "less", does not begin with
  // a slash, so the path stays whole.
  const cases: [protocol: string, cwd: string | undefined, short: string | undefined][] = [
    ["local", "/users/alice/src", "~/src"],
    ["local", "/users/alice", "~"],
    ["local", "/users/alicebob", "/users/alicebob"],
    ["local", "/backup/users/alice", "/backup/users/alice"],
    ["ssh", "/home/bob/x", "~/x"],
    ["ssh", "/srv/home/bob", "/srv/home/bob"],
    ["ssh", "/root", "~"],
    ["ssh", "/rootless", "/rootless"],
    ["ssh", undefined, undefined],
  ];
  for (const [protocol, cwd, short] of cases) {
    assert.equal(getTerminalCwdWithTilde({ protocol, cwd }), short, cwd);
  }
});

test("terminals come back in their directories, with the commands that were running", (t) => {
  useTestEnvironment(t);
  // Takes one terminal through the whole round trip, from saving to reopening, and returns the
  // script its connection would run and its restoration state.
  const script = (changes: Partial<TerminalRecord>, host = web) => {
    const [entry] = save(live("a", changes, host))!.workspaceTerminals;
    const connection = entry!.transformToConnection(5);
    const terminal = entry!.transformToTerminal(connection, {
      colorScheme: colorSchemes.getAutoScheme(true),
      windowId: 3,
    });
    assert.equal(terminal.workspaceTerminalId, "entry a");
    return [connection.startupSnippet?.script, terminal.startupContextRestorationState];
  };
  // An idle shell at home leaves nothing to restore, whether the home is guessed from the path or
  // reported by the terminal.
  assert.deepEqual(script({ cwd: "/home/alice" }), [undefined, undefined]);
  const homeDirectory = "/var/lib/postgresql";
  assert.deepEqual(script({ cwd: homeDirectory, homeDirectory }), [undefined, undefined]);
  assert.deepEqual(script({ cwd: "/srv", ...running("top") }), ["cd /srv && top", "restoring"]);
  // The home of somebody else, or maybe so.
  for (const home of ["/root", undefined]) {
    // With a command running, only the reported home counts as home. Neither "/root" nor undefined
    // equals "/home/deploy", so the directory is kept and the command starts there.
    const terminal = { cwd: "/home/deploy", homeDirectory: home, ...running("top") };
    assert.deepEqual(script(terminal), ["cd /home/deploy && top", "restoring"]);
    const [entry] = save(live("a", terminal, web))!.workspaceTerminals;
    // An entry without a directory compares as "~", while this one compares as "/home/deploy".
    assert.equal(entry!.isEqualCwd(new WorkspaceTerminal({ host: web })), false, "it has left its home");
  }
  assert.deepEqual(script({ ...running("top", 0) }), [undefined, undefined]);
  // Only at the beginning of the line does a blank keep it out of the shell's history.
  assert.deepEqual(script(running(" mysql -pX")), [" mysql -pX", "restoring"]);
  // The blank is repeated before "cd" so that the whole line begins with it, and the command keeps
  // its own, hence two blanks after "&&".
  assert.deepEqual(script({ cwd: "/srv", ...running(" mysql -pX") })[0], " cd /srv &&  mysql -pX");

  const withSnippet = new Host({ ...web, ssh_config: { startup_snippet: { script: "uptime" } } });
  // The host's own snippet wins over a saved context, so "cd /srv" is dropped and the terminal is
  // not marked as restoring.
  assert.deepEqual(script({ cwd: "/srv" }, withSnippet), ["uptime", undefined]);

  // The quotes and the dollar sign must reach bash as plain characters. If "$HOME" were expanded
  // or a quote ended the word, cd would fail or pwd would print another path.
  const directory = join(temporaryFolder(t), 'it\'s "$HOME"');
  mkdirSync(directory);
  const [command] = script({ cwd: directory });
  assert.equal(execFileSync("bash", ["-c", `${command} && pwd`], { encoding: "utf8" }), `${directory}\n`);
});

test("control keys that a host reports are neither saved with a workspace nor typed from one", (t) => {
  useTestEnvironment(t);
  // The directory travels as base64, so the control character reaches the parser intact.
  const report = (cwd: string) =>
    parseShellIntegrationSequence(`x;SetCwd;${Buffer.from(cwd).toString("base64")}`, "x");
  const saved = (changes: Partial<TerminalRecord>) => save(live("a", changes, web))!.workspaceTerminals[0]!;
  // Builds the entry by hand instead of saving a terminal, so that the check made on opening is
  // tested without the one made on saving.
  const typed = (startupSnippet: object) =>
    new WorkspaceTerminal({ host: web, startupSnippet }).transformToConnection(5).startupSnippet?.script;
  // A line feed or tab may be part of a command but not of a directory, so only for these two is
  // `command` the text itself. A snippet run on many hosts is the user's own text and passes with
  // all of these keys.
  for (const key of ["\x15", "\x03", "\r", "\x1b", "\x7f", "\x9b", "\n", "\t"]) {
    const text = `/tmp${key}touch planted`;
    const command = "\n\t".includes(key) ? text : undefined;
    assert.equal(report(text), null);
    assert.equal(saved({ cwd: text }).startupDirectory, null);
    assert.equal(typed({ startupDirectory: text }), undefined);
    assert.equal(saved(running(text)).startupScript ?? undefined, command);
    assert.equal(typed({ startupScript: text }), command);
    assert.equal(typed({ startupScript: text, snippetOrigin: "snippetMultiExecution" }), text);
  }
  // In UTF-8 "ß" contains the byte 9f, which is a control character when read as a code point, so
  // the check has to look at decoded text and not at bytes.
  assert.deepEqual(report("/tmp/größe"), { type: "setCwd", cwd: "/tmp/größe" });
});

test("a template keeps what can be opened again, and where its panes were", (t) => {
  useTestEnvironment(t);
  const gone = new Host({ local_id: 9, label: "gone", ssh_config: {} });
  // Without its counter "web (2)" is the host's name, so no label is kept. Terminal c is dropped
  // because its host is not stored, and d keeps its title because a local shell has no host to be
  // named after.
  const terminals = [
    live("a", { title: "web (2)" }, web),
    live("b", { title: "db shell" }, web),
    live("c", {}, gone),
    live("d"),
  ];
  const template = save(...terminals)!;
  assert.deepEqual(
    template.workspaceTerminals.map(({ id, label, protocol }) => [id, label, protocol]),
    [
      ["entry a", undefined, "ssh"],
      ["entry b", "db shell", "ssh"],
      ["entry d", "d", "local"],
    ],
  );
  // The terminals are passed in another order than the template's, to show that panes are matched
  // by entry id and not by position.
  const reopened = template.getLayoutForTerminals(
    ["entry d", "entry a", "entry b"].map((entry) => live(`new ${entry}`, { workspaceTerminalId: entry })),
  );
  assert.deepEqual(
    [...reopened.leafs()].map(({ id, size }) => [id, size]),
    [
      ["new entry a", 0.5],
      ["new entry b", 0.5],
      ["new entry d", 0.5],
    ],
  );
  assert.equal(save(live("c", {}, gone)), undefined);

  // Goes through JSON, as a template stored under local id 1 would.
  const stored = JSON.parse(JSON.stringify({ ...template, local_id: 1 }));
  assert.ok(WorkspaceTemplate.isValidWorkspaceTemplateInit(stored));
  assert.ok(!WorkspaceTemplate.isValidWorkspaceTemplateInit({ ...stored, workspaceTerminals: [] }));
  assert.ok(template.areEqualTerminals(new WorkspaceTemplate(stored)));
  assert.ok(template.isEqualLayout(new WorkspaceTemplate(stored)));
});

test("a snippet that runs on many hosts replaces their own startup snippets", (t) => {
  useTestEnvironment(t);
  const host = new Host({ ...web, ssh_config: { startup_snippet: { script: "uptime" } } });
  const entry = WorkspaceTerminal.createFromSnippetHost(host, {
    ...host.getMergedSshConfig().startup_snippet!,
    script: "df -h",
  });
  // The origin set by createFromSnippetHost is what lets "df -h" replace "uptime"; a context saved
  // from a terminal would have given way.
  assert.equal(entry.transformToConnection(null).startupSnippet?.script, "df -h");
});
