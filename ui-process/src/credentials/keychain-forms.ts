import type { ComponentType } from "react";
import type { Identity } from "#shared/records/identity.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import type { KeyKind } from "./credential-kinds.ts";

/** New credentials for one protocol's settings. */
export interface IdentityChange {
  identity: Identity;
  /** The record's other protocol gets the identity too. */
  saveToSecondConfig?: boolean;
}

export interface KeysFormProps {
  keyType: KeyKind;
  /** What was typed in the key field. */
  label: string;
  keysOpen: boolean;
  /** Another tab then starts with nothing but the label. */
  clearsOnTabSwitch?: boolean;
  onKeyChanged: (key: SshKey) => void;
  /** With a truthy result, the key field opens its list again. */
  onClose: (result?: unknown) => void;
}

export interface IdentitySubFormProps {
  current: Identity;
  onClose: () => void;
  onIdentityCreated: (change: IdentityChange) => void;
  showBanner?: boolean;
  disableKeyAttachment?: boolean;
}

export interface KeySubFormProps {
  onClose: () => void;
  onKeyCreated: (key: SshKey) => void;
}

/** The Keychain's forms that credential fields and pickers can open. A missing one is not offered. */
export const keychainForms: {
  KeysForm?: ComponentType<KeysFormProps>;
  IdentitySubForm?: ComponentType<IdentitySubFormProps>;
  KeySubForm?: ComponentType<KeySubFormProps>;
  MultiKeyView?: ComponentType<{ className?: string; onClose?: () => void }>;
} = {};
