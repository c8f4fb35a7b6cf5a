import type { Connection } from "#shared/connecting/connection.ts";

/** Whether the user follows a connection while it is being made: not where there is nobody to reach and nothing to ask. */
export const showsConnectionFlow = ({ protocol }: Pick<Connection, "protocol">): boolean =>
  protocol !== "local" && protocol !== "stream" && protocol !== "session-log";
