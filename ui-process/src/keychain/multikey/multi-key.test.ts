/*
 * Takes the MultiKey panel through three situations: the request for keys fails with no list in
 * the store, it fails with a list there, and it succeeds. The steps build on each other, as the
 * list put in the store for "Desktop" is also the one that the successful answer returns. At the
 * end the list of hosts must mark a host that uses MultiKey as deprecated, but not one that uses
 * credentials sharing.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "#shared/records/host.ts";
import { MultiKey } from "#shared/records/multi-key.ts";
import { markLocal } from "#shared/relay/mark-local.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { getAuthorizedKeys, setTeamMultiKeyFormOpen } from "#shared/state/multi-key.ts";
import { teamActions } from "#shared/vaults/test-team.ts";
import { dispatchAll, field, panel } from "#testing/forms.ts";
import { showHosts } from "#testing/hosts-screen.ts";
import { closePanel, keepPicture, shownButton, startOnKeychain } from "#testing/keychain.ts";
import { card } from "#testing/lists.ts";
import { makeSoftwareSecurityKey } from "#testing/software-security-key.ts";
import { untilEqual } from "#testing/tab-bar.ts";

test("a team's MultiKey shows its members, and saves no snippet without their keys", async (t) => {
  const { page } = await startOnKeychain(t);
  const multiKey = { ...new MultiKey({ local_id: 1, username: "deploy", is_shared: true }) };
  await dispatchAll(page, [...teamActions({ Team: "Editor" }), updateEntities({ multikeys: [multiKey] })]);
  const snippets = () =>
    page.evaluate(() => storeForUi.store.getState().entities.snippets.map(({ script }) => script));
  const saveAsSnippet = async () => {
    await shownButton(page, "Three dots button").click();
    await page.getByRole("menuitem", { name: "Save as snippet" }).click();
  };

  // Nobody is signed in at a service, so the keys cannot be fetched.
  await dispatchAll(page, [setTeamMultiKeyFormOpen(true)]);
  await panel(page).getByText("Could not fetch the keys.").waitFor();
  assert.equal(await field(page, "Username").inputValue(), "deploy");
  await saveAsSnippet();
  await page.getByText("Nothing was saved").waitFor();
  assert.deepEqual(await snippets(), []);

  // Puts a list into the store as if a request had succeeded. One device has a key and the other
  // has none, so both kinds of row appear later.
  const answerWith = async (name: string) => {
    const public_key = {
      public_key: makeSoftwareSecurityKey().publicKey,
      generated_at: "2025-03-04T12:00:00Z",
    };
    const devices = [
      { id: 1, user_id: 7, name, public_key },
      { id: 2, user_id: 7, name: "Phone" },
    ];
    await dispatchAll(page, [
      getAuthorizedKeys.success([{ id: 7, email: "kim@example.com", devices }], "kept"),
    ]);
  };
  // The list that is kept serves instead, and the second save updates the same snippet.
  for (const name of ["Laptop", "Desktop"]) {
    // The expected array has one entry in both rounds. A second snippet would make it longer, and
    // a script that was not updated would still say "Laptop" in the second round.
    await answerWith(name);
    await saveAsSnippet();
    await untilEqual(async () => (await snippets()).map((script) => script.includes(`from ${name}`)), [true]);
  }

  await closePanel(page);
  // Must run before the panel is opened, since the panel requests the keys as soon as it is
  // mounted. The saga answers one request and then ends.
  await page.evaluate(
    ({ request, success }) => {
      // A redux-saga "take" effect written out as a plain object, because the function runs in the
      // page and cannot use this module's imports.
      const take = {
        "@@redux-saga/IO": true,
        combinator: false,
        type: "TAKE",
        payload: { pattern: request },
      };
      const { runner, store } = storeForUi;
      runner.run(function* () {
        // The answer carries the id of the request that was caught, so that it counts as the reply
        // to that one.
        const { meta } = yield take;
        const payload = store.getState().multiKey.authorizedKeys;
        store.dispatch({ ...success, payload, meta: { ...success.meta, requestId: meta.requestId } });
      });
    },
    { request: getAuthorizedKeys.request.type, success: markLocal(getAuthorizedKeys.success([], "")) },
  );
  await card(page, "Team MultiKey").dblclick();
  await page.getByRole("row", { name: "Phone Pending..." }).waitFor();
  // Only the year is matched, as the rest of the date depends on the locale.
  await page.getByRole("row", { name: /Desktop .*2025/ }).waitFor();
  await keepPicture(page, "multikey");

  const hosts = (["multikey", "credentials_sharing"] as const).map(
    (credentials_mode, at) => new Host({ local_id: at, label: credentials_mode, credentials_mode }),
  );
  await dispatchAll(page, [updateEntities({ hosts })]);
  await showHosts(page);
  const warning = "MultiKey is deprecated";
  await card(page, "multikey").getByRole("img", { name: warning }).waitFor();
  // `count` does not wait, so it comes after the other host's mark has appeared. Earlier, a zero
  // could just mean that the list was not drawn yet.
  assert.equal(await card(page, "credentials_sharing").getByRole("img", { name: warning }).count(), 0);
});
