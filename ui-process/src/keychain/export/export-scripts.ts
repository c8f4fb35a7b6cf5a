import { validatePublicKeyFormat } from "#native/libvellmar/key-reader.ts";
import type { DerivedPublicKey } from "#native/libvellmar/public-key.ts";
import type { AuthorizedKeysOfUser } from "#shared/state/multi-key.ts";

/** Adds the two lines of $3 to the file $2 in the folder $1, unless the key line is there already. */
export const DEFAULT_EXPORT_SCRIPT = `umask 077; cd && mkdir -p -- "$1" && cd -- "$1" && touch -- "$2" || exit 1
grep -qxF -- "$(printf %s $3 | tail -n 1)" "$2" && exit 0
[ -z "$(tail -c 1 -- "$2")" ] || echo >> "$2"
printf %s $3 >> "$2"`;

export interface ExportTarget {
  location: string;
  filename: string;
}

/** A line break in a text that a teammate chose would begin a line of their choice in the host's file. */
const inOneLine = (text: string) => text.replace(/[\p{Cc}\u2028\u2029]/gu, " ");

/** The scripts go to the home folder first, and a tilde between quotes would be taken as a name. */
const belowHome = (location: string) => location.replace(/^~(\/+|$)/, "") || ".";

/** The key as one line of an authorized-keys file, or undefined if it is anything but one valid key. */
export const toKeyLine = (publicKey: unknown): string | undefined =>
  typeof publicKey === "string" && validatePublicKeyFormat(publicKey)
    ? inOneLine(publicKey.trim())
    : undefined;

/** Fills the placeholders in one pass, so that a placeholder inside a value stays as it is. */
export function prepareKeyExportScript(
  script: string,
  { location, filename }: ExportTarget,
  { label, publicKey, signsWithoutTouch }: DerivedPublicKey & { label: string },
): string {
  const text = `# ${inOneLine(label)} Key by Vellmar\n${signsWithoutTouch ? "no-touch-required " : ""}${publicKey}\n`;
  const values = [belowHome(location), filename, `"${text.replace(/["$`\\]/g, "\\$&")}"`];
  return script.replace(/\$([123])/g, (_, number) => values[number - 1]!);
}

/** A comment line and a key line for each device of the team that has a key. */
export function prepareAuthorizedKeys(members: readonly AuthorizedKeysOfUser[], ownEmail: string): string {
  const lines = members.flatMap(({ email, devices }) =>
    devices.flatMap(({ name, public_key: record }) => {
      const key = toKeyLine(record?.public_key);
      if (!key) return [];
      return [
        `# Multikey by Vellmar ${email === ownEmail ? "from" : "by"} ${email} from ${name}`,
        `${key} Multikey by Vellmar from ${email} ${record?.generated_at}`,
      ];
    }),
  );
  return lines.map(inOneLine).join("\n");
}

/**
 * Adds each key of the text that the file lacks. As a snippet it is typed into the user's own shell, so it runs in a
 * subshell, and has its texts in single quotes, where "!" means nothing.
 */
export function prepareMultikeyExportScript(
  { location, filename }: ExportTarget,
  authorizedKeys: string,
): string {
  const [folder, file] = [`"${belowHome(location)}"`, `"${filename}"`];
  const words = authorizedKeys.split("\n").map((line) => `'${line.replaceAll("'", "'\\''")}'`);
  const additions = words.flatMap((word, index) => (index % 2 ? `add_key ${words[index - 1]} ${word}` : []));
  return [
    `(umask 077; cd && mkdir -p -- ${folder} && cd -- ${folder} && touch -- ${file} || exit 1`,
    "add_key() {",
    `  grep -qxF -- "$2" ${file} && return`,
    `  [ -z "$(tail -c 1 -- ${file})" ] || echo >> ${file}`,
    `  printf '%s\\n' "$1" "$2" >> ${file} || exit 1`,
    "}",
    ...additions,
    ")",
  ].join("\n");
}
