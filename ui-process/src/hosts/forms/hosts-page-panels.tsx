import { useEffect } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { getCloudServiceByConfig } from "#shared/analytics/cloud.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { EntityFormPanel } from "../../forms/index.ts";
import { type MenuItemRecord, TrashIcon } from "../../kit/index.ts";
import { useCollaborateItem } from "../../team/use-collaborate-item.tsx";
import { pullFromCloudItem } from "../cloud/pull-from-cloud-item.tsx";
import { removeHostsAndGroups } from "../host-commands.ts";
import { addProtocolItems } from "./add-protocol-items.tsx";
import { changeGroupVault, usePageGroupForm, usePageHostForm } from "./form-rules.ts";
import { GroupFormContent } from "./group-form-content.tsx";
import { HostFormPanel, type HostFormPanelProps } from "./host-form-panel.tsx";

export function HostsPageHostPanel(props: Omit<HostFormPanelProps, "form">) {
  return <HostFormPanel {...props} form={usePageHostForm()} isOnHostsPage />;
}

export function HostsPageGroupPanel({ onClose }: { onClose: () => unknown }) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const form = usePageGroupForm();
  const group = form.editableEntity;
  useEffect(() => {
    dispatch(
      analytics("groupSettingsOpened", {
        isSshConfigEnabled: toYesOrNo(group.ssh_config),
        isTelnetConfigEnabled: toYesOrNo(group.telnet_config),
        cloudIntegration: group.cloud_config && getCloudServiceByConfig(group.cloud_config),
      }),
    );
  }, []);

  const collaborateItem = useCollaborateItem();
  const menuItems: MenuItemRecord[] = [
    pullFromCloudItem(dispatch, form.baseEntity, !form.isDisabled),
    ...addProtocolItems(form),
    {
      ...collaborateItem({ entitiesToShare: { groups: [group] }, entryPointForAnalytics: "Edit Group" }),
      disabled: !form.isSaved,
    },
    {
      name: "Remove",
      icon: <TrashIcon color="var(--universal-danger)" />,
      visible: group.local_id !== null && !form.isDisabled,
      disabled: !form.isSaved,
      handler: () => void removeHostsAndGroups(runner, { hosts: [], groups: [form.baseEntity] }, onClose),
    },
  ];
  return (
    <EntityFormPanel
      form={form}
      title={group.local_id === null ? "New Group" : "Group Details"}
      menuItems={menuItems}
      onChangeVault={(target) => changeGroupVault(form, target)}
      onClose={onClose}
    >
      <GroupFormContent form={form} isOnHostsPage onDone={onClose} />
    </EntityFormPanel>
  );
}
