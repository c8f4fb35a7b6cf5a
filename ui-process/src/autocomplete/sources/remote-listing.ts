import { type ListedEntry, MOST_LISTED_ENTRIES } from "#shared/service-protocol/listed-entry.ts";
import { escapeWord } from "#shared/terminal/escape-word.ts";

/** The login may print something before the listing. */
const START = "vellmar-paths/";

/**
 * Prints a kind and a name for each entry, all parted by slashes, the one character that no name holds. It passes
 * through the user's login shell between single quotes, so it has no quote of that kind, no backslash and no "!".
 */
const script = [
  `case $1 in "~"*) d=$HOME\${1#?};; *) d=$1;; esac`,
  'cd -P "$d" || exit 1',
  `printf ${START}`,
  "n=0",
  "for f in * .*",
  "do case $f in .|..) continue;; esac",
  'if [ -d "$f" ]; then k=folder; elif [ -L "$f" ]; then k=symlink; elif [ -e "$f" ]; then k=filepath; else continue; fi',
  'printf %s/%s/ $k "$f"',
  "n=$((n + 1))",
  `[ $n -lt ${MOST_LISTED_ENTRIES} ] || break`,
  "done",
].join("; ");

/** The folder is absolute or begins with "~", and has no control character. */
export const getListingCommand = (folder: string) => `sh -c '${script}' sh ${escapeWord(folder)}`;

export function parseListing(output: string): ListedEntry[] {
  const start = output.indexOf(START);
  if (start === -1) return [];
  const entries = output.slice(start + START.length).matchAll(/(folder|filepath|symlink)\/([^/]+)\//gy);
  return entries
    .take(MOST_LISTED_ENTRIES)
    .map(([, kind, name]) => ({ kind: kind as ListedEntry["kind"], name: name! }))
    .toArray();
}
