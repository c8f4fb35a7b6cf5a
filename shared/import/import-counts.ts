/** What an import has stored, and what it could not. All are 0 at its start. */
export const noImportCounts = () => ({
  numberOfHosts: 0,
  numberOfGroups: 0,
  /** New keys that hosts log in with. */
  numberOfKeys: 0,
  /** New keys that only lay in the SSH folder. */
  numberOfLooseKeys: 0,
  numberOfPFRules: 0,
  numberOfSnippets: 0,
  numberOfKnownHosts: 0,
  /** Hosts that name a key and were stored without it. */
  numberOfIgnoredKeys: 0,
  numberOfUnreadableKeyFiles: 0,
  numberOfClosedPasswords: 0,
  numberOfFailedHosts: 0,
  numberOfFailedPFRules: 0,
  /** Chains that were not stored, or lack one of their jump hosts. */
  numberOfFailedChains: 0,
});

export type ImportCounts = ReturnType<typeof noImportCounts>;

export function sumImportCounts(levels: readonly ImportCounts[]): ImportCounts {
  const sums = noImportCounts();
  for (const name of Object.keys(sums) as (keyof ImportCounts)[])
    for (const level of levels) sums[name] += level[name];
  return sums;
}
