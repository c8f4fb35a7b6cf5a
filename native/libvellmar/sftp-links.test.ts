import assert from "node:assert/strict";
import { once } from "node:events";
import { join, posix } from "node:path";
import { type TestContext, test } from "node:test";
import ssh2, { type ConnectConfig, type SFTPWrapper } from "ssh2";
import { readTree, writeTree } from "#testing/file-trees.ts";
import { startProftpd } from "#testing/proftpd.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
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

test("where renaming follows links, one gives way without its target, and comes back if nothing takes its place", async (t) => {
  const { ssh_config } = await startProftpd(t);
  const { username, password } = ssh_config!.identity!;
  const login = { port: ssh_config!.port!, username: username!, password: password! };
  const sftp = new Sftp(await openChannel(t, login));
  const folder = temporaryFolder(t);
  writeTree(folder, { precious: "only here", link: "-> precious", made: "new" });
  const [link, made, aside] = ["link", "made", "aside"].map((name) => join(folder, name));
  await sftp.stat(link!);
  assert.ok(sftp.followsLinks);

  await sftp.exchange(link!, aside!, made!);
  const exchanged = { precious: "only here", link: "new", aside: "-> precious" };
  assert.deepEqual(readTree(folder), exchanged);
  await assert.rejects(sftp.renameOver(made!, aside!), { message: "No such file" });
  assert.deepEqual(readTree(folder), exchanged);

  const circle = temporaryFolder(t);
  writeTree(circle, { a: "-> b", b: "-> a", "new a": "a", "new b": "b" });
  const replace = (name: string) => sftp.renameOver(join(circle, `new ${name}`), join(circle, name));
  await Promise.all([replace("a"), replace("b")]);
  assert.deepEqual(readTree(circle), { a: "a", b: "b" });
});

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
  await sftp.rename(old!, renamed!);
  assert.deepEqual(readTree(folder), { renamed: `-> ${text}`, made: `-> ${text}` });
});

test("a link that leads nowhere is replaced in one step, so that a lost line leaves it or the new file", async (t) => {
  const { file, privateKey } = makeSshKey(t, "ed25519");
  const { port } = await startSshd(t, [`AuthorizedKeysFile ${file}.pub`]);
  const channel = await openChannel(t, { port, username: ownUserName, privateKey });
  const sftp = new Sftp(channel);
  const folder = temporaryFolder(t);
  writeTree(folder, { link: "-> nowhere", made: "new" });
  const [link, made] = [join(folder, "link"), join(folder, "made")];
  await sftp.stat(link);
  const removals = t.mock.method(channel, "unlink").mock;
  await sftp.renameOver(made, link);
  assert.deepEqual(readTree(folder), { link: "new" });
  assert.ok(!removals.calls.some((call) => call.arguments[0] === link));
});
