/*
 * Turns what happens in an autocomplete field into analytics actions and dispatches them to the
 * store. The field calls focused, chosen and creationStarted at the matching moments, and the
 * counts come from the render in which the hook ran. For a choice the current state is also
 * searched for records that already use the option.
 */
import { useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  selectLinkedEntitiesByEncodingSelector,
  selectLinkedEntitiesByGroupSelector,
  selectLinkedEntitiesBySnippetSelector,
  selectLinkedEntitiesBySshKeySelector,
} from "./linked-entities.ts";
import type { AutocompleteOption, FieldKind } from "./options.ts";

export interface AutocompleteEventSource {
  /** The kind of field, which is also the input's name. */
  autocompleteFieldName: FieldKind;
  /** The record that the form edits. */
  editableEntity?: { entityName: string };
  /**
   * The three locations name the place a creation is reported from. Without the ones its kind
   * needs, a key, FIDO or certificate field reports no creation.
   */
  certificateScreenLocation?: string;
  newKeyLocation?: string;
  newCertificateLocation?: string;
}

const inputTypes: Record<FieldKind, string> = {
  group: "Group",
  snippet: "Snippet",
  charset: "Encoding",
  key: "SSH Key",
  certificate: "Certificate",
  fido: "FIDO2 Key",
};

/**
 * A plain string is a character set. Records other than groups and snippets are counted as keys,
 * by the identities that refer to them.
 */
function countLinked(state: RootState, option: AutocompleteOption): number {
  if (typeof option === "string") return selectLinkedEntitiesByEncodingSelector(state, option);
  if (option.entityName === "group") return selectLinkedEntitiesByGroupSelector(state, option);
  if (option.entityName === "snippet") return selectLinkedEntitiesBySnippetSelector(state, option);
  return selectLinkedEntitiesBySshKeySelector(state, option);
}

/**
 * Gives the action for a started creation, or undefined where the kind has no such event or a
 * location is missing.
 */
function creationEvent({
  autocompleteFieldName: kind,
  editableEntity,
  ...locations
}: AutocompleteEventSource) {
  const { newKeyLocation, certificateScreenLocation, newCertificateLocation } = locations;
  if (kind === "group") {
    // Anything but a group, including no record at all, is reported as the Host screen.
    const screen = editableEntity?.entityName === "group" ? "Group" : "Host";
    return analytics("newGroupButtonPressed", { newGroupOrigin: `Autocomplete on Edit ${screen} Screen` });
  }
  if (kind === "key" && newKeyLocation) return analytics("newKeyButtonPressed", { newKeyLocation });
  if (kind === "fido" && newKeyLocation) {
    return analytics("newKeyOptionSelected", { newKeyOption: "FIDO2 Generate", newKeyLocation });
  }
  if (kind === "certificate" && certificateScreenLocation && newCertificateLocation) {
    return analytics("newCertificateButtonPressed", { certificateScreenLocation, newCertificateLocation });
  }
}

/** The product events of an autocomplete field. */
export function useAutocompleteEvents(
  source: AutocompleteEventSource,
  counts: { numberOfSymbols: number; numberOfSuggestions: number },
) {
  // The store is read on demand instead of through a selector, so changes of state do not render
  // the field again.
  const { dispatch, getState } = useStore<RootState>();
  const inputFieldType = inputTypes[source.autocompleteFieldName];
  const suggestions = { inputFieldType, suggestedEntity: inputFieldType, ...counts };
  return {
    focused() {
      dispatch(analytics("entityAutocompleteFieldFocused", { inputFieldType }));
      // An empty list is not shown, so only the focus is reported then.
      if (counts.numberOfSuggestions > 0) dispatch(analytics("entityAutocompleteShown", suggestions));
    },
    chosen(option: AutocompleteOption, position: number) {
      // Counted when called, so the state includes whatever the caller has dispatched before.
      const numberOfLinkedElements = countLinked(getState(), option);
      dispatch(
        analytics("entityAutocompleteItemPressed", { ...suggestions, position, numberOfLinkedElements }),
      );
    },
    creationStarted() {
      const event = creationEvent(source);
      if (event) dispatch(event);
    },
  };
}
