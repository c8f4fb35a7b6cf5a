import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { type TestContext, test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { HttpError, SSLVerificationError } from "#shared/errors.ts";
import { LegacyBaseCryptor } from "../encryption/legacy-cryptor.ts";
import { ApiClient, ApiEventNames, withQueryString } from "./api-client.ts";
import { GRPCResponseError, NotMigratedError } from "./gateway/gateway-errors.ts";
import { connectToCloud, startFalseGateway, startTestCloud, testDevice } from "./test-cloud.ts";

const email = "ada@example.com";
const password = "correct horse";
const device = testDevice("laptop");

async function signedUp(t: TestContext) {
  const service = await startTestCloud(t);
  const client = connectToCloud(service);
  await client.gateway.signUp({ email, password });
  return { service, ...client };
}

const failureOf = (promise: Promise<unknown>) =>
  promise.then(
    () => assert.fail("It has not failed."),
    (error) => error as HttpError,
  );

test("only a client that proves the password gets a session", async (t) => {
  const { service, api, gateway } = await signedUp(t);
  const taken = await failureOf(gateway.signUp({ email: email.toUpperCase(), password }));
  assert.deepEqual([taken.status, taken.message], [400, "User already exists."]);

  const { credentials, bulk_account } = await gateway.login({ email, password, device });
  assert.equal(bulk_account.account.email, email);
  assert.equal((await failureOf(api.bulkAccount())).status, 401);
  api.updateApiToken(credentials.token);
  assert.equal((await api.bulkAccount()).account.is_email_confirmed, false);
  assert.match((await gateway.getSecurityToken(password, credentials.token)).token, /^[\w-]{40,}$/);

  const statuses: number[] = [];
  for (let attempt = 0; attempt < 6; attempt++) {
    statuses.push((await failureOf(gateway.login({ email, password: "wrong", device }))).status);
  }
  assert.deepEqual(statuses, [401, 401, 401, 401, 401, 408]);
  assert.equal((await failureOf(gateway.login({ email, password, device }))).status, 408);

  service.setAccount(email, { schema: "v3" });
  assert.ok((await failureOf(gateway.login({ email, password, device }))) instanceof NotMigratedError);
});

test("without the password an account can only be given up", async (t) => {
  const { service, api, gateway } = await signedUp(t);
  await api.resetPassword(email);
  const { to, link } = service.readMails()[0]!;
  const page = await fetch(link!);
  assert.deepEqual([to, page.status], [email, 200]);
  await gateway.login({ email, password, device });
  // Any website in the user's browser could post this form too.
  const foreign = { method: "POST", headers: { origin: "https://example.com" } };
  assert.equal((await fetch(link!, foreign)).status, 403);
  assert.equal((await fetch(link!, { method: "POST" })).status, 200);
  assert.equal((await fetch(link!, { method: "POST" })).status, 404);
  assert.equal((await failureOf(gateway.login({ email, password, device }))).status, 401);
  await gateway.signUp({ email, password: "another horse" });
  await gateway.login({ email, password: "another horse", device });
});

test("an account of the older kind signs in with the password's hash", async (t) => {
  const { service, api } = await signedUp(t);
  service.setAccount(email, { schema: "v3" });
  const events: string[] = [];
  api.on(ApiEventNames.UNAUTHORIZED, () => events.push("unauthorized"));
  const wrong = await failureOf(api.login({ email, password: LegacyBaseCryptor.generateHash("x"), device }));
  const right = await api.login({ email, password: LegacyBaseCryptor.generateHash(password), device });
  assert.deepEqual([wrong.status, right.bulk_account.account.email, events], [401, email, []]);
});

test("each HTTP status is emitted as its program-wide event", async (t) => {
  const { service, api } = await signedUp(t);
  const events: string[] = [];
  for (const name of Object.values(ApiEventNames)) api.on(name, () => events.push(name));
  service.answerNext("bulkAccount", 403, 490, 500, "lost");
  const statuses: number[] = [];
  for (let attempt = 0; attempt < 5; attempt++) statuses.push((await failureOf(api.bulkAccount())).status);
  assert.deepEqual(statuses, [403, 490, 500, 401, 401]);
  assert.deepEqual(events, ["FORBIDDEN", "BLOCK_ACCESS", "UNAUTHORIZED", "UNAUTHORIZED"]);
  // What runs in the background reports nothing but that the session has ended.
  events.length = 0;
  service.answerNext("getInAppMessages", 403, 490);
  for (let attempt = 0; attempt < 3; attempt++) await failureOf(api.getInAppMessages());
  await failureOf(api.getRealtimeToken());
  await failureOf(api.wsSync({ last_synced: "" }, new AbortController().signal));
  assert.deepEqual(events, ["UNAUTHORIZED", "UNAUTHORIZED", "UNAUTHORIZED"]);
});

test("a service that is silent, gone or sends rubbish fails like a lost connection", async (t) => {
  const { service, api, gateway } = await signedUp(t);
  const impatient = connectToCloud(service, { silenceMs: 100 });
  service.answerNext("isEnterpriseEmail", "silence");
  assert.ok(HttpError.networkError(await failureOf(impatient.api.isEnterpriseEmail(email))));
  service.answerNext("login_v2", "silence");
  const silent = await failureOf(impatient.gateway.login({ email, password, device }));
  // On a busy machine, the limit can end the attempt before the connection stands.
  assert.match(silent.message, /closed too soon|closed before the connection was established/);

  let body = "no json";
  let status = 200;
  const server = createServer((_, response) => response.writeHead(status).end(body)).listen(0, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  const rubbish = connectToCloud({ address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` });
  assert.equal((await failureOf(rubbish.api.bulkAccount())).status, 0);
  // A proxy that refuses knows nothing of the user's session, rights and records.
  const events: string[] = [];
  for (const name of Object.values(ApiEventNames)) rubbish.api.on(name, () => events.push(name));
  for (body of ["no json", '{"message":"no Route matched"}'])
    for (status of [401, 403, 404]) assert.equal((await failureOf(rubbish.api.getAllVaults())).status, 0);
  assert.deepEqual([events, rubbish.api.addresses.contact.isAnswering], [[], false]);
  // A proxy knows what is too large for it, and the history then goes in smaller pieces.
  status = 413;
  assert.equal((await failureOf(rubbish.api.getAllVaults())).status, status);
  status = 200;
  body = `{"account":{"user_id":"7"}}`;
  assert.equal((await failureOf(rubbish.api.bulkAccount())).status, 0);

  await service.close();
  assert.equal((await failureOf(api.bulkAccount())).status, 0);
  assert.equal((await failureOf(gateway.login({ email, password, device }))).name, "SafeToLogError");
  const unverified = connectToCloud(service, { isSSLVerificationFailedCallback: async () => true });
  assert.ok((await failureOf(unverified.api.bulkAccount())) instanceof SSLVerificationError);
  assert.ok(
    (await failureOf(unverified.gateway.signUp({ email, password }))) instanceof SSLVerificationError,
  );
});

test("a service that has gone from all kept connections is asked through a new one", async (t) => {
  const used = new WeakSet<Socket>();
  const server = createServer(({ socket }, response) => {
    if (used.has(socket)) return void socket.destroy();
    used.add(socket);
    response.end("{}");
  }).listen(0, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  const { api } = connectToCloud({ address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` });
  await Promise.all([api.get("/one/"), api.get("/another/")]);
  assert.deepEqual(await api.get("/one/"), {});
});

test("logging out aborts running requests", async (t) => {
  const { service, api } = await signedUp(t);
  service.answerNext("isEnterpriseEmail", "silence");
  const failure = failureOf(api.isEnterpriseEmail(email));
  while (service.countWaiting("isEnterpriseEmail") > 0) await delay(5, undefined, { signal: t.signal });
  api.endSession();
  assert.equal((await failure).status, 0);
  assert.deepEqual(await api.isEnterpriseEmail(email), { is_enterprise: false });
});

test("a gateway that does not know the verifier cannot impersonate the service", async (t) => {
  const { service } = await signedUp(t);
  const { gateway } = connectToCloud(await startFalseGateway(t, service));
  const failure = await failureOf(gateway.login({ email, password, device }));
  assert.equal(failure.message, "Server proof is invalid");
  assert.ok(!(failure instanceof GRPCResponseError));
});

test("query strings leave out parameters without a value", () => {
  assert.equal(withQueryString("/a/", { page: 2, q: null }), "/a/?page=2");
  assert.equal(withQueryString("/a/", { q: undefined }), "/a/");
  assert.equal(ApiClient.prototype.makeAuthorizationHeader("", "device"), "DeviceToken ");
});
