/*
 * Works out which credential fields are open from the values in effect and from what was opened
 * before.
 */
import { useState } from "react";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { MergedIdentity } from "#shared/records/merged-identity.ts";
import { type CredentialsState, credentialsFromIdentity, getKeyType, keyOf } from "../credential-kinds.ts";

/** Which fields of a card are open. A value opens its field, and emptying the field does not close it. */
export function useOpenCredentials(identity: MergedIdentity, mode: CredentialsMode | null) {
  const filled = credentialsFromIdentity(identity);
  const keyPath = keyOf(identity)?.entityLocalPath;
  const [kept, keep] = useState({ ...filled, keyPath });
  // A newly arrived key decides the kind; otherwise the kept kind stands.
  const open = {
    hasUsername: kept.hasUsername || filled.hasUsername,
    hasPassword: kept.hasPassword || filled.hasPassword,
    hasKeyloomMode: filled.hasKeyloomMode,
    key: getKeyType(keyPath !== kept.keyPath && filled.key ? filled : kept, mode),
    keyPath,
  };
  // Setting state while rendering makes React render again at once. The comparison ends this: the
  // next pass finds nothing changed.
  if (Object.entries(open).some(([name, value]) => value !== kept[name as keyof typeof open])) keep(open);
  return [
    open as CredentialsState,
    (change: Partial<CredentialsState>) => keep({ ...open, ...change }),
  ] as const;
}
