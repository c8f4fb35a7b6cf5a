/*
 * Checks what a device reports and stores when the flag service answers with a variant, a disabled
 * flag or control, or does not answer. The stored experiments in makeDevice outlive a manager, so
 * each start acts as a restart of the app, while events, keys and states record what the managers
 * sent out. Changing the service object alters the answer for the next start.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ExperimentsManager, type StartedExperiment } from "./experiments-manager.ts";
import type { FeatureFlagClient, Treatments } from "./feature-flag-client.ts";

const flag = "sign_up_email_verification";

/** A device on which the flag service answers with `service.treatments`, or not at all. */
function makeDevice(service: { treatments?: Treatments }) {
  let stored: StartedExperiment[] = [];
  const events: unknown[] = [];
  const keys: string[] = [];
  const states: Treatments[] = [];
  const connect = (key: string): FeatureFlagClient => {
    keys.push(key);
    return {
      ready: service.treatments ? Promise.resolve() : Promise.reject(new Error("timed out")),
      // A flag that the service does not list counts as control.
      getTreatments: (flags) =>
        Object.fromEntries(flags.map((name) => [name, service.treatments?.[name] ?? "control"])),
      close: () => {},
    };
  };
  const start = (hasService = true) => {
    const manager = new ExperimentsManager({
      connect: hasService ? connect : undefined,
      dispatch: ({ payload }) => states.push(payload),
      getDeviceToken: () => "device",
      getStoredExperiments: () => stored,
      setStoredExperiments: (experiments) => {
        stored = experiments;
      },
    });
    manager.initAnalyticsClient({
      track: (_, { iOSExperimentVariant }) => void events.push(iOSExperimentVariant),
    });
    return manager;
  };
  return { start, events, keys, states, stored: () => stored };
}

test("a device reports each variant once, even across restarts", async () => {
  const service: { treatments?: Treatments } = { treatments: { [flag]: "baseline" } };
  const device = makeDevice(service);
  // Builds a new manager each time, so only the stored list can hold back a second report.
  const ask = (key?: string) => device.start().startSignUpEmailVerificationExperiment(key, "Free");

  assert.equal(await ask(), "baseline");
  // The new key opens its own connection, but the variant equals the stored one and is not
  // reported again.
  assert.equal(await ask("user"), "baseline");
  assert.deepEqual([device.events, device.keys], [["baseline"], ["device", "user"]]);

  // A disabled flag replaces the stored variant without adding an event.
  service.treatments = { [flag]: "Disabled" };
  assert.equal(await ask(), "Disabled");
  assert.deepEqual([device.events, device.stored()], [["baseline"], [{ name: flag, value: "Disabled" }]]);

  // Neither control nor an unreachable service clears what is stored.
  service.treatments = { [flag]: "control" };
  assert.equal(await ask(), undefined);
  service.treatments = undefined;
  assert.equal(await ask(), undefined);
  assert.deepEqual(device.stored(), [{ name: flag, value: "Disabled" }]);
});

test("without a service the user is in no experiment, and nothing waits for one", async () => {
  const device = makeDevice({});
  const manager = device.start(false);
  assert.equal(await manager.startSignUpEmailVerificationExperiment("user", "Free"), undefined);
  await manager.connect("user", "Free");
  // Two lookups leave a single state, because the second answer equals the first and is not
  // dispatched.
  assert.deepEqual([device.states, device.stored(), device.events], [[{ [flag]: "control" }], [], []]);
});
