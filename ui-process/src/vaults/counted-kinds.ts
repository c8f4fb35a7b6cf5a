const nouns = {
  host: ["host", "hosts"],
  group: ["group", "groups"],
  sshKey: ["key", "keys"],
  identity: ["identity", "identities"],
  snippet: ["snippet", "snippets"],
} as const;

/** The kinds of records by which a vault's contents and a move's dependencies are summed up. */
export const countedKinds = ["host", "sshKey", "identity", "snippet"] as const;
export type CountedKind = (typeof countedKinds)[number];

export const formatCount = (kind: keyof typeof nouns, count: number) =>
  `${count} ${nouns[kind][count === 1 ? 0 : 1]}`;
