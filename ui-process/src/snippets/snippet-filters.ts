/*
 * Narrows the lists of snippets and packages by the filters, offering label and script of a
 * snippet but only the label of a package as texts.
 */
import type { Snippet } from "#shared/records/snippet.ts";
import type { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { type Filters, filterEntities } from "../lists/index.ts";

const snippetTexts = ({ label, script }: Snippet) => [label, script];
const packageTexts = ({ label }: SnippetsPackage) => [label];

export const getFilteredSnippets = (snippets: readonly Snippet[], filters: Filters) =>
  filterEntities(snippets, filters, snippetTexts);

export const getFilteredSnippetsPackages = (packages: readonly SnippetsPackage[], filters: Filters) =>
  filterEntities(packages, filters, packageTexts);

/**
 * A snippet without a package gives undefined, which equals neither a number nor null.
 */
export const getFilteredForPackageSnippets = (snippets: readonly Snippet[], { local_id }: SnippetsPackage) =>
  snippets.filter((snippet) => snippet.package?.local_id === local_id);
