import type { Host } from "./host.ts";
import type { PasskeyRecord, PasskeyTypeMeta, PasskeyTypeName } from "./passkey-types.ts";

/** A passkey and its state in one connection. */
export interface PasskeyEntry<Passkey extends PasskeyRecord = PasskeyRecord> {
  passkey: Passkey;
  meta?: PasskeyTypeMeta;
  /** To be offered, left out by the user, being tried, or refused by the server. */
  state: "to-use" | "unused" | "processing" | "failed";
}

/** What a connection knows of the Keyloom passkeys that it may use for one host on its way. */
export interface KeyloomConnectionContext {
  /** The passkeys that are bound to this device. */
  passkeys: PasskeyEntry[];
  /** The passkeys on security keys. */
  securityPasskeys: PasskeyEntry[];
  selectedSecurityPasskey?: PasskeyEntry;
  shouldSkipSecurityPasskeys: boolean;
  keyloomMode: string | null;
  defaultPasskeyType: PasskeyTypeName | null;
  skPasskeysEnabled: boolean;
  username?: string;
  /** Set while a security key is used to get access back. */
  recoveryFlow?: "keyloom-recovery-fido2";
}

export function emptyKeyloomConnectionContext(): KeyloomConnectionContext {
  return {
    passkeys: [],
    securityPasskeys: [],
    shouldSkipSecurityPasskeys: false,
    keyloomMode: null,
    defaultPasskeyType: null,
    skPasskeysEnabled: false,
  };
}

/** The key under which a connection keeps a host's context. It changes when an unsaved host is saved. */
export function getHostContextKey(host: Host): string {
  return host.local_id ? `id:${host.local_id}` : `addr:${host.address}:${host.getMergedSshConfig().port}`;
}

export function resolveKeyloomContext(
  contexts: ReadonlyMap<string, KeyloomConnectionContext>,
  host: Host,
): KeyloomConnectionContext {
  return contexts.get(getHostContextKey(host)) ?? emptyKeyloomConnectionContext();
}
