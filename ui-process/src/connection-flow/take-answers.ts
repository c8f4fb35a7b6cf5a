import type { Connection } from "#shared/connecting/connection.ts";

/**
 * The connection with what a page has filled in. Once hops are being connected the page works on the last of them: then
 * only the settings are taken over, by that hop or, at the end of the chain, by the host itself, whose copy there knows
 * no way through others.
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
