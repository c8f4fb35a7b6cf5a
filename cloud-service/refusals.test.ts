import assert from "node:assert/strict";
import { once } from "node:events";
import { request } from "node:http";
import { type TestContext, test } from "node:test";
import { ApiEndpoints, GATEWAY_PATH, SYNC_SOCKET_PATH } from "#shared/cloud/api-endpoints.ts";
import type { HttpError } from "#shared/errors.ts";
import { followLatestLink, startTeam } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { SrpHandshake } from "../background-process/src/api/gateway/srp-handshake.ts";
import { connectToCloud, startTestCloud, testDevice } from "../background-process/src/api/test-cloud.ts";
import { type CloudService, startCloudService } from "./start-cloud-service.ts";
import { askRaw, openGateway, openSocket, password, signUp, type TestUser } from "./test-client.ts";

/** What is tried, and how it must end: with a status, or with what the attempt itself gives. */
type Row = [
  what: string,
  outcome: unknown,
  attempt: (service: CloudService, t: TestContext) => Promise<unknown>,
];

const last_synced = "1970-01-01T00:00:00";
const overAnonymousLimit = "x".repeat(65 * 1024);
const anyEmail = `${ApiEndpoints.checkEmail}?email=a@example.com`;

const outcomeOf = (attempt: Promise<unknown>) =>
  attempt.catch((error) => error.status ?? Promise.reject(error));
const authorized = ({ api }: TestUser) => ({ authorization: api.makeAuthorizationHeader() });
const frame = (action: string, payload: object) => ({ action, request_id: "1", payload });

const pushRaw = (service: CloudService, user: TestUser, body: string) =>
  askRaw(service, ApiEndpoints.sync, { method: "POST", headers: authorized(user), body });

async function openSyncSocket(service: CloudService, user: TestUser) {
  const socket = await openSocket(service, SYNC_SOCKET_PATH);
  await socket.ask(frame("login", authorized(user)));
  return socket;
}

async function changePassword({ api, securityToken }: TestUser): Promise<void> {
  const { identifier, salt } = await api.getSrpSalt();
  await api.changePasswordWithSecurityToken({
    ...(await new SrpHandshake().generateVerifier({ identifier, salt, password: "another horse" })),
    srp_salt: salt,
    personal_keyset: { public_key: "", encrypted_private_key: "" },
    cryptospec: await api.regenerateSpecs(),
    security_token: await securityToken(),
  });
}

const strangers: Row[] = [
  ["an address that cannot be read", 400, (service) => askRaw(service, "//")],
  ["a socket at such an address", 400, (service) => openSocket(service, "//")],
  ["a socket that nobody serves", 404, (service) => openSocket(service, "/nothing")],
  [
    "another site's page",
    403,
    (service) => askRaw(service, anyEmail, { headers: { origin: "http://evil.example" } }),
  ],
  ["a page without an origin", 403, (service) => askRaw(service, anyEmail, { headers: { origin: "null" } })],
  [
    "a site whose name leads to this machine",
    403,
    (service) =>
      askRaw(service, anyEmail, { headers: { host: "evil.example", origin: "http://evil.example" } }),
  ],
  [
    "a socket of such a site",
    403,
    (service) =>
      openSocket(service, SYNC_SOCKET_PATH, { host: "evil.example", origin: "http://evil.example" }),
  ],
  [
    "a large request without a session",
    413,
    (service) => askRaw(service, ApiEndpoints.deviceLogin, { method: "POST", body: overAnonymousLimit }),
  ],
  [
    "a large frame at the gateway",
    "closed",
    async (service) => (await openGateway(service, "login_v2")).ask(overAnonymousLimit),
  ],
  [
    "a large frame before the log-in of a sync socket",
    "closed",
    async (service) => (await openSocket(service, SYNC_SOCKET_PATH)).ask(overAnonymousLimit),
  ],
  [
    "frames that are no messages",
    [400, 400],
    async (service) => {
      const { ask } = await openSocket(service, SYNC_SOCKET_PATH);
      return [(await ask("{")).status, (await ask("null")).status];
    },
  ],
  [
    "a push before the log-in",
    401,
    async (service) => {
      const { ask } = await openSocket(service, SYNC_SOCKET_PATH);
      return (await ask(frame("sync_diff", { last_synced }))).status;
    },
  ],
  ...Object.entries({
    "an empty address": "",
    "a name without a domain": "ada",
    "a control character in the address": "a\x1bda@example.com",
    "an overlong address": `${"a".repeat(300)}@example.com`,
  }).map(
    ([what, email]): Row => [
      `a sign-up with ${what}`,
      400,
      (service) => connectToCloud(service).gateway.signUp({ email, password }),
    ],
  ),
];

const sessions: Row[] = [
  [
    "a log-in that began before the password was changed",
    "INVALID_PROOF",
    async (service) => {
      const user = await signUp(service);
      const { ask } = await openGateway(service, "login_v2");
      const [, specs] = await ask(["initialRequest", { email: user.email, device: testDevice("thief") }]);
      await changePassword(user);
      const proof = await new SrpHandshake().generateClientProof({ ...specs, password });
      return (await ask(["finalRequest", proof]))[1].key;
    },
  ],
  [
    "a sync socket whose session has ended, though it took a large push before",
    ["sync_diff", 401],
    async (service) => {
      const user = await signUp(service);
      const { ask } = await openSyncSocket(service, user);
      const push = frame("sync_diff", {
        tag_set: [{ local_id: 1, content: overAnonymousLimit }],
        last_synced,
      });
      const before = await ask(push);
      await user.api.logout(user.api.api_token);
      return [before.action, (await ask(push)).status];
    },
  ],
  [
    "a request whose session ends while its body is under way",
    401,
    async (service) => {
      const user = await signUp(service);
      const headers = { ...authorized(user), expect: "100-continue" };
      const slow = request(service.address + ApiEndpoints.sync, { method: "POST", headers, agent: false });
      await once(slow, "continue");
      await user.api.logout(user.api.api_token);
      const [response] = await once(slow.end(JSON.stringify({ last_synced })), "response");
      return response.resume().statusCode;
    },
  ],
  [
    "another account's security token",
    400,
    async (service) => {
      const [user, other] = await Promise.all([signUp(service), signUp(service)]);
      return user.api.deleteAccount({ security_token: await other.securityToken() });
    },
  ],
  [
    "logging out another account's device",
    1,
    async (service) => {
      const [user, other] = await Promise.all([signUp(service), signUp(service)]);
      await user.api.logoutDevice((await other.api.getDevices())[0]!.id);
      return (await other.api.getDevices()).length;
    },
  ],
];

const records: Row[] = [
  [
    "reading, naming, changing and deleting another account's record",
    { read: undefined, named: 400, left: ["theirs"] },
    async (service) => {
      const [user, other] = await Promise.all([signUp(service), signUp(service)]);
      const saved = await other.api.sync({ group_set: [{ local_id: 1, content: "theirs" }], last_synced });
      const { id } = saved.group_set![0]!;
      const read = (await user.api.getDataSync({})).group_set;
      const named = await outcomeOf(user.api.sync({ host_set: [{ local_id: 1, group: id }], last_synced }));
      const updated_at = "2090-01-01T00:00:00";
      await user.api.sync({ group_set: [{ id, content: "mine", updated_at }], last_synced });
      await user.api.sync({ delete_sets: { group_set: [id] }, last_synced });
      return {
        read,
        named,
        left: (await other.api.getDataSync({})).group_set?.map(({ content }) => content),
      };
    },
  ],
  [
    "a hundred thousand invalid records, with one issue for their field",
    1,
    async (service) => {
      const body = JSON.stringify({ host_set: Array(100_000).fill(1), last_synced });
      return pushRaw(service, await signUp(service), body).catch(
        ({ responseJSON }: HttpError) => Object(responseJSON).host_set.length,
      );
    },
  ],
  [
    "more values than the memory would hold",
    413,
    async (service) => pushRaw(service, await signUp(service), `{"host_set":[${"{},".repeat(3_000_000)}{}]}`),
  ],
];

const secondFactor: Row[] = [
  [
    "another password by way of the migration, for an account that has migrated",
    "the old password holds",
    async (service) => {
      const user = await signUp(service);
      service.setAccount(user.email, { schema: "v5" });
      const { identifier, salt } = await user.api.getSrpSalt();
      const { verifier } = await new SrpHandshake().generateVerifier({ identifier, salt, password: "other" });
      await user.api.migrateToSRP({ security_token: await user.securityToken(), verifier, salt });
      return user.securityToken().then(() => "the old password holds");
    },
  ],
  [
    "a new authenticator app while one is on",
    400,
    async (service) => {
      const user = await signUp(service);
      await user.turnOnCodes();
      return user.api.registerUserTotp();
    },
  ],
  [
    "a log-in, and each change of an account that only its user may make, without the second factor",
    [487, 487, 487, 487],
    async (service) => {
      const user = await signUp(service);
      const { api, email, securityToken, logIn } = user;
      await user.turnOnCodes();
      const proof = { security_token: await securityToken() };
      return Promise.all(
        [
          logIn("second"),
          api.changeEmail({ email: `new.${email}`, ...proof }),
          api.deleteAccount(proof),
          changePassword(user),
        ].map(outcomeOf),
      );
    },
  ],
  [
    "a taken address, before a code is asked for",
    400,
    async (service) => {
      const [user, other] = await Promise.all([signUp(service), signUp(service)]);
      await user.turnOnCodes();
      return user.api.changeEmail({ email: other.email, security_token: await user.securityToken() });
    },
  ],
  [
    "the sixth wrong code, though the password was proven before each",
    [487, 487, 487, 487, 487, 408],
    async (service) => {
      const user = await signUp(service);
      await user.turnOnCodes();
      const statuses: unknown[] = [];
      while (statuses.length < 6) {
        const guess = { security_token: await user.securityToken(), otp_token: "wrong" };
        statuses.push(await outcomeOf(user.api.disableTwoFactorAuth(guess)));
      }
      return statuses;
    },
  ],
  [
    "a second log-in with one code, however it is spaced",
    487,
    async (service) => {
      const user = await signUp(service);
      const code = (await user.turnOnCodes())();
      await user.logIn("second", code).catch(() => assert.fail("The first log-in was refused."));
      return user.logIn("thief", `${code.slice(0, 3)} ${code.slice(3)}`);
    },
  ],
];

const guesses: Row[] = [
  [
    "the right password after a stranger's five wrong ones, but not from a device that is signed in",
    [401, 401, 401, 401, 401, 408, "proven"],
    async (service) => {
      const user = await signUp(service);
      const { gateway } = connectToCloud(service);
      const logIn = (guess: string) =>
        gateway.login({ email: user.email, password: guess, device: testDevice("stranger") });
      const statuses: unknown[] = [];
      while (statuses.length < 5) statuses.push(await outcomeOf(logIn("wrong")));
      return [...statuses, await outcomeOf(logIn(password)), await user.securityToken().then(() => "proven")];
    },
  ],
  [
    "the sixth password that somebody tries at a signed-in device",
    408,
    async (service) => {
      const { api, gateway } = await signUp(service);
      const prove = (guess: string) => gateway.getSecurityToken(guess, api.api_token);
      for (let tries = 0; tries < 5; tries++) await outcomeOf(prove("wrong"));
      return prove(password);
    },
  ],
];

const teams: Row[] = [
  [
    "a colleague's address that somebody who waits for access has not confirmed",
    { seen: "eve@evil.example", own: ["cfo@example.com", false], confirmed: "cfo@example.com", former: 401 },
    async (service, t) => {
      const { owner, addWaiting } = await startTeam(t, service, "trusting");
      const eve = await addWaiting("eve@evil.example");
      const seenByOwner = async () => (await owner.facade.api.getTeamMembers()).results[0]!.email;
      const { api } = eve.facade;
      const { token } = await eve.facade.getSecurityToken(password);
      await api.changeEmail({ email: "cfo@example.com", security_token: token });
      const seen = await seenByOwner();
      const { email, is_email_confirmed } = (await api.bulkAccount()).account;
      const logIn = (address: string) =>
        connectToCloud(service).gateway.login({ email: address, password, device: testDevice(address) });
      for (const address of ["eve@evil.example", "cfo@example.com"]) await logIn(address);
      await api.confirmEmail();
      await followLatestLink(service, "cfo@example.com");
      const former = await outcomeOf(logIn("eve@evil.example"));
      return { seen, own: [email, is_email_confirmed], confirmed: await seenByOwner(), former };
    },
  ],
  [
    "a flood of invitations, from one team and from another",
    [429, 429, 1],
    async (service, t) => {
      const email = "victim@elsewhere.example";
      const [one, other] = [await startTeam(t, service, "flooding"), await startTeam(t, service, "helping")];
      const invite = ({ owner }: typeof one) => owner.facade.api.inviteTeamMember({ email, role: "Editor" });
      const { id } = await invite(one);
      const again = await outcomeOf(one.owner.facade.api.resendTeamInvite(id));
      return [
        again,
        await outcomeOf(invite(other)),
        service.readMails().filter(({ to }) => to === email).length,
      ];
    },
  ],
];

const mails: Row[] = [
  [
    "a reset link that went to a former address",
    404,
    async (service) => {
      const { api, email, securityToken } = await signUp(service);
      await api.resetPassword(email);
      const { link } = service.readMails()[0]!;
      await api.changeEmail({ email: `new.${email}`, security_token: await securityToken() });
      return (await fetch(link!, { method: "POST" })).status;
    },
  ],
  [
    "a flood of reset mails",
    [429, 1],
    async (service) => {
      const { api, email } = await signUp(service);
      await api.resetPassword(email);
      const again = await outcomeOf(api.resetPassword(email.toUpperCase()));
      return [again, service.readMails().filter(({ to }) => to === email).length];
    },
  ],
  [
    "the right mailed code after five wrong ones",
    400,
    async (service) => {
      const { api } = connectToCloud(service);
      const email = "newcomer@example.com";
      await api.sendEmailCode(email);
      const code = /\d{8}/.exec(service.readMails()[0]!.text)![0];
      for (let guess = 0; guess < 5; guess++) await outcomeOf(api.checkEmailCode(email, "wrong"));
      return api.checkEmailCode(email, code);
    },
  ],
];

test("the service refuses, and goes on serving after", async (t) => {
  const service = await startTestCloud(t);
  for (const [what, outcome, attempt] of [
    ...strangers,
    ...sessions,
    ...records,
    ...secondFactor,
    ...guesses,
    ...teams,
    ...mails,
  ]) {
    await t.test(what, async () => {
      assert.deepEqual(await outcomeOf(attempt(service, t)), outcome);
      await askRaw(service, anyEmail);
    });
  }
});

test("a failure of the service's own is logged and answered, over REST and on a socket", async (t) => {
  const service = await startTestCloud(t);
  const user = await signUp(service);
  const log = t.mock.method(console, "error", () => {});
  // It can be read, but is too deep to be written again.
  const push = `{"tag_set":[{"local_id":1,"a":${"[".repeat(200_000)}${"]".repeat(200_000)}}],"last_synced":""}`;
  assert.equal(await outcomeOf(pushRaw(service, user, push)), 500);
  const { ask } = await openSyncSocket(service, user);
  assert.equal((await ask(`{"action":"sync_diff","request_id":"1","payload":${push}}`)).status, 500);
  assert.equal(log.mock.callCount(), 2);
});

async function startBehindProxy(t: TestContext) {
  const service = await startCloudService({
    folder: temporaryFolder(t),
    publicAddress: "https://cloud.example",
  });
  t.after(() => service.close());
  return service;
}

test("wrong passwords lock out the network that they come from, and none other", async (t) => {
  const service = await startBehindProxy(t);
  const { email } = await signUp(service);
  const logInFrom = async (address: string, guess = password) => {
    const headers = { "x-forwarded-for": `192.0.2.99, ${address}` };
    const { ask } = await openSocket(service, `${GATEWAY_PATH}login_v2`, headers);
    const [, specs] = await ask(["initialRequest", { email, device: testDevice(address) }]);
    const proof = await new SrpHandshake().generateClientProof({ ...specs, password: guess });
    const [event, { key }] = await ask(["finalRequest", proof]);
    return key ?? event;
  };
  const ofOneClient = [
    "2001:db8::1",
    "2001:db8::2",
    "2001:0db8:0:0:ffff::",
    "2001:db8::3:4:5:6",
    "2001:DB8::",
  ];
  for (const address of ofOneClient) assert.equal(await logInFrom(address, "wrong"), "INVALID_PROOF");
  assert.equal(await logInFrom("2001:db8::7"), "UNAUTHENTICATED");
  for (const address of ["2001:db8:0:1::1", "192.0.2.1"])
    assert.equal(await logInFrom(address), "finalResponse");
});

test("behind a proxy the service answers under its public address", async (t) => {
  const service = await startBehindProxy(t);
  await askRaw(service, anyEmail, { headers: { host: "cloud.example", origin: "https://cloud.example" } });
  await askRaw(service, anyEmail, { headers: { origin: "https://cloud.example" } });
  assert.equal(await outcomeOf(askRaw(service, anyEmail, { headers: { host: "evil.example" } })), 403);
});
