import { join } from "node:path";
import type { TestContext } from "node:test";
import { type FileTree, writeTree } from "#testing/file-trees.ts";
import { type ProgramOptions, startProgram } from "#testing/program.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { openSftpScreen, type SftpPanelSteps, sftpPanel } from "#testing/sftp-screen.ts";
import { childrenOf } from "#testing/sshd.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";

/** Saves as many editors do: by renaming a new file into place. */
const editor = '#!/bin/sh\n{ cat "$1"; printf " edited"; } > "$1.new" && mv "$1.new" "$1"\n';

/** An environment in which every file that is opened is edited and saved at once, and the editor's path. */
export function installEditor(test: TestContext) {
  const applications = temporaryFolder(test);
  writeTree(applications, { "xdg-open": editor });
  return { env: { PATH: `${applications}:${process.env.PATH}` }, editorPath: join(applications, "xdg-open") };
}

/** The program on its SFTP screen, with the hosts "direct" and "relayed", which are both this machine's server. */
export async function startOnSftpScreen(
  test: TestContext,
  options?: ProgramOptions,
  serverConfig?: string[],
) {
  const program = await startProgram(test, options);
  const page = await program.window(3);
  const { sshd, saveHost } = await startServerWithKey(test, page, serverConfig);
  const relay = await startTcpRelay(test, sshd.port);
  await trustServer(page, sshd);
  await trustServer(page, { ...sshd, port: relay.port });
  const direct = await saveHost("direct");
  const { username, ssh_key } = direct.ssh_config!.identity!;
  await saveHostAt(page, "relayed", relay.port, { username, ssh_key });
  await openSftpScreen(page);

  return {
    program,
    page,
    sshd,
    relay,
    direct,
    left: sftpPanel(page, "left"),
    right: sftpPanel(page, "right"),
    /** Presses a button of the open dialog with this title. */
    answer: (title: string | RegExp, button: string) =>
      page
        .getByRole("dialog")
        .filter({ hasText: title })
        .getByRole("button", { name: button, exact: true })
        .click(),
    killServiceHosts() {
      for (const pid of childrenOf(program.process.pid!, "service-process")) process.kill(pid, "SIGKILL");
    },
    /** Leads a panel into a new folder with this content. */
    async showNewFolder(panel: SftpPanelSteps, tree: FileTree = {}) {
      const folder = temporaryFolder(test);
      writeTree(folder, tree);
      await panel.goTo(folder);
      return folder;
    },
  };
}
