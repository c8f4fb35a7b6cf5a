import type { HardwareKey } from "#shared/records/hardware-key.ts";
import type { Identity } from "#shared/records/identity.ts";
import type { MultiKey } from "#shared/records/multi-key.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import type { PageSliderFormController } from "../../forms/index.ts";

export type KeychainEntity = SshKey | HardwareKey | Identity | MultiKey;

/** What a panel was opened with. */
export interface KeychainSliderOptions {
  /** Ties together the usage events of one flow. */
  wizardID: string;
}

export type KeychainSliderController = PageSliderFormController<KeychainEntity, KeychainSliderOptions>;

/** The MultiKey is in none of these lists: it is never moved or removed. */
export const splitByKind = (entities: readonly KeychainEntity[]) => ({
  sshKeys: entities.filter((entity) => entity.entityName === "sshKey"),
  identities: entities.filter((entity) => entity.entityName === "identity"),
  hardwareKeys: entities.filter((entity) => entity.entityName === "hardwareKey"),
});
