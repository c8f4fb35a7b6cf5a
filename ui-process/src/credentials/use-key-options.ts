import { useMemo } from "react";
import { useEntitySelector } from "../forms/index.ts";
import { type AnyKey, getKeysOfKind, type KeyKind } from "./credential-kinds.ts";

/** The keys of one kind that the surrounding record may use. */
export function useKeyOptions(kind: KeyKind): AnyKey[] {
  const sshKeys = useEntitySelector("sshKey");
  const hardwareKeys = useEntitySelector("hardwareKey");
  return useMemo(() => getKeysOfKind(kind, sshKeys, hardwareKeys), [kind, sshKeys, hardwareKeys]);
}
