import { createContext, type ReactNode, useContext, useMemo, useState } from "react";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { Identity } from "#shared/records/identity.ts";
import type { IdentityPath } from "./identity-promo-state.ts";

/** An accepted identity suggestion, on its way to the identity form. */
export interface AcceptedSuggestion {
  /** The other hosts and groups that hold the same credentials, and in which settings. */
  entities: { entity: Host | Group; path: IdentityPath }[];
  identityPathName: IdentityPath;
  identity: Identity;
}

interface IdentityAutocompleteValue {
  /** The host or group whose form is open. */
  current?: Host | Group;
  suggestion?: AcceptedSuggestion;
  setSuggestion: (suggestion: AcceptedSuggestion | undefined) => void;
}

const IdentityAutocompleteContext = createContext<IdentityAutocompleteValue>({ setSuggestion() {} });
export const useIdentityAutocomplete = () => useContext(IdentityAutocompleteContext);

export function IdentityAutocompleteProvider({
  current,
  children,
}: {
  current: Host | Group;
  children: ReactNode;
}) {
  const [suggestion, setSuggestion] = useState<AcceptedSuggestion>();
  const value = useMemo(() => ({ current, suggestion, setSuggestion }), [current, suggestion]);
  return <IdentityAutocompleteContext value={value}>{children}</IdentityAutocompleteContext>;
}
