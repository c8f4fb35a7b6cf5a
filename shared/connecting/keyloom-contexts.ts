import type { Host } from "../records/host.ts";
import {
  emptyKeyloomConnectionContext,
  getHostContextKey,
  type KeyloomConnectionContext,
  type PasskeyEntry,
  resolveKeyloomContext,
} from "../records/keyloom-context.ts";
import {
  type PasskeyRecord,
  type PasskeyTypeName,
  parsePasskeyToPasskeyMeta,
} from "../records/passkey-types.ts";

/** The account's data from the identity service, as far as connections need it. */
export interface KeyloomConnectionData {
  localPasskeys: Omit<PasskeyEntry, "state">[];
  securityPasskeys: PasskeyRecord[];
  defaultPasskeyType: PasskeyTypeName;
  skPasskeysEnabled: boolean;
  username: string;
}

type KeyloomContexts = ReadonlyMap<string, KeyloomConnectionContext>;

export function getHostKeyloomMode(host: Host): string | null {
  return host.getMergedSshConfig().identity.keyloom_mode;
}

export function buildKeyloomConnectionContext(
  mode: string | null,
  data: KeyloomConnectionData | null | undefined,
): KeyloomConnectionContext {
  if (!data) return emptyKeyloomConnectionContext();
  return {
    passkeys: data.localPasskeys.map((entry) => ({ ...entry, state: "to-use" })),
    securityPasskeys: data.securityPasskeys.map((passkey) => ({
      passkey,
      meta: parsePasskeyToPasskeyMeta(passkey),
      state: "to-use",
    })),
    shouldSkipSecurityPasskeys: mode !== "default" && mode !== "ECDSA-SK",
    keyloomMode: mode,
    defaultPasskeyType: data.defaultPasskeyType,
    skPasskeysEnabled: data.skPasskeysEnabled,
    username: mode ? data.username : undefined,
  };
}

/** Keeps what the user has chosen when a connection starts over. */
export function carryOverKeyloomConnectionContext(
  fresh: KeyloomConnectionContext,
  previous: KeyloomConnectionContext | undefined,
): KeyloomConnectionContext {
  if (!previous) return fresh;
  const keepStates = (entries: PasskeyEntry[], earlier: PasskeyEntry[]) =>
    entries.map((entry) => ({ ...entry, state: findByKey(earlier, entry)?.state ?? entry.state }));
  const selected = previous.selectedSecurityPasskey;
  const isSelectionKept = !selected || findByKey(fresh.securityPasskeys, selected) !== undefined;
  return {
    ...fresh,
    passkeys: keepStates(fresh.passkeys, previous.passkeys),
    securityPasskeys: keepStates(fresh.securityPasskeys, previous.securityPasskeys),
    selectedSecurityPasskey: isSelectionKept ? selected : undefined,
    recoveryFlow: isSelectionKept ? previous.recoveryFlow : undefined,
    shouldSkipSecurityPasskeys: previous.shouldSkipSecurityPasskeys,
  };
}

/** One context for every host that a connection passes through, and for the given one. */
export function buildPerHostKeyloomContexts(
  connectionPath: readonly Host[],
  data: KeyloomConnectionData | null | undefined,
  host?: Host,
): KeyloomContexts {
  const build = (hop: Host) => buildKeyloomConnectionContext(getHostKeyloomMode(hop), data);
  const contexts = new Map(connectionPath.map((hop) => [getHostContextKey(hop), build(hop)]));
  if (host && !contexts.has(getHostContextKey(host))) contexts.set(getHostContextKey(host), build(host));
  return contexts;
}

function setHostKeyloomContext(
  contexts: KeyloomContexts,
  host: Host,
  context: KeyloomConnectionContext,
): KeyloomContexts {
  return new Map(contexts).set(getHostContextKey(host), context);
}

export function updateHostKeyloomContext(
  contexts: KeyloomContexts,
  host: Host,
  changes: Partial<KeyloomConnectionContext>,
): KeyloomContexts {
  return setHostKeyloomContext(contexts, host, { ...resolveKeyloomContext(contexts, host), ...changes });
}

export function preservePerHostKeyloomContexts(
  fresh: KeyloomContexts,
  previous: KeyloomContexts | null | undefined,
): KeyloomContexts {
  if (!previous) return fresh;
  return new Map(
    [...fresh].map(([key, context]) => [key, carryOverKeyloomConnectionContext(context, previous.get(key))]),
  );
}

function findByKey(entries: PasskeyEntry[], { passkey }: PasskeyEntry): PasskeyEntry | undefined {
  return entries.find((entry) => entry.passkey.public_key === passkey.public_key);
}
