import type { Strategy } from "../specs/strategy.ts";
import { emptyLineHeader, generationOffer } from "./fixed-rows.ts";
import type { SuggestionMatch } from "./suggestion.ts";
import type { SuggestionsDb } from "./suggestions-db.ts";

/** A shorter command is typed faster than it is chosen. */
const LONGEST_UNSUGGESTED = 5;
const FREQUENT_COMMANDS = 3;

/** The rows for a typed line: frequent commands on an empty one, else what matches, else the offer to generate one. */
export function listSuggestions(
  db: SuggestionsDb,
  strategy: Strategy,
  offersGeneration: boolean,
): SuggestionMatch[] {
  const isEmpty = strategy.template.includes("empty");
  if (isEmpty) {
    const frequent = db
      .historyByRating()
      .filter(({ name }) => name.length > LONGEST_UNSUGGESTED)
      .slice(0, FREQUENT_COMMANDS);
    if (frequent.length > 0) return [emptyLineHeader, ...frequent.map((item) => ({ item }))];
  }
  const found = db.search(strategy, { include: strategy.queryFor });
  return found.length === 0 && offersGeneration && !isEmpty ? [generationOffer] : found;
}
