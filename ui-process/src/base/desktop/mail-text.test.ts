/*
 * Compares the mail link and the installation description with exact strings, so a change in field
 * order, separators or line breaks fails here. The description is checked first signed out, then
 * signed in, with states that come from the real root reducer.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setUserProfile } from "#shared/actions/account.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { describeInstallation, mailLink } from "./mail-text.ts";

test("a mail link encodes its texts and includes what support needs to know", (t) => {
  const email = "a@example.com";
  assert.throws(() => mailLink({ email: "" }), /Cannot mailto without correct email/);
  assert.equal(mailLink({ email }), `mailto:${email}?subject=&body=&cc=`);
  // The texts are percent-encoded, while the copied addresses stay as they are, joined by
  // semicolons.
  assert.equal(
    mailLink({ email, subject: "R&D", body: "1\n2", cc: ["b@example.com", "c@example.com"] }),
    `mailto:${email}?subject=R%26D&body=1%0A2&cc=b@example.com;c@example.com`,
  );

  useTestEnvironment(t, { osVersion: "6.1", appVersion: "10.4.1", installSource: "Snapcraft" });
  // An undefined state makes the reducer start from its initial one, which yields no account
  // lines.
  const signedOut = rootReducer(undefined, { type: "START" });
  const installation =
    "\n\n----------\nApp Information:\nPlatform: Desktop\nOS Version: 6.1\nApp Version: 10.4.1\nApp Source: Snapcraft\n";
  assert.equal(describeInstallation(signedOut), installation);
  const signedIn = rootReducer(signedOut, setUserProfile({ username: email, account: { user_id: 7 } }));
  assert.equal(describeInstallation(signedIn), `${installation}AccountID: 7\nEmail: ${email}\n`);
});
