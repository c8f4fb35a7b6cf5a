import { parse } from "csv-parse/sync";
import { CSV_COLUMNS } from "#shared/import/csv-template.ts";
import { type RawEntities, type RawHost, rawEntitiesOf } from "#shared/import/raw-entities.ts";
import { compact, readPort } from "./fields.ts";
import { groupFinder } from "./group-paths.ts";

/** Reads a table in the form of the template. With another header it holds nothing. */
export function parseCsvConfig(text: string): RawEntities {
  const [header = [], ...rows] = parse(text, {
    record_delimiter: ["\r\n", "\n", "\r"],
    relax_column_count: true,
    relax_quotes: true,
    skip_empty_lines: true,
    skip_records_with_empty_values: true,
  });
  const tree = rawEntitiesOf({});
  if (header.some((name, place) => name !== CSV_COLUMNS[place])) return tree;

  const findGroup = groupFinder(tree);
  const tags = new Set<string>();
  for (const row of rows) {
    const [groups = "", ...fields] = row.slice(0, header.length);
    const host = hostOf(fields);
    if (!host) continue;
    findGroup(groups.split("/")).hosts.push(host);
    for (const tag of host.tags!) tags.add(tag);
  }
  return { ...tree, tags: [...tags] };
}

function hostOf([label, tags = "", hostname, protocol = "", port, username, password]: string[]) {
  if (hostname === undefined) throw new Error("A row ends before its address.");
  const address = hostname.trim();
  if (!address) return undefined;
  const isSsh = ["ssh", "mosh", ""].includes(protocol);
  return compact<RawHost>({
    address,
    label: label || address,
    tags: tags
      .split(",")
      .map((tag) => tag.trim())
      .filter(Boolean),
    identity: compact({
      is_visible: false,
      username: username || undefined,
      password: password ? { value: password, encoding: "utf-8" } : undefined,
    }),
    sshConfig: isSsh ? { port: readPort(port) ?? 22, use_mosh: protocol === "mosh" } : undefined,
    telnetConfig: protocol === "telnet" ? { port: readPort(port) ?? 23 } : undefined,
    pfRules: [],
    hostChain: [],
  });
}
