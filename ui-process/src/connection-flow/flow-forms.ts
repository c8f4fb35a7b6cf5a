import type { ComponentType, Ref } from "react";
import type { Host } from "#shared/records/host.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";

export interface EditHostHandle {
  /**
   * Stores what was typed without waiting for the autosave, and rejects when that fails. A host that is not stored
   * stays so, and is only given back.
   */
  save(): Promise<Host | undefined>;
}

export interface EditHostProps {
  host: Host;
  isOpened: boolean;
  onClose: () => void;
  onStartOver: () => void;
  ref: Ref<EditHostHandle>;
}

export interface NewKeyFormProps {
  onKeyCreated: (key: SshKey) => void;
  onClose: () => void;
}

/** The forms that a connection flow can open. Each feature registers its own; a missing one is not offered. */
export const flowForms: {
  editHost?: ComponentType<EditHostProps>;
  /** Stores nothing: the flow does. */
  NewKeyForm?: ComponentType<NewKeyFormProps>;
  openKeyloomProfile?: (username: string) => void;
} = {};
