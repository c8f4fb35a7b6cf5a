import { collectionNames } from "../storage/schema/collection-definitions.ts";
import type { Store } from "../storage/store.ts";

/** For tests: every row with its decrypted fields. */
export const dump = ({ collections }: Store) =>
  collectionNames.flatMap((name) =>
    [...collections[name].models].map(
      ({ attributes }) => ({ name, ...collections[name].show(attributes) }) as Record<string, unknown>,
    ),
  );
