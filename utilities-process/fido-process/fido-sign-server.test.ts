import assert from "node:assert/strict";
import { test } from "node:test";
import { connectedLinks } from "#testing/connected-links.ts";
import { makeSoftwareSecurityKey } from "#testing/software-security-key.ts";
import { FidoSignServer } from "./fido-sign-server.ts";

test("nobody is asked to touch the key for a client that has gone", async () => {
  const { keyHandle, publicKey } = makeSoftwareSecurityKey();
  const touch = Promise.withResolvers<void>();
  const signed: string[] = [];
  const server = new FidoSignServer(async ({ application }) => {
    signed.push(application);
    await touch.promise;
    return { data: new Uint8Array() };
  });
  const ask = async (id: string) => {
    const [client, served] = connectedLinks();
    const gone = server.serve(served);
    const answered = new Promise((resolve) => client.on("resolve", resolve));
    const queued = new Promise((resolve) => served.on("sign", resolve));
    const info = { keyHandle, publicKey, data: Buffer.from("data"), application: id, flags: 1, pin: "" };
    client.emit("sign", { id, name: id, info });
    await queued;
    return { client, gone, answered };
  };

  await ask("first");
  const leaving = await ask("leaving");
  const last = await ask("last");
  leaving.client.close();
  await leaving.gone;
  touch.resolve();
  await last.answered;
  assert.deepEqual(signed, ["first", "last"]);
});
