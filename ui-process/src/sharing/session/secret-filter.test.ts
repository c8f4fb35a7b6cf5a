/*
 * Feeds one text to the filter, cut at each position and in pieces of several sizes, and expects
 * the same output: both whole secrets shortened to 0123.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { SecretFilter } from "./secret-filter.ts";

const secret = "0123456789abcdef0123456789abcdef";

test("guests get at most the first letters of a secret, however the output is split", () => {
  // The plain ending matters: a text that stopped after 012345 would leave 45 held back.
  const text = `a${secret}b\x1b]4545;${secret};ShellPromptEnds\x07 0123 012345 end`;
  const expected = text.replaceAll(secret, secret.slice(0, 4));
  for (let first = 0; first < text.length; first++) {
    for (const size of [1, 3, 20, text.length]) {
      const filter = new SecretFilter(secret);
      let shown = filter.take(text.slice(0, first));
      for (let at = first; at < text.length; at += size) shown += filter.take(text.slice(at, at + size));
      assert.equal(shown, expected, `${first} ${size}`);
    }
  }
});
