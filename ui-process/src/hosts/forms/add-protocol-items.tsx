import { type MenuItemRecord, PlusIcon } from "../../kit/index.ts";
import { addProtocol, protocols, protocolTitles } from "../settings/protocols.ts";
import type { EditedRecord } from "./edited-record.ts";

/** The menu entry that gives a stored record with one protocol the other one. */
export function addProtocolItems(form: EditedRecord): MenuItemRecord[] {
  const record = form.editableEntity;
  const hasAny = Boolean(record.ssh_config ?? record.telnet_config);
  return protocols.map((protocol) => ({
    name: `Add ${protocolTitles[protocol]}`,
    icon: <PlusIcon />,
    visible: !form.isDisabled && record.local_id !== null && hasAny && !record[`${protocol}_config`],
    handler: () => addProtocol(form, protocol),
  }));
}
