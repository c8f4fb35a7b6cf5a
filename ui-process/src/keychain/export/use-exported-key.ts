/*
 * Turns a key into a function that builds the export script for a given place on the host, or into
 * the message to show when there is no public key to export. The hook runs prepare for each new
 * key; prepare fetches the team's keys for a MultiKey, and otherwise gets one public key from
 * findPublicKey. The script text and target come in only when the builder is called, so typing in
 * the form does not repeat the fetch or the derivation.
 */
import { useEffect, useState } from "react";
import { useStore } from "react-redux";
import type { DerivedPublicKey } from "#native/libvellmar/public-key.ts";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import { KEYS_MODULE } from "#shared/channels.ts";
import type { HardwareKey } from "#shared/records/hardware-key.ts";
import type { MultiKeyFields } from "#shared/records/multi-key.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { fetchAuthorizedKeys, KEYS_NOT_FETCHED } from "../multikey/authorized-keys.ts";
import {
  type ExportTarget,
  prepareKeyExportScript,
  prepareMultikeyExportScript,
  toKeyLine,
} from "./export-scripts.ts";

export type ExportedKey = SshKey | HardwareKey | MultiKeyFields;

type Prepared =
  | { status: "loading" }
  | { status: "failed"; errorMessage: string }
  | { status: "ready"; buildScript: (script: string, target: ExportTarget) => string };

const WRONG_FORMAT =
  "Unable to export the public key. Please make sure that your key has the correct format.";

/** Finds what goes into the host's file for a key, and anew whenever the key changes. */
export function useExportedKey(key: ExportedKey): Prepared {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const [prepared, setPrepared] = useState<Prepared>({ status: "loading" });
  useEffect(() => {
    // An answer for an earlier key may arrive after the key has changed; the cleanup has then set
    // this to false, and the late result is dropped.
    let isCurrent = true;
    void prepare(key, store, runner).then((result) => isCurrent && setPrepared(result));
    return () => {
      isCurrent = false;
    };
  }, [key, store, runner]);
  return prepared;
}

async function prepare(
  key: ExportedKey,
  store: { getState(): RootState },
  runner: WorkflowRunner,
): Promise<Prepared> {
  if (key.entityName === "multikey") {
    const { text } = await fetchAuthorizedKeys(store, runner);
    // Undefined means that the keys could not be fetched, while empty text means that they were
    // and there are none.
    if (text === undefined) return { status: "failed", errorMessage: KEYS_NOT_FETCHED };
    if (text === "") return { status: "failed", errorMessage: "No device of the team has a key yet." };
    // The script passed in is ignored, as a MultiKey has a script of its own.
    return { status: "ready", buildScript: (_, target) => prepareMultikeyExportScript(target, text) };
  }
  const derived = await findPublicKey(key);
  if (!derived) return { status: "failed", errorMessage: WRONG_FORMAT };
  return {
    status: "ready",
    buildScript: (script, target) => prepareKeyExportScript(script, target, { ...derived, label: key.label }),
  };
}

async function findPublicKey(key: SshKey | HardwareKey): Promise<DerivedPublicKey | undefined> {
  // A record's own public key is free text, which need not belong to its private key.
  if (key.entityName === "sshKey")
    return loadFromBridge(KEYS_MODULE).derivePublicKey(key.private_key, key.passphrase);
  // Text that toKeyLine cannot turn into a key line ends as WRONG_FORMAT in prepare.
  const publicKey = toKeyLine(key.public_key);
  return publicKey ? { publicKey, signsWithoutTouch: false } : undefined;
}
