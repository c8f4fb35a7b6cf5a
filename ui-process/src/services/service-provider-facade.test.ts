/*
 * Checks which password reaches the wrapped provider for a jump host. The fake provider connects
 * to nothing and only notes the password of the first host in the path it is given.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Connection } from "#shared/connecting/connection.ts";
import type { ServiceProvider } from "#shared/connecting/service-provider.ts";
import { withConnectionPath } from "#shared/records/connection-path.ts";
import { Host } from "#shared/records/host.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { ServiceProviderFacade } from "./service-provider-facade.ts";

test("a jump host's password is the saved one, or what the user has typed", async (t) => {
  useTestEnvironment(t);
  const gateWith = (password: string) =>
    new Host({
      local_id: 1,
      address: "gate",
      ssh_config: { identity: { username: "me", password } },
    } as never);
  const host = new Host({
    address: "server",
    ssh_config: { host_chain: { hosts_chain: [{ local_id: 1 }] } },
  } as never);
  const sent: (string | undefined)[] = [];
  const provider = {
    exec: async ({ host }: Connection) =>
      void sent.push(host.connectionPath[0]?.getMergedSshConfig().identity.password),
  } as unknown as ServiceProvider;
  const facade = new ServiceProviderFacade(provider, () => [gateWith("saved")]);
  // The first host has no path yet, so the facade looks up local_id 1 and finds "saved". The
  // second brings its path along; resolving it again would replace "typed" with "saved".
  for (const each of [host, withConnectionPath(host, [gateWith("typed")])])
    await facade.exec(new Connection({ protocol: "ssh", host: each }), "true");
  assert.deepEqual(sent, ["saved", "typed"]);
});
