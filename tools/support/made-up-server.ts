import { once } from "node:events";
import type { AddressInfo } from "node:net";
import ssh2, { type Attributes, type SFTPWrapper } from "ssh2";
import { makeSshKey } from "#testing/sshd.ts";
import { bench as run } from "../../bench/support/bench-host.ts";

/** The files of a folder; one without a size is a folder. */
export type MadeUpFiles = [name: string, changed: string, size?: number][];

interface MadeUpServer {
  /** What its terminals show. */
  screen?: string;
  folder?: string;
  files?: MadeUpFiles;
}

const [FILE, FOLDER] = [0o100644, 0o040755];
const END_OF_FILE = 1;

/** An SSH server that lets anybody in, and has one screen and one folder to show. */
export async function startMadeUpServer({ screen = "", folder = "/", files = [] }: MadeUpServer) {
  const attributes = (changed: string, size?: number) => {
    const mtime = Date.parse(changed) / 1000;
    return { mode: size === undefined ? FOLDER : FILE, size: size ?? 0, mtime, atime: mtime } as Attributes;
  };
  const serveFiles = (sftp: SFTPWrapper) => {
    let isListed = false;
    sftp.on("REALPATH", (id) =>
      sftp.name(id, [{ filename: folder, longname: "", attrs: attributes("2026-01-01") }]),
    );
    const describe = (id: number) => sftp.attrs(id, attributes("2026-01-01"));
    sftp.on("STAT", describe).on("LSTAT", describe);
    sftp.on("OPENDIR", (id) => {
      isListed = false;
      sftp.handle(id, Buffer.from("folder"));
    });
    sftp.on("READDIR", (id) => {
      if (isListed) return sftp.status(id, END_OF_FILE);
      isListed = true;
      sftp.name(
        id,
        files.map(([filename, changed, size]) => ({
          filename,
          longname: "",
          attrs: attributes(changed, size),
        })),
      );
    });
    sftp.on("CLOSE", (id) => sftp.status(id, 0));
  };

  const key = makeSshKey(run, "ed25519");
  const server = new ssh2.Server({ hostKeys: [key.privateKey] }, (client) => {
    run.after(() => client.end());
    client.on("error", () => {});
    client.on("authentication", (attempt) => attempt.accept());
    client.on("session", (accept) => {
      const session = accept();
      session.on("shell", (acceptShell) => acceptShell().write(screen.replaceAll("\n", "\r\n")));
      session.on("sftp", (acceptSftp) => serveFiles(acceptSftp()));
    });
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  run.after(() => server.close());
  const hostKey = key.publicKey.split(" ").slice(0, 2).join(" ");
  return { port: (server.address() as AddressInfo).port, hostKey };
}
