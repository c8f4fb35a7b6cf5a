/*
 * Renders the username and password inputs and runs the suggestion list under the focused one.
 * Typed text goes up through onChange and comes back as props, and the matches are worked out from
 * those props at each render instead of being stored. Local state holds just the focused input and
 * the wanted row. Keyboard and mouse both end in choose, which hands the parent either an identity
 * or the wish to use Keyloom.
 */
import { createElement, type KeyboardEvent, type ReactNode, useEffect, useId, useState } from "react";
import { useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { Identity } from "#shared/records/identity.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { useEntitySelector } from "../../forms/index.ts";
import { FormInputField, HidableField } from "../../kit/index.ts";
import { mapCredentialOptionIcon } from "../credential-icons.ts";
import { mapCredentialOptionName } from "../credential-kinds.ts";
import { IdentityAutocomplete } from "./identity-autocomplete.tsx";
import { matchIdentities, matchKeyloom } from "./match-identities.ts";

type FieldName = "username" | "password";

interface IdentityInput {
  isShown: boolean;
  value: string;
  placeholder: string;
  endAdornment?: ReactNode;
}

interface IdentityTextFieldProps extends Record<FieldName, IdentityInput> {
  disabled: boolean;
  onChange: (name: FieldName, text: string) => void;
  onChoose: (identity: Identity) => void;
  /** Given while the user's Keyloom may be suggested. */
  keyloomName: string | undefined;
  onChooseKeyloom: () => void;
}

/**
 * Counts the hosts and groups whose own SSH or Telnet config holds this identity; one that has it
 * in both counts once. Records that merely inherit it are not counted.
 */
function countUsers({ entities }: RootState, { local_id }: Identity): number {
  return [...entities.hosts, ...entities.groups].filter(({ ssh_config, telnet_config }) =>
    [ssh_config, telnet_config].some((config) => config?.identity?.local_id === local_id),
  ).length;
}

/** The username and password fields, with the Keychain's matching identities under the focused one. */
export function IdentityTextField(props: IdentityTextFieldProps) {
  const { dispatch, getState } = useStore<RootState>();
  const listId = useId();
  // The element is kept along with the name because the list is anchored to its parent and Escape
  // blurs it.
  const [focused, setFocused] = useState<{ name: FieldName; input: HTMLElement }>();
  const [wanted, setSelected] = useState(0);
  const search = { username: props.username.value, password: props.password.value };
  const identities = useEntitySelector("identities");
  // Keyloom is offered under the user name only. Its row comes first, so the separator that the
  // list draws after it divides it from the identities.
  const keyloom = focused?.name === "username" ? matchKeyloom(props.keyloomName, search) : [];
  const matches = focused ? [...keyloom, ...matchIdentities(identities, search)] : [];
  const isOpen = matches.length > 0;
  // Typing can shorten the list below the wanted row. With wanted at 4 and 3 matches, the first
  // row is selected.
  const selected = wanted < matches.length ? wanted : 0;

  const eventProperties = focused && {
    inputFieldType: mapCredentialOptionName[focused.name],
    suggestedEntity: "Identity",
    numberOfSymbols: search[focused.name].length,
    numberOfSuggestions: matches.length,
  };
  // Reported when the list opens and again when the text changes while it is open. Moving the
  // selection reports nothing.
  useEffect(() => {
    if (isOpen) dispatch(analytics("entityAutocompleteShown", eventProperties));
  }, [isOpen, search.username, search.password]);

  const choose = (position: number) => {
    const identity = matches[position]!;
    // Keyloom has no identity record whose users could be counted, so it leaves before the usage
    // event.
    if ("keyloomName" in identity) return props.onChooseKeyloom();
    const numberOfLinkedElements = countUsers(getState(), identity);
    dispatch(
      analytics("entityAutocompleteItemPressed", { ...eventProperties, position, numberOfLinkedElements }),
    );
    props.onChoose(identity);
  };
  // The arrows wrap around: with 3 matches, up from 0 gives (0 + 3 - 1) % 3 = 2, and down from 2
  // gives 0.
  const onKeyDown = (event: KeyboardEvent) => {
    // During composition, Enter and the arrows belong to the input method. With no list open, the
    // keys keep their usual effect in the form.
    if (!isOpen || event.nativeEvent.isComposing) return;
    // The blur clears the focused field, which empties the matches and so closes the list.
    if (event.key === "Escape") focused?.input.blur();
    else if (event.key === "Enter") choose(selected);
    else if (event.key === "ArrowDown") setSelected((selected + 1) % matches.length);
    else if (event.key === "ArrowUp") setSelected((selected + matches.length - 1) % matches.length);
    else return;
    // Only the four keys handled above get here. Enter must not also submit a form, nor Escape
    // reach a handler further out.
    event.preventDefault();
    event.stopPropagation();
  };

  // Called as a function, not used as a component: a component defined here would be a new type at
  // each render, and its input would be remounted and lose the focus.
  const field = (name: FieldName) => {
    const { isShown, value, placeholder, endAdornment } = props[name];
    const hasList = isOpen && focused?.name === name;
    return (
      <HidableField visible={isShown}>
        <FormInputField
          name={name}
          type={name === "password" ? "password" : "text"}
          value={value}
          placeholder={placeholder}
          disabled={props.disabled}
          autoComplete="off"
          InputProps={{ startAdornment: createElement(mapCredentialOptionIcon[name]), endAdornment }}
          slotProps={{
            htmlInput: {
              "aria-label": mapCredentialOptionName[name],
              "aria-controls": hasList ? listId : undefined,
              "aria-activedescendant": hasList ? `${listId}-${selected}` : undefined,
              spellCheck: false,
            },
          }}
          onFocus={({ target }) => {
            setFocused({ name, input: target });
            // Each focus starts again at the first row, whatever was selected under the other
            // field.
            setSelected(0);
            dispatch(
              analytics("entityAutocompleteFieldFocused", { inputFieldType: mapCredentialOptionName[name] }),
            );
          }}
          onBlur={() => setFocused(undefined)}
          onChange={({ target }) => props.onChange(name, target.value)}
          onKeyDown={onKeyDown}
        />
      </HidableField>
    );
  };
  return (
    <>
      {field("username")}
      {field("password")}
      {isOpen && focused && (
        <IdentityAutocomplete
          key={focused.name}
          id={listId}
          anchor={focused.input.parentElement!}
          suggestions={matches}
          search={search}
          selected={selected}
          onSelect={setSelected}
          onChoose={choose}
        />
      )}
    </>
  );
}
