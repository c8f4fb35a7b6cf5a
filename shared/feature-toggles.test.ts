import assert from "node:assert/strict";
import { test } from "node:test";
import {
  FeatureToggle,
  SignUpEmailVerificationToggle,
  setUpFeatureToggles,
  signUpEmailVerificationTreatmentSelector,
} from "./feature-toggles.ts";
import * as update from "./state/app-update-selectors.ts";
import type { RootState } from "./state/root-reducer.ts";

function setUp(isDeveloperMode: boolean, stored: Record<string, string> = {}) {
  setUpFeatureToggles({
    isDeveloperMode,
    storage: {
      getItem: (key) => stored[key] ?? null,
      setItem: (key, value) => {
        stored[key] = value;
      },
    },
  });
  return stored;
}

test("stored values count for developers, and for users only where a toggle is meant for them", () => {
  const internal = new FeatureToggle("internal", false);
  const open = new FeatureToggle("open", false, true);

  const stored = setUp(true);
  internal.update(true);
  assert.deepEqual(stored, { "feature_toggle:internal": "true" });
  assert.equal(internal.value(), true);

  setUp(false, stored);
  assert.equal(internal.value(), false);
  internal.update(false);
  open.update(true);
  open.update(undefined as never);
  assert.deepEqual(stored, { "feature_toggle:internal": "true", "feature_toggle:open": "true" });
  assert.equal(open.value(), true);

  stored["feature_toggle:open"] = "{broken";
  assert.equal(open.value(), false);
});

test("a forced variant of an experiment goes before the remote one", () => {
  const withTreatments = (treatments: Record<string, string>) =>
    ({ experiments: { treatments } }) as RootState;
  setUp(true);
  assert.equal(signUpEmailVerificationTreatmentSelector(withTreatments({})), undefined);
  const state = withTreatments({ sign_up_email_verification: "baseline" });
  assert.equal(signUpEmailVerificationTreatmentSelector(state), "baseline");
  SignUpEmailVerificationToggle.update("disabled");
  assert.equal(signUpEmailVerificationTreatmentSelector(state), "disabled");
});

test("the update button's state follows phase and versions", () => {
  const read = (appUpdate: Partial<RootState["appUpdate"]>) => {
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
  const cases: [Partial<RootState["appUpdate"]>, unknown[]][] = [
    [{ phase: "error", pendingVersion: "2" }, [true, false, false, false, 0, "2"]],
    [{ phase: "downloadProgress" }, [false, true, false, true, 40, ""]],
    [{ phase: "restarting", downloadedVersion: "1" }, [true, false, true, true, 0, "1"]],
    [{ phase: "checkingForUpdate", downloadedVersion: "1" }, [true, false, false, true, 0, "1"]],
    [{ phase: "idle", downloadedVersion: "1" }, [false, false, false, false, 0, "1"]],
  ];
  for (const [appUpdate, expected] of cases) assert.deepEqual(read(appUpdate), expected, appUpdate.phase);
});
