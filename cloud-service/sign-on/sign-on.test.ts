/*
 * Tests signing in through identity providers from end to end: a service with test providers is
 * started, `visit` walks through the pages as a browser would, and the ticket it finds is then
 * used through the program's own interfaces. A second, read-only connection to the database shows
 * what was stored. The subtests share one service and its accounts, and so depend on their order:
 * the first expects that no ticket exists yet, and the last overwrites the provider settings.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { SIGN_ON_MS } from "#shared/cloud/sign-on.ts";
import { followLatestLink } from "#testing/team.ts";
import { connectToCloud, testDevice } from "../../background-process/src/api/test-cloud.ts";
import { LegacyBaseCryptor } from "../../background-process/src/encryption/legacy-cryptor.ts";
import { password, signUp } from "../test-client.ts";
import { startCloudWithProviders } from "./test-providers.ts";

/** Goes through a provider as a browser does. Gives the last page, and the ticket if it has one. */
async function visit(start: string, email: string, changeCallback = (address: string) => address) {
  // `fetch` keeps no cookies, and the providers need theirs from one step to the next.
  const cookies = new Map<string, string>();
  // Follows redirects by hand until an answer has no `location`, which makes it the last page.
  for (let address = start; ; ) {
    // Such an address is the test provider's log-in form; posting an email there decides who the
    // user is.
    const isLogIn = address.includes("/interaction/");
    // `changeCallback` acts just before the browser returns to the service, so a test can alter
    // the address or the clock at that moment.
    const response = await fetch(address.includes("/callback") ? changeCallback(address) : address, {
      redirect: "manual",
      headers: { cookie: [...cookies.values()].join("; ") },
      ...(isLogIn && { method: "POST", body: new URLSearchParams({ email }) }),
    });
    // Keeps `name=value` under its name and drops the attributes, so a newer cookie replaces the
    // older one.
    for (const cookie of response.headers.getSetCookie())
      cookies.set(cookie.split("=")[0]!, cookie.split(";")[0]!);
    const next = response.headers.get("location");
    const page = await response.text();
    // Matches both `firebaseToken=` and `accessToken=`. The match ends at the escaped `&`, so
    // `firebaseToken=abc&#38;requestId=r` gives `abc`.
    if (!next) return { page, address, ticket: /Token=([\w-]+)/.exec(page)?.[1] };
    // A `location` may be relative, and is then resolved against the page it came from.
    address = new URL(next, address).href;
  }
}

test("a sign-on names a user and never replaces the password", async (t) => {
  const service = await startCloudWithProviders(t);
  const { api, gateway } = connectToCloud(service);
  const database = new DatabaseSync(join(service.folder, "cloud.sqlite"), { readOnly: true });
  t.after(() => database.close());
  const count = (table: string) => database.prepare(`SELECT * FROM ${table}`).all().length;
  const google = `${service.address}/account/sso?provider=google&requestId=r`;
  const enterprise = (email: string) =>
    `${service.address}/account/enterprise-domain?email=${email}&request=r`;
  // Fills in what a log-in needs; `fields` come last and so replace a default, such as the
  // password.
  const logIn = (fields: object) =>
    gateway.login({ email: "", password, device: testDevice("one"), ...fields });
  // Ann is the one account in the company's domain. Bob, used below, shares the domain but never
  // signs up.
  await gateway.signUp({ email: "ann@corp.example", password });
  const other = await signUp(service);

  await t.test("no ticket is issued to", async (t) => {
    // Turns `state=abc` into `state=xabc`, a state under which no attempt is stored.
    const changeState = (address: string) => address.replace("state=", "state=x");
    // Each case holds the text expected on the last page, then the arguments for `visit`. The last
    // three end on a page of the service itself, before any provider asks for a log-in.
    const cases = {
      "a changed state": [/unknown or too old/, google, other.email, changeState],
      "an unverified address": [/has not verified/, google, "unverified@example.com"],
      "an enterprise that vouches for a foreign domain": [
        /does not belong/,
        enterprise("ann@corp.example"),
        other.email,
      ],
      "a colleague without an account": [
        /Sign up with your email first/,
        enterprise("ann@corp.example"),
        "bob@corp.example",
      ],
      "an address without an account": [/Sign up with your email first/, enterprise("bob@corp.example"), ""],
      "markup in the address": [/value="&#34;&#62;&#60;b&#62;"/, enterprise('"><b>'), ""],
      "an unknown provider": [/offer that sign-in/, google.replace("google", "enterprises"), ""],
    } as Record<string, [RegExp, ...Parameters<typeof visit>]>;
    for (const [name, [said, ...way]] of Object.entries(cases)) {
      await t.test(name, async () => {
        assert.match((await visit(...way)).page, said);
        // Counts the whole table, so this holds only while no earlier subtest has been given a
        // ticket.
        assert.equal(count("sign_on_tickets"), 0);
      });
    }
  });

  await t.test("only an address with an account is sent to its enterprise", async () => {
    const addresses = ["ann@CORP.example", "bob@corp.example", other.email];
    // The capitals in the first address show that the domain is compared without regard to case.
    const answers = await Promise.all(addresses.map((email) => api.isEnterpriseEmail(email)));
    assert.deepEqual(
      answers.map(({ is_enterprise }) => is_enterprise),
      [true, false, false],
    );
  });

  await t.test(
    "an identity is linked only once password and code are proven, and its ticket is then spent",
    async () => {
      const currentCode = await other.turnOnCodes();
      // `address` is the callback with its query as the browser last fetched it. Opening it again
      // must fail, because the state was removed at the first use.
      const { ticket: firebase_token, address } = await visit(google, other.email);
      assert.match((await visit(address, "")).page, /unknown or too old/);
      assert.equal((await api.detectSsoAction({ firebase_token })).action, "link");
      // The ticket must not be readable in the database; `stringify` searches all columns at once.
      assert.doesNotMatch(
        JSON.stringify(database.prepare("SELECT * FROM sign_on_tickets").all()),
        new RegExp(firebase_token!),
      );
      // The same log-in through the REST interface, which takes a hash of the password instead of
      // the password.
      const byRest = (typed: string) =>
        api.login({
          email: "",
          password: LegacyBaseCryptor.generateHash(typed),
          device: testDevice("one"),
          firebase_token,
        });
      // A wrong password gives 401, and the right one without a code 487. None of these attempts
      // may spend the ticket or link the identity, since the same ticket has to succeed further
      // down.
      await assert.rejects(logIn({ firebase_token, password: "wrong" }), { status: 401 });
      await assert.rejects(byRest("wrong"), { status: 401 });
      await assert.rejects(logIn({ firebase_token }), { status: 487 });
      await assert.rejects(byRest(password), { status: 487 });
      // Presented as a company's ticket, it is refused, although it is still good as a provider's.
      await assert.rejects(logIn({ domain_sso_token: firebase_token }), { message: /expired/ });
      assert.equal(count("sign_on_identities"), 0);

      // With password and code both proven, the identity is linked and the ticket used up, so the
      // next attempt with it fails.
      const { bulk_account } = await logIn({ firebase_token, authy_token: currentCode() });
      assert.equal(bulk_account.account.has_sso, true);
      await assert.rejects(logIn({ firebase_token }), { message: /expired/ });
      // The same identity now leads to "login", where it led to "link" before.
      const again = await visit(google, other.email);
      assert.equal((await api.detectSsoAction({ firebase_token: again.ticket })).action, "login");
    },
  );

  await t.test("an enterprise's ticket passes for no other provider's", async () => {
    const { ticket: firebase_token } = await visit(enterprise("ann@corp.example"), "ann@corp.example");
    // A real company ticket, but in the field for the other providers: neither the lookup nor the
    // sign-up accepts it.
    await assert.rejects(api.detectSsoAction({ firebase_token }), { status: 400 });
    await assert.rejects(gateway.signUp({ email: "", password, firebase_token }), {
      message: "Invalid SSO token",
    });
  });

  await t.test("a ticket opens its own account only, whatever address comes with it", async () => {
    const { ticket: firebase_token } = await visit(google, "stranger@example.com");
    // Ann's address and password are right here, yet the ticket names a stranger, and the ticket
    // decides.
    await assert.rejects(logIn({ firebase_token, email: "ann@corp.example" }), { status: 401 });
  });

  await t.test("after a reset, its user can sign up again with the provider", async () => {
    const user = await signUp(service);
    const signOn = async () => (await visit(google, user.email)).ticket!;
    // Links the identity first, so that the reset has a link to undo.
    await logIn({ firebase_token: await signOn() });
    await user.api.resetPassword(user.email);
    await followLatestLink(service, user.email);
    // "sign-up" shows that the old link is gone; had it survived, the answer would be "login".
    const action = await api.detectSsoAction({ firebase_token: await signOn() });
    assert.deepEqual([action.action, action.email], ["sign-up", user.email]);
  });

  await t.test("a user who comes back from the provider too late gets no ticket", async (t) => {
    const { page } = await visit(google, other.email, (address) => {
      // The attempt was begun at the real time and expires `SIGN_ON_MS` later, so one millisecond
      // more is too late. Only `Date` is mocked, so network and timers go on as usual.
      t.mock.timers.enable({ apis: ["Date"], now: Date.now() + SIGN_ON_MS + 1 });
      return address;
    });
    assert.match(page, /unknown or too old/);
  });

  await t.test("an old ticket makes no account and opens none", async (t) => {
    const { ticket: firebase_token } = await visit(google, "new@example.com");
    const { ticket: domain_sso_token } = await visit(enterprise("ann@corp.example"), "ann@corp.example");
    // Shows that the ticket is good before the clock moves, so the refusals below are due to its
    // age alone.
    assert.equal((await api.detectSsoAction({ firebase_token })).action, "sign-up");
    t.mock.timers.enable({ apis: ["Date"], now: Date.now() + SIGN_ON_MS + 1 });
    await assert.rejects(api.detectSsoAction({ firebase_token }), { status: 400 });
    await assert.rejects(gateway.signUp({ email: "", password, firebase_token }), {
      message: "Invalid SSO token",
    });
    await assert.rejects(logIn({ domain_sso_token }), { message: /expired/ });
    // Three sign-ups have succeeded so far: Ann, `other` and the user of the reset. A fourth row
    // would mean that the old ticket had made an account.
    assert.equal(count("accounts"), 3);
  });

  await t.test("an issuer without TLS is not used", async (t) => {
    // Keeps the expected complaint out of the test's output and records it for the check below.
    const complaints = t.mock.method(console, "error", () => {});
    const google = { issuer: "http://example.com", clientId: "a", clientSecret: "b" };
    // The running service reads this file at each use, so the change counts at once. It also takes
    // away the providers that the other subtests need.
    writeFileSync(join(service.folder, "sign-on.json"), JSON.stringify({ google }));
    // One bad issuer fails the whole file, and the service goes on as if no provider were set up.
    assert.deepEqual(await api.getSignOnProviders(), { providers: [] });
    assert.match(complaints.mock.calls[0]!.arguments[0], /must use TLS/);
  });
});
