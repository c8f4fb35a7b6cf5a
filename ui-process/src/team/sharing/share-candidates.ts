/*
 * Works out from the store which personal records can be offered for sharing, and filters such
 * lists by text. Each candidate carries both the texts to show and the record to move, so its
 * users need no second look into the store. The selector is memoized: while the four input lists
 * stay the same, callers get the same array back.
 */
import { createSelector } from "@reduxjs/toolkit";
import { withoutChildren } from "#shared/records/group.ts";
import {
  allGroupsSelector,
  allHostsSelector,
  allSnippetsPackagesSelector,
  allSnippetsSelector,
} from "#shared/state/entity-selectors.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import { pluralize } from "../../kit/index.ts";

/**
 * Local ids are prefixed with a word for the kind, so a group and a host that both have the id 7
 * become "group 7" and "host 7" and can share one selection set.
 */
export interface Candidate {
  /** Unique among all kinds. */
  key: string;
  /**
   * An empty label falls back to the address for a host and to the script for a snippet.
   */
  label: string;
  secondLine?: string;
  /** The texts that the filter looks at. */
  searched: (string | null | undefined)[];
  /**
   * For a group this is a copy made by withoutChildren, for the other kinds the record from the
   * store.
   */
  record: Placed;
}

/**
 * The selector returns an entry for each kind in a fixed order, even where there are no
 * candidates.
 */
export interface CandidateKind {
  title: string;
  /**
   * Also the key under which the lists look up the icon.
   */
  entityName: "group" | "host" | "snippetsPackage" | "snippet";
  /** The property that counts this kind in the analytics event. */
  countName: string;
  candidates: Candidate[];
}

const counted = (count: number, noun: string) => `${count} ${pluralize(noun, count)}`;

/** The personal records that lie in no other, whichever vaults the window shows: what lies inside goes along. */
export const shareCandidatesSelector = createSelector(
  [allGroupsSelector, allHostsSelector, allSnippetsPackagesSelector, allSnippetsSelector],
  (groups, hosts, packages, snippets): CandidateKind[] => [
    {
      title: "Groups",
      entityName: "group",
      countName: "numberOfGroups",
      candidates: groups
        .filter((group) => !group.is_shared && !group.parent_group)
        .map((group) => ({
          key: `group ${group.local_id}`,
          label: group.label,
          secondLine: counted(group.children_hosts.length, "host"),
          searched: [group.label],
          record: withoutChildren(group),
        })),
    },
    {
      title: "Hosts",
      entityName: "host",
      countName: "numberOfHosts",
      candidates: hosts
        .filter((host) => !host.is_shared && !host.group)
        .map((host) => ({
          key: `host ${host.local_id}`,
          label: host.label || host.address,
          searched: [host.label, host.address],
          record: host,
        })),
    },
    {
      title: "Snippet packages",
      entityName: "snippetsPackage",
      countName: "numberOfPackages",
      candidates: packages
        .filter((record) => !record.is_shared)
        .map((record) => ({
          key: `package ${record.local_id}`,
          label: record.label,
          secondLine: counted(
            snippets.filter((snippet) => snippet.package?.local_id === record.local_id).length,
            "snippet",
          ),
          searched: [record.label],
          record,
        })),
    },
    {
      title: "Snippets",
      entityName: "snippet",
      countName: "numberOfSnippets",
      candidates: snippets
        .filter((snippet) => !snippet.is_shared && !snippet.package)
        .map((snippet) => ({
          key: `snippet ${snippet.local_id}`,
          label: snippet.label || snippet.script,
          searched: [snippet.label],
          record: snippet,
        })),
    },
  ],
);

/**
 * One matching text is enough, and case is ignored: "PROD" finds a host labelled "Prod-1". A
 * missing text counts as empty, so an empty filter lets each candidate through. Blanks in the
 * filter are not trimmed and have to match too.
 */
export function filterCandidates(candidates: Candidate[], filter: string): Candidate[] {
  const wanted = filter.toLowerCase();
  return candidates.filter(({ searched }) =>
    searched.some((text) => (text ?? "").toLowerCase().includes(wanted)),
  );
}
