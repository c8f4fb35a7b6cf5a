/*
 * Reads from a machine snapshot what the popup should show. The rows, the wait for paths, the
 * set-up and the generation are judged separately, and `isOpen` joins them into one answer.
 */
import type { AnyMachineSnapshot } from "xstate";
import type { SuggestionMatch } from "../suggestions/suggestion.ts";
import type { AutocompleteContext } from "./autocomplete-context.ts";

export type AutocompleteSnapshot = Pick<AnyMachineSnapshot, "matches"> & { context: AutocompleteContext };

/**
 * One shared array, so repeated calls return the same reference and a comparison by identity sees
 * no change.
 */
const none: SuggestionMatch[] = [];

/**
 * Compares with undefined because an empty `typedFolder` is still a path being typed, and must
 * wait as well.
 */
const awaitsPaths = (snapshot: AutocompleteSnapshot) =>
  snapshot.matches({ active: "autocomplete" }) &&
  snapshot.context.lastStrategy?.typedFolder !== undefined &&
  snapshot.context.pathsFetchingStatus !== "completed";

/** Nothing while a listing is on its way, or the rows would change places under the user's hand. */
export const suggestions = (snapshot: AutocompleteSnapshot): SuggestionMatch[] =>
  awaitsPaths(snapshot) ? none : snapshot.context.rows;

export const selectedIndex = ({ context }: AutocompleteSnapshot): number => context.activeIndex;

export const isFetchingPaths = (snapshot: AutocompleteSnapshot): boolean =>
  awaitsPaths(snapshot) && snapshot.context.pathsFetchingStatus === "loading";

export const isSettingUpShellIntegration = (snapshot: AutocompleteSnapshot): boolean =>
  snapshot.matches("activatingWithUi");

export const selectInfo = (snapshot: AutocompleteSnapshot): string | undefined =>
  snapshot.matches({ active: { generation: "requesting" } }) ? "Generating a command..." : undefined;

export const isInNavigateMode = (snapshot: AutocompleteSnapshot): boolean => snapshot.matches("navigating");

/**
 * Looks at the first row only; an empty list gives false.
 */
export const isAICommandSuggested = ({ context }: AutocompleteSnapshot): boolean =>
  context.rows[0]?.item.type === "aicommand";

/**
 * Asks `suggestions`, not `context.rows`, so rows held back do not open the popup by themselves. A
 * pause hides it without clearing rows.
 */
export const isOpen = (snapshot: AutocompleteSnapshot): boolean =>
  !snapshot.context.isPaused &&
  (suggestions(snapshot).length > 0 ||
    isFetchingPaths(snapshot) ||
    isSettingUpShellIntegration(snapshot) ||
    selectInfo(snapshot) !== undefined);
