import { Connection, type ConnectionInit } from "#shared/connecting/connection.ts";
import { createTerminalObject, type TerminalRecord } from "#shared/state/terminal-record.ts";
import { colorSchemes } from "#shared/terminal/color-schemes.ts";

/** The record of a terminal, as the state gets it when a connection is opened. */
export function terminalRecord(
  id: string,
  changes: Partial<TerminalRecord> = {},
  connection: ConnectionInit = { protocol: "local" },
): TerminalRecord {
  const scheme = colorSchemes.getAutoScheme(true);
  const record = createTerminalObject(id, id, 3, scheme, new Connection({ id: `of ${id}`, ...connection }));
  return { ...record, isActive: false, ...changes };
}
