/*
 * Holds the settings protocols with their titles and default ports, and the two operations that
 * pick a record's config by protocol.
 */
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { EditedRecord } from "../forms/edited-record.ts";

export const protocols = ["ssh", "telnet"] as const;
export type SettingsProtocol = (typeof protocols)[number];

export const protocolTitles: Record<SettingsProtocol, string> = { ssh: "SSH", telnet: "Telnet" };
export const defaultPorts: Record<SettingsProtocol, number> = { ssh: 22, telnet: 23 };

export const mergedConfigOf = (record: Host | Group, protocol: SettingsProtocol) =>
  protocol === "ssh" ? record.getMergedSshConfig() : record.getMergedTelnetConfig();

/**
 * An empty object is enough to make the protocol present, while all its settings stay unset.
 */
export const addProtocol = (form: EditedRecord, protocol: SettingsProtocol) =>
  void form.updateFieldValues([{ fieldName: `${protocol}_config`, fieldValue: {} }]);
