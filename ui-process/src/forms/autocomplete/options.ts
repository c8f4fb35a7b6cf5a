import { createFilterOptions } from "@mui/material/useAutocomplete";
import { Group } from "#shared/records/group.ts";
import type { HardwareKey } from "#shared/records/hardware-key.ts";
import { Snippet } from "#shared/records/snippet.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";

export type FieldKind = "group" | "snippet" | "charset" | "key" | "certificate" | "fido";
export type AutocompleteOption = string | Group | Snippet | SshKey | HardwareKey;

/** The row that starts a new record with the typed text. */
interface CreateRow {
  isCreate: true;
  inputValue: string;
}

export const isCreateRow = (row: unknown): row is CreateRow => Object(row).isCreate === true;

export function getOptionLabel(option: AutocompleteOption | null | undefined): string {
  if (!option || typeof option === "string") return option ?? "";
  return "displayLabel" in option ? option.displayLabel : option.label;
}

/** Records count by kind and local id, since two groups or keys may have one label. */
export const getOptionKey = (option: AutocompleteOption): string =>
  typeof option === "string" ? option : option.entityLocalPath;

/** The labels of the folders around an option, outermost first, then its own. */
export function getOptionPath(option: AutocompleteOption): string[] {
  const label = getOptionLabel(option);
  if (option instanceof Group) return [...option.parentGroups.map((group) => group.label).reverse(), label];
  const packageLabel = option instanceof Snippet && option.package?.label;
  return packageLabel ? [packageLabel, label] : [label];
}

/** A long path keeps its first name and its last three. */
export const shortenPath = (path: string[]): string[] =>
  path.length > 4 ? [path[0]!, "...", ...path.slice(-3)] : path;

const filter = createFilterOptions<AutocompleteOption>();

/** The options that hold the text, whatever its case and accents, after a create row where one is due. */
export function getRows<Option extends AutocompleteOption>(
  options: Option[],
  text: string,
  canCreate: boolean,
) {
  const matches = filter(options, { inputValue: text, getOptionLabel }) as Option[];
  const offersCreation =
    canCreate && text !== "" && !matches.some((option) => getOptionLabel(option) === text);
  const rows: (Option | CreateRow)[] = offersCreation
    ? [{ isCreate: true, inputValue: text }, ...matches]
    : matches;
  return { rows, numberOfSuggestions: matches.length };
}
