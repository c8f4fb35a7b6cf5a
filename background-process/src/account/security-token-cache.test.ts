import assert from "node:assert/strict";
import { test } from "node:test";
import { SecurityTokenCache } from "./security-token-cache.ts";

test("the password is asked for once, then cached for a while within the session", async (t) => {
  t.mock.timers.enable({ apis: ["Date"] });
  let session = "first";
  const asked: string[] = [];
  const cache = new SecurityTokenCache({
    retrieveToken: async (password) => ({ token: `${asked.push(password)}` }),
    getSessionKey: () => session,
    lifetimeMs: 1000,
  });
  assert.deepEqual([cache.shouldRetrieveToken(), cache.getTokenFromCache()], [true, null]);
  await cache.refreshToken("a");
  assert.deepEqual([await cache.refreshToken("b"), cache.shouldRetrieveToken()], [{ token: "1" }, false]);

  t.mock.timers.tick(1000);
  assert.equal(cache.shouldRetrieveToken(), true);
  await cache.refreshToken("c");
  session = "loggedOut";
  assert.equal(cache.getTokenFromCache(), null);
  session = "first";
  assert.equal(cache.getTokenFromCache(), null);

  session = "";
  await cache.refreshToken("d");
  assert.deepEqual([cache.shouldRetrieveToken(), asked], [true, ["a", "c", "d"]]);
});
