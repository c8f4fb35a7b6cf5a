import assert from "node:assert/strict";
import { createHash, randomBytes } from "node:crypto";
import { test } from "node:test";
import { makeVerifier, SRP_SALT_BYTES, SrpClient, SrpServerSession } from "./srp.ts";

const salt = randomBytes(SRP_SALT_BYTES);
const enrolled = { identifier: "i", password: "päss wörd", salt };

async function exchange(typed: string) {
  const verifier = (await SrpClient.create(enrolled)).generateVerifier();
  const client = (await SrpClient.create({ ...enrolled, password: typed })).session;
  const server = new SrpServerSession({ ...enrolled, verifier });
  assert.ok(client.agreeServerPublicValue(server.getPublicValue()));
  return {
    client,
    server,
    proof: server.answerClientProof(client.getPublicValue(), client.generateProof()!),
  };
}

test("both sides prove the password and get the same key", async () => {
  const { client, server, proof } = await exchange(enrolled.password);
  assert.ok(client.validateServerProof(proof!));
  const key = client.getSaltedSecretKey(salt);
  assert.equal(key?.length, 32);
  assert.deepEqual(key, server.getSaltedSecretKey(salt));
  assert.notDeepEqual(key, client.getSaltedSecretKey(randomBytes(16)));
});

test("a wrong password gets no proof and no key", async () => {
  const { client, server, proof } = await exchange("pass word");
  assert.equal(proof, undefined);
  assert.equal(server.getSaltedSecretKey(salt), undefined);
  assert.equal(client.validateServerProof(randomBytes(32)), false);
});

test("public values that would reveal the secret are refused", async () => {
  const client = await SrpClient.create(enrolled);
  const verifier = client.generateVerifier();
  const server = new SrpServerSession({ ...enrolled, verifier });
  assert.equal(client.session.agreeServerPublicValue(new Uint8Array(384)), false);
  // A client that sends zero knows the secret: it is zero as well.
  assert.equal(server.answerClientProof(new Uint8Array(384), randomBytes(32)), undefined);
});

test("the verifier can be made of the password's hash", async () => {
  const hash = createHash("sha256").update(enrolled.password).digest("hex");
  const verifier = (await SrpClient.create(enrolled)).generateVerifier();
  assert.deepEqual(new Uint8Array(await makeVerifier(hash, salt)), new Uint8Array(verifier));
});
