interface CountedEntities {
  count: number;
  singular: string;
  plural: string;
}

/** The form of a word that fits a count. */
export const pluralize = (word: string, count: number): string => (count === 1 ? word : `${word}s`);

const nounOf = ({ count, singular, plural }: CountedEntities) => (count === 1 ? singular : plural);

function joinPhrase(entities: CountedEntities[], phraseOf: (entry: CountedEntities) => string): string {
  const phrases = entities.filter(({ count }) => count !== 0).map(phraseOf);
  const last = phrases.pop() ?? "";
  return phrases.length > 0 ? `${phrases.join(", ")} and ${last}` : last;
}

/** "a group and hosts", where callers bring the article. */
export const formatEntitiesCounts = (entities: CountedEntities[]) => joinPhrase(entities, nounOf);

/** "1 group and 3 hosts". */
export const formatEntitiesCountsWithNumbers = (entities: CountedEntities[]) =>
  joinPhrase(entities, (entry) => `${entry.count} ${nounOf(entry)}`);
