const nouns = {
  host: ["host", "hosts"],
  sshKey: ["key", "keys"],
  identity: ["identity", "identities"],
  snippet: ["snippet", "snippets"],
} as const;

/** The kinds of records by which a vault's contents and a move's dependencies are summed up. */
export type CountedKind = keyof typeof nouns;
export const countedKinds = Object.keys(nouns) as CountedKind[];

export const formatCount = (kind: CountedKind, count: number) =>
  `${count} ${nouns[kind][count === 1 ? 0 : 1]}`;
