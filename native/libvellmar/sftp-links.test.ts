import assert from "node:assert/strict";
import { once } from "node:events";
import { join, posix } from "node:path";
import { type TestContext, test } from "node:test";
import ssh2, { type ConnectConfig, type SFTPWrapper } from "ssh2";
import { readTree, writeTree } from "#testing/file-trees.ts";
import { startProftpd } from "#testing/proftpd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { Sftp } from "./sftp.ts";

async function openChannel(t: TestContext, login: ConnectConfig): Promise<SFTPWrapper> {
  const client = new ssh2.Client();
  t.after(() => client.end());
  client.connect({ host: "127.0.0.1", ...login });
  await once(client, "ready");
  // The server ends before its client does.
  client.on("error", () => {});
  return new Promise((resolve, reject) => {
    client.sftp((error, channel) => (error ? reject(error) : resolve(channel)));
  });
}

test("a relative link that leads up to the root keeps its text, also where a server gives another one", async (t) => {
  const { ssh_config } = await startProftpd(t);
  const { username, password } = ssh_config!.identity!;
  const login = { port: ssh_config!.port!, username: username!, password: password! };
  const sftp = new Sftp(await openChannel(t, login));
  const folder = temporaryFolder(t);
  const text = posix.relative(folder, "/usr/share");
  writeTree(folder, { old: `-> ${text}` });
  const [old, renamed, made] = ["old", "renamed", "made"].map((name) => join(folder, name));
  assert.equal(await sftp.readLink(old!, text.length), text);
  await sftp.symlink(made!, text);
  await sftp.stat(old!);
  await assert.rejects(sftp.rename(old!, renamed!), /cannot rename links/);
  assert.deepEqual(readTree(folder), { old: `-> ${text}`, made: "-> /usr/share" });
});
