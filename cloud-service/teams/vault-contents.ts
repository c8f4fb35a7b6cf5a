import { SyncSetName } from "#shared/records/set-names.ts";
import type { CloudDatabase } from "../database.ts";

/** The kinds of records that users know by name. The others are parts of these. */
const kinds: [set: string, singular: string, plural: string][] = [
  [SyncSetName.HOSTS, "host", "hosts"],
  [SyncSetName.GROUPS, "group", "groups"],
  [SyncSetName.SSH_KEYS, "key", "keys"],
  [SyncSetName.IDENTITIES, "login", "logins"],
  [SyncSetName.SNIPPETS, "snippet", "snippets"],
  [SyncSetName.PF_RULES, "port forwarding rule", "port forwarding rules"],
  [SyncSetName.KNOWN_HOSTS, "known host", "known hosts"],
];

const listFormat = new Intl.ListFormat("en-US");

/** What is lost when a team ends. `count` is that of all its records, and changes with any that comes or goes. */
export function vaultContentsOf(database: CloudDatabase, teamId: number): { count: number; text: string } {
  const rows = database.all(
    `SELECT set_name, count(*) AS count FROM records JOIN vaults ON vaults.id = vault_id
     WHERE team_id = ? AND body IS NOT NULL GROUP BY set_name`,
    teamId,
  );
  const counts = new Map(rows.map(({ set_name, count }) => [set_name, count]));
  const named = kinds.flatMap(([set, singular, plural]) => {
    const count = counts.get(set);
    return count ? `${count} ${count === 1 ? singular : plural}` : [];
  });
  const count = rows.reduce((sum, row) => sum + row.count, 0);
  return { count, text: listFormat.format(named) || (count > 0 ? "some settings" : "no records") };
}
