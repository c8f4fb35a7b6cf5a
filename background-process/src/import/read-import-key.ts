import { validatePrivateKeyFormat } from "#native/libvellmar/key-reader.ts";
import { fileNameOf, type RawKeyFile } from "#shared/import/raw-entities.ts";
import { readKeyText, readPublicFiles } from "#shared/node/key-files.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { attempt, valueOr } from "#shared/result.ts";
import { resolveKeyPath } from "./key-path.ts";

/** An unsaved key, or undefined if the file holds none that the program can log in with. */
export async function readImportKey({ path, content }: RawKeyFile): Promise<SshKey | undefined> {
  const file = resolveKeyPath(path);
  const text = content?.trim() ?? (await readKeyText(file).catch(() => ""));
  const private_key = text.startsWith("PuTTY-User-Key-File-") ? await convertPuttyKey(text) : text;
  if (!validatePrivateKeyFormat(private_key)) return undefined;
  const publicParts = content === undefined && (await readPublicFiles(file));
  return new SshKey({ label: fileNameOf(path), private_key, ...publicParts });
}

/** Empty for a key that has a passphrase. */
async function convertPuttyKey(text: string): Promise<string> {
  const { default: sshpk } = await import("sshpk");
  // The library's types lack this format, and it is not detected by itself.
  const converted = attempt(() => sshpk.parsePrivateKey(text, "putty" as "auto").toString("openssh"));
  return valueOr(converted, "").trim();
}
