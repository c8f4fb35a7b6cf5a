import { getDetailedDeviceInfo, getDevicesInfo } from "#native/libfido2/devices.ts";
import { generate } from "#native/libfido2/generate.ts";
import { convertSkKeyInfoToSshKey } from "#native/libvellmar/key-writer.ts";
import { FIDO2_MODULE } from "#shared/channels.ts";
import { endpoints } from "#shared/endpoints.ts";
import type { Fido2Module } from "#shared/fido/devices.ts";
import type { Link } from "#shared/link/link.ts";
import type { FidoSignServer } from "./fido-sign-server.ts";

/** Lets a client find devices and make keys on them. Resolves when it has gone and its devices are free again. */
export async function serveDevices(client: Link, queue: FidoSignServer): Promise<void> {
  const gone = new AbortController();
  const asker = { id: crypto.randomUUID(), name: "Keychain" };
  let lastTurn: Promise<unknown> = Promise.resolve();
  const inTurn = <Result>(work: () => Promise<Result>) => {
    const turn = queue.inTurn(client, asker, async () => work());
    lastTurn = Promise.allSettled([lastTurn, turn]).then(() => {});
    return turn;
  };
  client.provide(FIDO2_MODULE, {
    getDevicesInfo,
    getDetailedDeviceInfo: (path) => inTurn(() => getDetailedDeviceInfo(path)),
    generate: (path, { application = endpoints.securityKeyApplication, ...options }) =>
      inTurn(() => generate(path, { ...options, application }, gone.signal)),
    convertSkKeyInfoToSshKey,
  } satisfies Fido2Module);
  await client.closed;
  gone.abort();
  await lastTurn;
}
