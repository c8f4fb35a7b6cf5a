import { useState } from "react";
import { useStore } from "react-redux";
import { Host } from "#shared/records/host.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { applyChangeVault } from "#shared/vaults/credentials-placement.ts";
import { extractVaultConfig, type Placed } from "#shared/vaults/vault-record.ts";
import { EntitySubForm, useManualSaveForm } from "../../forms/index.ts";
import { useMaybeInsideEntity } from "../../kit/index.ts";
import { placeNewHost } from "../new-records.ts";
import { changeHostVault, useHostForm } from "./form-rules.ts";
import { HostFormContent } from "./host-form-content.tsx";

interface HostSubFormProps {
  /** A host to edit instead of a new one. */
  defaultHost?: Host;
  /** The user chooses the vault. Otherwise the host goes into the vault of the surrounding record. */
  isRoot?: boolean;
  onHostCreated: (host: Host) => unknown;
  onClose: () => void;
}

/** A host's form that opens over another form and is saved by its button. */
export function HostSubForm({ defaultHost, isRoot, onHostCreated, onClose }: HostSubFormProps) {
  const store = useStore<RootState>();
  const inside = useMaybeInsideEntity<Placed>();
  const fixedPlace = isRoot ? undefined : inside;
  const [newHost] = useState(() => {
    const host = placeNewHost(store.getState(), {});
    return fixedPlace
      ? new Host({ ...host, ...applyChangeVault(host, extractVaultConfig(fixedPlace)) })
      : host;
  });
  const form = useHostForm(defaultHost ?? newHost, useManualSaveForm);
  return (
    <EntitySubForm
      form={form}
      title={form.originalEntity.local_id === null ? "New Host" : "Edit Host"}
      onChangeVault={fixedPlace ? null : (target) => changeHostVault(form, target)}
      onSaved={onHostCreated}
      onClose={onClose}
    >
      <HostFormContent form={form} isSubForm />
    </EntitySubForm>
  );
}
