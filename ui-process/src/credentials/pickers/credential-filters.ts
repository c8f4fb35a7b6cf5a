/*
 * Sets which texts a picker's search looks at: the label for keys, the label and username for
 * identities. The filtering itself is left to `filterEntities`.
 */
import type { Identity } from "#shared/records/identity.ts";
import { type Filters, filterEntities, type TextsOf } from "../../lists/index.ts";
import type { AnyKey } from "../credential-kinds.ts";

const keyTexts: TextsOf<AnyKey> = ({ label }) => [label];
const identityTexts: TextsOf<Identity> = ({ label, username }) => [label, username];

/**
 * Generic, so that a list of SSH keys comes back as SSH keys and not as the wider union.
 */
export const getFilteredKeys = <Key extends AnyKey>(keys: readonly Key[], filters: Filters): Key[] =>
  filterEntities<Key>(keys, filters, keyTexts);

export const getFilteredIdentities = (identities: readonly Identity[], filters: Filters): Identity[] =>
  filterEntities(identities, filters, identityTexts);
