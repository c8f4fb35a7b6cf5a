/*
 * Builds one sender for each usage event of these screens on top of a single dispatching helper.
 * The facts sent along, such as the wizard's id and the device counts, come from one selector, so
 * the components pass just what they alone know. The senders are made anew on each render and
 * report the facts of that render.
 */
import { useDispatch, useSelector } from "react-redux";
import { type AnalyticsProperties, analytics } from "#shared/actions/analytics.ts";
import type { PasskeyTypeName } from "#shared/records/passkey-types.ts";
import { keyloomAnalyticsDataSelector } from "#shared/state/keyloom-devices.ts";

/** The usage events of Keyloom's screens, and the id that ties the requests of one visit together. */
export function useKeyloomAnalytics() {
  const dispatch = useDispatch();
  const facts = useSelector(keyloomAnalyticsDataSelector);
  const { wizardID, keyloomDefaultPasskeyType, allDevicesHaveBiometry, deviceHadPasskeysBeforeUpload } =
    facts;
  const { numberOfDevicesForKeyloomToSetup, numberOfDevicesWithUploadedPasskeys } = facts;
  const send = (name: string, properties?: AnalyticsProperties) => void dispatch(analytics(name, properties));
  return {
    wizard_id: wizardID,
    sendKeyloomSetupButtonPressed: () => send("keyloomSetupButtonPressed", { wizardID }),
    sendFinishKeyloomSetupButtonPressed: () =>
      send("finishKeyloomSetupButtonPressed", {
        wizardID,
        allDevicesHaveBiometry,
        numberOfDevicesWithUploadedPasskeys,
      }),
    sendPostponeKeyloomSetupButtonPressed: () =>
      send("postponeKeyloomSetupButtonPressed", { wizardID, numberOfDevicesForKeyloomToSetup }),
    sendRetryKeyloomCreationButtonPressed: () =>
      send("retryKeyloomCreationButtonPressed", { wizardID, deviceHadPasskeysBeforeUpload }),
    sendKeyloomPublicProfileButtonPressed: () => send("keyloomPublicProfileButtonPressed", { wizardID }),
    sendKeyloomPasskeysViewed: (keyloomPasskeyType: PasskeyTypeName) =>
      send("keyloomPasskeysViewed", { keyloomDefaultPasskeyType, keyloomPasskeyType }),
    // Passes the properties on unchanged, so the caller has to supply the type and the user name
    // itself.
    sendKeyloomPasskeysInteracted: (properties: AnalyticsProperties) =>
      send("keyloomPasskeysInteracted", properties),
    // The union limits the source to two fixed texts, so a misspelt one fails to compile instead
    // of splitting the statistics.
    sendAddFIDO2DeviceButtonPressed: (sourceFidoKeyForKeyloom: "Setup Flow" | "Details Screen") =>
      send("keyloomFido2KeyAddButtonPressed", { sourceFidoKeyForKeyloom }),
    sendRemoveFIDO2DeviceButtonPressed: () => send("keyloomFido2KeyRemoveButtonPressed"),
  };
}
