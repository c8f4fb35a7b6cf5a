import { err, ok, type Result } from "../result.ts";

/** Starts a Mosh server that takes UTF-8 on whatever locale the host has. */
export const defaultMoshServerCommand =
  "mosh-server new -s -c 256 -l LANG=C.UTF-8 || mosh-server new -s -c 256 -l LANG=en_US.UTF-8";

/** Parses the line in which a Mosh server announces where it listens: two words, the port and the session key. */
export function parseMoshConnectLine(output: string): Result<{ port: number; key: string }, Error> {
  const [, , portText, keyText] = (output.split("\n").find((line) => line !== "") ?? "").split(" ");
  const port = Number.parseInt(portText ?? "", 10);
  if (Number.isNaN(port) || keyText === undefined) {
    return err(new Error("Canceled the mosh connection due to an invalid mosh command output"));
  }
  return ok({ port, key: keyText.trimEnd() });
}
