import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { posix } from "node:path";
import type { TestContext } from "node:test";
import ssh2, { type Attributes, type SFTPWrapper } from "ssh2";
import { makeSshKey } from "./sshd.ts";

const MODES = { file: 0o100644, folder: 0o040755, link: 0o120777 };
const CONTENT = Buffer.from("planted");
const [OK, END_OF_FILE, NO_SUCH_FILE, FAILURE] = [0, 1, 2, 4];

type ClaimedEntry = [name: string, kind: keyof typeof MODES, target?: string];

/** What each folder claims to hold, by its path. A link has its target after its kind. */
export type ClaimedFolders = Record<string, ClaimedEntry[]>;

/** A folder of this path claims to hold ever more files. */
export const ENDLESS_FOLDER = "/endless";
/** And one of this path to lie below countless others. */
export const DEEP_FOLDER = "/deep";

/** Lets anybody in and lists whatever it is told to. Every path can be read; `removed` is what a client deletes. */
export async function startHostileSftpServer(test: TestContext, folders: ClaimedFolders) {
  const removed: string[] = [];
  const attrsOf = (kind: keyof typeof MODES) => ({ mode: MODES[kind], size: CONTENT.length }) as Attributes;
  const targetOf = (path: string) =>
    folders[posix.dirname(path)]?.find(([name, , target]) => target && name === posix.basename(path))?.[2];

  const serve = (sftp: SFTPWrapper) => {
    const unlisted = new Set<string>();
    const name = (id: number, filename: string) =>
      sftp.name(id, [{ filename, longname: "", attrs: attrsOf("file") }]);
    const remove = (id: number, path: string) => {
      removed.push(path);
      sftp.status(id, OK);
    };
    sftp.on("REALPATH", (id, path) => name(id, path === DEEP_FOLDER ? "/a".repeat(100_000) : "/"));
    sftp.on("READLINK", (id, path) => {
      const target = targetOf(path);
      if (target) name(id, target);
      else sftp.status(id, FAILURE);
    });
    sftp.on("LSTAT", (id, path) =>
      folders[path] ? sftp.attrs(id, attrsOf("folder")) : sftp.status(id, NO_SUCH_FILE),
    );
    sftp.on("OPENDIR", (id, path) => {
      unlisted.add(path);
      sftp.handle(id, Buffer.from(path));
    });
    const endless = Array.from({ length: 500 }, (_, number) => ({
      filename: `${number}`.padEnd(200, "x"),
      longname: "x".repeat(200),
      attrs: attrsOf("file"),
    }));
    sftp.on("READDIR", (id, handle) => {
      if (String(handle) === ENDLESS_FOLDER) return sftp.name(id, endless);
      const entries = unlisted.delete(String(handle)) && folders[String(handle)];
      if (!entries) return sftp.status(id, END_OF_FILE);
      sftp.name(
        id,
        entries.map(([filename, kind]) => ({ filename, longname: "", attrs: attrsOf(kind) })),
      );
    });
    sftp.on("OPEN", (id) => sftp.handle(id, Buffer.from("file")));
    sftp.on("READ", (id, _handle, offset) =>
      offset > 0 ? sftp.status(id, END_OF_FILE) : sftp.data(id, CONTENT),
    );
    sftp.on("CLOSE", (id) => sftp.status(id, OK));
    sftp.on("REMOVE", remove).on("RMDIR", remove);
  };

  const server = new ssh2.Server({ hostKeys: [makeSshKey(test, "ed25519").privateKey] }, (client) => {
    test.after(() => client.end());
    client.on("error", () => {});
    client.on("authentication", (attempt) => attempt.accept());
    client.on("session", (accept) => accept().on("sftp", (acceptSftp) => serve(acceptSftp())));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  test.after(() => server.close());
  return { port: (server.address() as AddressInfo).port, removed };
}
