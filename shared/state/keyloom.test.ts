/*
 * Runs lists of actions through the real root reducer and compares what the selectors return, so
 * reducers and selectors are checked together. The first test covers device rows and set-up state,
 * the second the merging of vault profiles, and the third is a plain table of strings for the
 * passkey comment.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Action } from "../actions/create-action.ts";
import {
  regenerateKeyloomPasskeys as regenerate,
  removeKeyloomSecurityKeyBoundPasskey as remove,
} from "../actions/keyloom.ts";
import { RequestError } from "../failure.ts";
import { type KeyloomCombinedData, noKeyloomData } from "../records/keyloom-data.ts";
import { appendKeyloomPasskeyComment } from "../records/passkey-comment.ts";
import { keyloomGenerationShown, storeKeyloomData } from "./keyloom.ts";
import { keyloomDevicesSelector, keyloomSetupStateSelector } from "./keyloom-devices.ts";
import { rootReducer } from "./root-reducer.ts";
import {
  fetchVaultKeyloomProfiles,
  syncVaultsKeyloomProfiles,
  vaultKeyloomProfilesSelector,
} from "./vault-keyloom-profiles.ts";

/**
 * Each call starts from a fresh initial state, so no case can see the actions of another.
 */
const stateAfter = (actions: Action[]) =>
  actions.reduce((state, action) => rootReducer(state, action), rootReducer(undefined, { type: "start" }));

const passkey = (key: string) => ({ public_key: `ssh-ed25519 ${key}`, certificate: "", created_at: "" });

/** The service lists these keys for its devices, of which this device is the last. */
function stored(local: string[], remote: string[][], more: Partial<KeyloomCombinedData> = {}) {
  // The index in remote serves as the device id, and the last one is the current device: [[],
  // ["A"]] gives device 0 no keys and device 1, this device, the key A. Local keys carry the
  // marker comment while remote ones do not, so a case that expects "done" also shows that the
  // comparison disregards the marker.
  return storeKeyloomData({
    data: {
      username: "ada",
      defaultPasskeyType: "ED25519",
      isSetupCompleted: false,
      skPasskeysEnabled: false,
    },
    devices: remote.map((_, id) => ({
      id,
      name: "",
      mobile_type: "Desktop",
      is_current_device: id === remote.length - 1,
    })),
    localDeviceBoundPasskeys: local.map((key) => ({ ...passkey(`${key} #Keyloom - @ada`), private_key: "" })),
    remoteDeviceBoundPasskeys: remote.flatMap((keys, id) =>
      keys.map((key) => ({ ...passkey(key), remote_id: 1, device: { id } })),
    ),
    securityPasskeys: [],
    ...more,
  });
}

test("the rows and the set-up state follow the passkeys and the requests", () => {
  const done = stored(["A"], [["A"]]);
  const begun = regenerate.request({ wizard_id: "" }, "1");
  const failed = regenerate.failure(new RequestError(), "1");
  const made = regenerate.success(undefined, "1");
  const securityPasskeys = [
    { ...passkey("S"), remote_id: 7, type: "security" as const, label: "", metadata: "file" },
  ];
  // The removal is pending under request id "2". The failure in the last case must carry the same
  // id, or the row would stay "removing".
  const removing = [
    stored(["A"], [["A"]], { securityPasskeys }),
    remove.request({ id: 7, wizard_id: "" }, "2"),
  ];

  // Row states are in listed order, so the current device comes first even though its id is the
  // highest. Two cases guard the order of events: a late keyloomGenerationShown must not end a
  // second run that has already begun, and a failure outlasts newly stored data until data without
  // an identity is stored.
  const cases: [actions: Action[], rows: string, setup: string][] = [
    [[], "", "idle"],
    [[stored([], [[]])], "idle", "idle"],
    [[stored(["old"], [["A"]])], "idle", "idle"],
    [[stored(["A"], [["A", "B"]])], "idle", "idle"],
    [[done], "done", "ready showSetupWarning ableToCompleteNow ableToCompletePostponedSetup"],
    [[stored(["A"], [[], ["A"]])], "done idle", "waiting-other-devices ableToCompleteLater"],
    [[done, begun], "generating", "generating-passkeys"],
    [[done, begun, made], "generated", "generating-passkeys"],
    [[done, begun, made, begun, keyloomGenerationShown()], "generating", "generating-passkeys"],
    [[done, begun, failed, done], "failed", "generating-passkeys-failed ableToCompleteLater"],
    [[done, begun, failed, storeKeyloomData(noKeyloomData), stored([], [[]])], "idle", "idle"],
    [removing, "done removing", "waiting-other-devices ableToCompleteLater"],
    [
      [...removing, remove.failure(new RequestError(), "2")],
      "done done",
      "ready ableToCompleteNow ableToCompletePostponedSetup",
    ],
  ];
  for (const [actions, rows, setup] of cases) {
    const root = stateAfter(actions);
    const { state, ...flags } = keyloomSetupStateSelector(root);
    // Only the names of true flags are kept, in the order in which computeSetupState returns them,
    // and the expected strings must follow that order.
    const raised = Object.entries(flags).flatMap(([name, isSet]) => (isSet ? name : []));
    assert.deepEqual(
      [
        keyloomDevicesSelector(root)
          .map((row) => row.state)
          .join(" "),
        [state, ...raised].join(" "),
      ],
      [rows, setup],
    );
  }
});

test("a member's profile stays while a vault that still exists lists them", () => {
  const members = (...ids: number[]) =>
    ids.map((user_id) => ({ user_id, email: "", full_name: "", keyloom_id: null }));
  // At first member 1 is in vaults 10, 20 and 30. The sync brings a new list for 10 without them,
  // keeps the old list of 20, and drops 30 along with member 30, which leaves member 1 with [20].
  const state = stateAfter([
    ...[10, 20, 30].map((vaultId) => fetchVaultKeyloomProfiles.success([vaultId, members(1, vaultId)], "1")),
    // The second vault could not be fetched, and the third is gone.
    syncVaultsKeyloomProfiles.success({ vaults: [{ id: 10 }, { id: 20 }], data: [[10, members(10)]] }, "2"),
  ]);
  assert.deepEqual(
    vaultKeyloomProfilesSelector(state).map(({ user_id, vaultIds }) => [user_id, vaultIds]),
    [
      [1, [20]],
      [10, [10]],
      [20, [20]],
    ],
  );
});

test("a key line ends in one marker", () => {
  for (const [line, marked] of [
    ["ssh-rsa A laptop", "ssh-rsa A laptop #Keyloom - @ada"],
    ["ssh-rsa A #Keyloom - @eve\n", "ssh-rsa A #Keyloom - @ada\n"],
    ["ssh-rsa A #keyloom - @eve #KEYLOOM - @eve", "ssh-rsa A #KEYLOOM - @eve #Keyloom - @ada"],
  ]) {
    // The table is typed as arrays of strings, not pairs, so the compiler may regard line as
    // possibly undefined.
    assert.equal(appendKeyloomPasskeyComment(line!, "ada"), marked);
  }
});
