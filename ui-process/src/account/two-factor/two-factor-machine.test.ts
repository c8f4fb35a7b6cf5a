/*
 * Drives the machine through a log-out that fails once and then succeeds, with one stub serving
 * both attempts. The test can end only after the machine has called its closing callback.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { configureStore } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import { createActor, waitFor } from "xstate";
import { logout } from "#shared/actions/account.ts";
import { serveRequests } from "#shared/actions/requests.ts";
import { twoFactorMachine } from "./two-factor-machine.ts";

test("a failed log-out returns to its question with the reason, and can be tried again", async () => {
  const runner = createSagaMiddleware();
  // A saga can run only once its middleware is mounted on a store, so this store exists for
  // nothing else.
  configureStore({ reducer: () => null, middleware: () => [runner] as never });
  const failures = [{ status: 0, message: "The disk is full." }];
  const logOut = async () => {
    // The first call pops the only failure and throws it; the second finds the list empty and
    // succeeds.
    if (failures.length > 0) throw failures.pop();
  };
  runner.run(() => serveRequests(logout, logOut, (failure) => failure as never));
  const closed = Promise.withResolvers<void>();
  const flow = createActor(
    twoFactorMachine(runner, () => closed.resolve()),
    { input: { flowAction: "enable" } },
  ).start();

  flow.send({ type: "LOG_OUT" });
  flow.send({ type: "REQUEST_LOG_OUT", keepSepKeys: false });
  // The error is set in the same transition that leads back to the question, so a snapshot with an
  // error already shows that screen.
  const { value, context } = await waitFor(flow, ({ context }) => context.error !== undefined);
  assert.deepEqual([value, context.error?.message], [{ logout: "mainLogoutScreen" }, "The disk is full."]);

  flow.send({ type: "REQUEST_LOG_OUT", keepSepKeys: false });
  await closed.promise;
});
