/*
 * Holds the data that the import wizard carries from step to step. A tree that has been read
 * enters through withAllSelected, which adds flat lists and sets of ticked items; once the user
 * has changed the ticks, selectedTreeOf turns the context back into a tree to import.
 */
import type { ImportFailure } from "#shared/actions/entities.ts";
import type { ImportFile } from "#shared/import/import-input.ts";
import {
  hasClosedPassword,
  type RawEntities,
  type RawKeyFile,
  type RawSnippet,
  rawEntitiesOf,
} from "#shared/import/raw-entities.ts";
import {
  buildSelectedEntities,
  type FlatEntities,
  flattenRawEntities,
  type TreeSelection,
} from "#shared/import/selection.ts";
import type { ImportSource } from "./import-sources.ts";

export interface Selection extends TreeSelection {
  selectedTags: ReadonlySet<string>;
  selectedKeyPaths: ReadonlySet<RawKeyFile>;
  selectedSnippets: ReadonlySet<RawSnippet>;
}

/** A tree that has been read, with its lists. */
export interface ReadEntities extends FlatEntities {
  rawEntities: RawEntities;
  keyPaths: RawKeyFile[];
}

export interface ImportContext extends ReadEntities, Selection {
  wizardID: string;
  importSource: ImportSource;
  /** Missing while the source is read directly. */
  file?: ImportFile;
  passphrase: string;
  passphraseError?: Error;
  importFileError?: Error;
  /** The background process may also have died, without telling what it had saved. */
  saveFailure?: ImportFailure;
}

/** Everything starts ticked. */
export function withAllSelected(rawEntities: RawEntities): ReadEntities & Selection {
  const flat = flattenRawEntities(rawEntities);
  // The tree may lack keyPaths; the empty default keeps the list and its set usable without
  // checks.
  const { keyPaths = [], tags, snippets } = rawEntities;
  return {
    ...flat,
    rawEntities,
    keyPaths,
    selectedGroups: new Set(flat.groups),
    selectedHosts: new Set(flat.hosts),
    selectedIdentityFiles: new Set(flat.identityFiles),
    selectedPFRules: new Set(flat.pfRules),
    selectedTags: new Set(tags),
    selectedKeyPaths: new Set(keyPaths),
    selectedSnippets: new Set(snippets),
  };
}

/**
 * Its lists are empty but present, so readers need no null checks.
 */
export const nothingRead = withAllSelected(rawEntitiesOf({}));

export const countClosedPasswords = (tree: RawEntities): number =>
  flattenRawEntities(tree).hosts.filter(hasClosedPassword).length;

/** Known hosts have no list, so they count only where the source holds nothing else. */
export function isAnythingSelected(context: ImportContext): boolean {
  // Two hosts that are both unticked give false, and so does a selection of nothing but tags. A
  // source with known hosts alone gives true, because the four lists are empty.
  const { selectedGroups, selectedHosts, selectedKeyPaths, selectedSnippets } = context;
  if ([selectedGroups, selectedHosts, selectedKeyPaths, selectedSnippets].some(({ size }) => size > 0))
    return true;
  const { groups, hosts, keyPaths, rawEntities } = context;
  return [groups, hosts, keyPaths, rawEntities.snippets].every(({ length }) => length === 0);
}

/**
 * The spread comes first, so the three fields below replace those of the built tree. Snippets are
 * matched by object identity: a copy of a ticked snippet would be dropped.
 */
export function selectedTreeOf(context: ImportContext): RawEntities {
  return {
    ...buildSelectedEntities(context.rawEntities, context),
    snippets: context.rawEntities.snippets.filter((snippet) => context.selectedSnippets.has(snippet)),
    tags: [...context.selectedTags],
    keyPaths: [...context.selectedKeyPaths],
  };
}
