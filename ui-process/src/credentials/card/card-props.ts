/*
 * Declares the props that the credentials card takes and passes on whole to its view of separate
 * fields.
 */
import type { ReactNode } from "react";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { MergedIdentity } from "#shared/records/merged-identity.ts";
import type { IdentityChange } from "../keychain-forms.ts";
import type { IdentityPath } from "../suggestion/identity-promo-state.ts";

export interface CredentialsCardProps {
  /** The edited host or group. */
  root: Host | Group;
  path: IdentityPath;
  /**
   * The values in effect, inherited ones included; its current part is what the root itself holds.
   */
  identity: MergedIdentity;
  disabled: boolean;
  onIdentityChange: (change: IdentityChange) => void;
  /**
   * Separate from onIdentityChange, since the mode is stored on the root and not on the identity.
   */
  onChangeCredentialsMode: (mode: CredentialsMode) => void;
  groupPromoBanner?: ReactNode;
  groupPromoIcon?: ReactNode;
}
