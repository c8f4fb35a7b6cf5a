import assert from "node:assert/strict";
import { once } from "node:events";
import { join } from "node:path";
import { test } from "node:test";
import ssh2, { type SFTPWrapper } from "ssh2";
import { readTree, writeTree } from "#testing/file-trees.ts";
import { startProftpd } from "#testing/proftpd.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { Sftp } from "./sftp.ts";

test("where renaming follows links, one gives way without its target, and comes back if nothing takes its place", async (t) => {
  const { ssh_config } = await startProftpd(t);
  const { username, password } = ssh_config!.identity!;
  const client = new ssh2.Client();
  t.after(() => client.end());
  client.connect({ host: "127.0.0.1", port: ssh_config!.port!, username: username!, password: password! });
  await once(client, "ready");
  // The server ends before its client does.
  client.on("error", () => {});
  const sftp = new Sftp(
    await new Promise<SFTPWrapper>((resolve, reject) => {
      client.sftp((error, wrapper) => (error ? reject(error) : resolve(wrapper)));
    }),
  );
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
});
