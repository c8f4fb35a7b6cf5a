import type { Identity } from "#shared/records/identity.ts";

export interface IdentitySearch {
  username: string;
  password: string;
}

/**
 * The identity of exactly the typed name comes first, since Enter takes that one. A password must match whole: matching
 * a part of it would let a viewer guess it letter by letter.
 */
export function matchIdentities(identities: readonly Identity[], search: IdentitySearch): Identity[] {
  const name = search.username.toLowerCase();
  const isNamed = ({ label, username }: Identity) => (label || username)?.toLowerCase() === name;
  return identities
    .filter(
      ({ label, username, password }) =>
        (label.toLowerCase().includes(name) || username?.toLowerCase().includes(name)) &&
        (search.password === "" || search.password === password),
    )
    .sort((one, other) => Number(isNamed(other)) - Number(isNamed(one)));
}

/** The suggestion to log in with the user's Keyloom. */
export interface KeyloomSuggestion {
  keyloomName: string;
}

export const matchKeyloom = (keyloomName: string | undefined, search: IdentitySearch): KeyloomSuggestion[] =>
  keyloomName?.includes(search.username.toLowerCase()) ? [{ keyloomName }] : [];
