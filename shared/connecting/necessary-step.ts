import type { Connection } from "./connection.ts";

/** A question that must be answered before anything is dialled. */
type NecessaryStep = "protocol" | "serialOptions" | "multikeySunsetNotice" | "identity";

/**
 * The first thing that a connection lacks. With `disableLocalSteps` the caller asks for missing fields itself, so
 * only the notice remains.
 */
export function getNecessaryConnectionStep(
  connection: Connection,
  { disableLocalSteps = false } = {},
): NecessaryStep | null {
  const { protocol, serialOptions, host, multikeySunsetAcknowledged } = connection;
  if (!disableLocalSteps) {
    if (!protocol) return "protocol";
    if (protocol === "serial" && !serialOptions) return "serialOptions";
  }
  if (host.credentials_mode === "multikey" && !multikeySunsetAcknowledged) return "multikeySunsetNotice";
  return !disableLocalSteps && connection.isHostMissingNecessaryFields() ? "identity" : null;
}
