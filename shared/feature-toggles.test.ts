/*
 * Exercises toggles, the experiment override built on them, and the selectors for the app update.
 * The toggle tests share module state: stored values live in `deviceSettings`, and
 * `allowAllToggles` has no way back. The first test must therefore check the limits for users
 * before anything calls it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { deviceSettings } from "./device-settings/device-settings.ts";
import {
  allowAllToggles,
  FeatureToggle,
  SignUpEmailVerificationToggle,
  signUpEmailVerificationTreatmentSelector,
} from "./feature-toggles.ts";
import * as update from "./state/app-update-selectors.ts";
import type { RootState } from "./state/root-reducer.ts";

test("users can change only what is meant for them, developers everything", () => {
  const internal = new FeatureToggle("internal", false);
  const open = new FeatureToggle("open", false, true);
  for (const toggle of [internal, open]) toggle.update(true);
  // `JSON.stringify(undefined)` yields no text, so nothing is written and the stored "true"
  // survives.
  open.update(undefined as never);
  assert.deepEqual(deviceSettings.getTexts(), { "feature_toggle:open": "true" });
  assert.deepEqual([internal.value(), open.value()], [false, true]);
  // Text that does not parse makes `value()` fall back to the default, here false.
  deviceSettings.setItem("feature_toggle:open", "{broken");
  assert.equal(open.value(), false);

  allowAllToggles();
  internal.update(true);
  assert.equal(internal.value(), true);
});

test("a forced variant of an experiment overrides the remote one", () => {
  const withTreatments = (treatments: Record<string, string>) =>
    ({ experiments: { treatments } }) as RootState;
  // This toggle is not open to users, so without the call the update to "disabled" would be
  // dropped and "baseline" would remain.
  allowAllToggles();
  // With nothing stored the toggle is "auto", its variant is empty, and the missing remote
  // treatment leads to the default.
  assert.equal(signUpEmailVerificationTreatmentSelector(withTreatments({})), "email_verification");
  const state = withTreatments({ sign_up_email_verification: "baseline" });
  assert.equal(signUpEmailVerificationTreatmentSelector(state), "baseline");
  SignUpEmailVerificationToggle.update("disabled");
  assert.equal(signUpEmailVerificationTreatmentSelector(state), "disabled");
});

test("the update button's state follows phase and versions", () => {
  const read = (appUpdate: Partial<RootState["appUpdate"]>) => {
    // Each case starts with a progress of 40, so an expected 0 shows that the selector hides it
    // outside the download phase.
    const state = { appUpdate: { downloadProgress: 40, ...appUpdate } } as RootState;
    return [
      update.isUpdateReadySelector(state),
      update.isUpdateDownloadingSelector(state),
      update.isUpdateInstallingSelector(state),
      update.isUpdateInProgressSelector(state),
      update.updateDownloadProgressSelector(state),
      update.updateVersionSelector(state),
    ];
  };
  // Expected values follow the order in `read`. A downloaded version alone is not enough for
  // readiness: "idle" has one and still gives false.
  const cases: [Partial<RootState["appUpdate"]>, unknown[]][] = [
    [{ phase: "error", pendingVersion: "2" }, [true, false, false, false, 0, "2"]],
    [{ phase: "downloadProgress" }, [false, true, false, true, 40, ""]],
    [{ phase: "restarting", downloadedVersion: "1" }, [true, false, true, true, 0, "1"]],
    [{ phase: "checkingForUpdate", downloadedVersion: "1" }, [true, false, false, true, 0, "1"]],
    [{ phase: "idle", downloadedVersion: "1" }, [false, false, false, false, 0, "1"]],
  ];
  for (const [appUpdate, expected] of cases) assert.deepEqual(read(appUpdate), expected, appUpdate.phase);
});
