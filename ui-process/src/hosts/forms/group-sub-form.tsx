import { type ReactNode, useState } from "react";
import { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { SshConfig } from "#shared/records/ssh-config.ts";
import type { TelnetConfig } from "#shared/records/telnet-config.ts";
import { extractVaultConfig } from "#shared/vaults/vault-record.ts";
import { EntitySubForm, saveSubForm, useManualSaveForm } from "../../forms/index.ts";
import { useInsideEntity } from "../../kit/index.ts";
import { useGroupForm } from "./form-rules.ts";
import { GroupFormContent } from "./group-form-content.tsx";

interface GroupSubFormProps {
  /** A stored group to edit. Without it, a new one is made in the vault of the surrounding record. */
  group?: Group;
  groupName?: string;
  /** Settings of which the new group gets a copy. */
  groupConfig?: SshConfig | TelnetConfig;
  /** Shows only the rows of the settings that hold a value. */
  hideConfig?: boolean;
  /** Cards above and below the group's own. */
  before?: ReactNode;
  after?: ReactNode;
  onGroupCreated: (group: Group) => unknown;
  onClose: () => void;
}

function buildProtocolConfigs(config: SshConfig | TelnetConfig | undefined) {
  const copy = config?.clone();
  copy?.prepareForDuplicate();
  return copy?.entityName === "telnetConfig" ? { telnet_config: copy } : { ssh_config: copy };
}

/** A group's form that opens over another form and is saved by its button. */
export function GroupSubForm(props: GroupSubFormProps) {
  const owner = useInsideEntity<Host | Group>();
  const [group] = useState(
    () =>
      props.group ??
      new Group({
        label: props.groupName,
        ...extractVaultConfig(owner),
        // With another mode, the credentials that the group takes over would lie in the wrong vault.
        credentials_mode: owner.credentials_mode,
        ...buildProtocolConfigs(props.groupConfig),
      }),
  );
  const form = useGroupForm(group, useManualSaveForm);
  return (
    <EntitySubForm
      form={form}
      title={props.group ? "Group Details" : "New Group"}
      onChangeVault={null}
      onSaved={props.onGroupCreated}
      onClose={props.onClose}
    >
      {props.before}
      <GroupFormContent
        form={form}
        onDone={() => saveSubForm(form, props.onGroupCreated)}
        hideConfig={props.hideConfig}
        isSuggested={props.groupConfig !== undefined}
      />
      {props.after}
    </EntitySubForm>
  );
}
