import type { Connection } from "./connection.ts";

/** Whether a connection shows its flow. It does not when there is no host to reach and nothing to ask. */
export const showsConnectionFlow = ({ protocol }: Pick<Connection, "protocol">): boolean =>
  protocol !== "local" && protocol !== "stream" && protocol !== "session-log";
