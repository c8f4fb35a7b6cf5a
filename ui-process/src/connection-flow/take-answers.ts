import type { Connection } from "#shared/connecting/connection.ts";

/**
 * Merges what a page has filled in into the connection. While hops are being connected, the page edits the last
 * hop. Only the settings are then copied: to that hop or, at the end of the chain, to the host itself, whose copy
 * there has no chain.
 */
export function takeAnswers(connection: Connection, given: Connection, hopCount: number): Connection {
  if (hopCount === 0) return given;
  const { host } = connection;
  const { ssh_config, telnet_config } = given.host;
  const answers = { ssh_config, telnet_config };
  if (given.id === connection.id) return connection.clone({ host: host.clone(answers) });
  const connectionPath = host.connectionPath.map((hop, index) =>
    index === hopCount - 1 ? hop.clone(answers) : hop,
  );
  return connection.clone({ host: host.clone({ connectionPath }) });
}
