import { HostReference, type HostReferenceFields } from "#shared/records/host-reference.ts";
import { areFormFieldValuesEqual, isPart, isReference } from "#shared/records/merge-edits.ts";
import { sameVault } from "#shared/records/vault.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { defaultTeamKeySelector } from "#shared/state/vaults.ts";
import { applySharingMode } from "#shared/vaults/credentials-placement.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import { type FormEntity, getStoredEntity } from "./stored-records.ts";

const credentialKinds = new Set(["identity", "sshKey", "hardwareKey"]);

/**
 * Drops what the user attached in the form and the record may no longer name: a record that was deleted meanwhile,
 * or one in another vault. What the stored copy names already is left alone.
 */
export function repairReferences(state: RootState, edited: FormEntity, base: FormEntity): object {
  const liesIn = (record: Placed | undefined, vault: Placed) =>
    record !== undefined && sameVault(record, vault, defaultTeamKeySelector(state));

  const repairHostChain = (chain: Record<string, unknown>) => {
    const hosts_chain = (chain.hosts_chain as HostReferenceFields[]).flatMap((reference) => {
      const host = hostByIdSelector(state, reference.local_id);
      return liesIn(host, edited) ? new HostReference({ ...reference, id: reference.id ?? host?.id }) : [];
    });
    return hosts_chain.length > 0 ? { ...chain, hosts_chain } : null;
  };

  const repairValue = (value: unknown, before: unknown, credentialsVault: Placed): unknown => {
    if (areFormFieldValuesEqual(value, before)) return value;
    if (isReference(value)) {
      const vault = credentialKinds.has(value.entityName) ? credentialsVault : edited;
      return liesIn(getStoredEntity(state, value), vault) ? value : null;
    }
    if (!isPart(value)) return value;
    if (value.entityName === "hostChain") return repairHostChain(value);
    // The credentials of a proxy lie in the record's own vault, whatever its mode.
    return repairFields(value, before, value.entityName === "proxy" ? edited : credentialsVault);
  };

  const repairFields = (fields: object, before: unknown, credentialsVault: Placed) =>
    Object.fromEntries(
      Object.entries(fields).map(([name, value]) => [
        name,
        repairValue(value, Object(before)[name], credentialsVault),
      ]),
    );

  return repairFields(edited, base, applySharingMode(edited));
}
