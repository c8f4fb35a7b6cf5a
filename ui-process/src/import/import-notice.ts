/*
 * Puts the counts of an import into words, for the notice after a finished save and for the
 * explanation of a failed one. Both name the stored entities through the same helper, so they read
 * alike. An empty text stands for "none", and the callers choose their wording by it.
 */
import type { ImportCounts } from "#shared/import/import-counts.ts";
import type { RawEntities } from "#shared/import/raw-entities.ts";
import { addLocalSnackNotification } from "#shared/state/snacks.ts";
import { formatEntitiesCountsWithNumbers } from "../kit/text/format-counts.ts";

const NOTICE_MS = 8000;

/** The remark follows the noun. */
type Counted = [count: number | undefined, noun: string, remark?: string];

/**
 * The remark goes behind the plural ending: "key" with " that could not be read" gives "keys that
 * could not be read" for 2. An undefined count becomes 0.
 */
const listOf = (entries: Counted[]) =>
  formatEntitiesCountsWithNumbers(
    entries.map(([count = 0, noun, remark = ""]) => ({
      count,
      singular: noun + remark,
      plural: `${noun}s${remark}`,
    })),
  );

/** Like "2 hosts and 1 key"; empty if nothing was stored. */
const describeSaved = (counts: ImportCounts): string =>
  listOf([
    [counts.numberOfHosts, "host"],
    [counts.numberOfGroups, "group"],
    [counts.numberOfKeys + counts.numberOfLooseKeys, "key"],
    [counts.numberOfPFRules, "port forwarding rule"],
    [counts.numberOfSnippets, "snippet"],
    [counts.numberOfKnownHosts, "known host"],
  ]);

/**
 * Adds what the save could not store to what the reading had already skipped. The sum needs its
 * own fallback to 0, because a number plus undefined is NaN; the optional counts that stand alone
 * get theirs in listOf.
 */
const describeLosses = (counts: ImportCounts, tree: RawEntities): string =>
  listOf([
    [counts.numberOfFailedHosts, "host"],
    [counts.numberOfFailedPFRules + (tree.numberOfIgnoredForwards ?? 0), "port forwarding rule"],
    [counts.numberOfFailedChains, "host chain"],
    [counts.numberOfUnreadableKeyFiles, "key", " that could not be read"],
    [counts.numberOfClosedPasswords, "encrypted password"],
    [tree.numberOfIgnoredSubconfigs, "Include line"],
    [tree.numberOfIgnoredProxyCommands, "proxy command"],
    [tree.numberOfHashedKnownHosts, "hashed known host"],
  ]);

/** Tells what an import has brought. If something did not come in, the notice stays until it is closed. */
export function importNotice(counts: ImportCounts, tree: RawEntities) {
  const [saved, losses] = [describeSaved(counts), describeLosses(counts, tree)];
  const imported = saved ? `Imported ${saved}.` : "Nothing new was imported.";
  return addLocalSnackNotification({
    id: crypto.randomUUID(),
    createdAt: new Date(),
    variant: "message",
    ...(losses
      ? { type: "warning", message: `${imported} Left out: ${losses}.` }
      : { type: saved ? "success" : "info", message: imported, timer: NOTICE_MS }),
  });
}

/**
 * Keeps three cases apart: without `saved` the extent is unknown and the text says so, with counts
 * that are all zero nothing was saved, and otherwise the stored entities are listed.
 */
export function describeSaveFailure({ message, saved }: { message?: string; saved?: ImportCounts } = {}) {
  const list = saved && describeSaved(saved);
  // Counts only if `saved` is there; without it this text is discarded below.
  const known = list ? `Saved until then: ${list}.` : "Nothing was saved.";
  return {
    reason: message || "The import was interrupted.",
    outcome: saved ? known : "Some of your data may have been saved.",
  };
}
