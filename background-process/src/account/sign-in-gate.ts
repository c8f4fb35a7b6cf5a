import { call, put } from "typed-redux-saga";
import { callShowDialog } from "#shared/actions/dialogs.ts";
import { updateHistoryEntities } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { logger } from "#shared/logger/logger.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { initInAppMessages } from "#shared/state/in-app-messages.ts";
import { storeKeyloomData } from "#shared/state/keyloom.ts";
import { hydrateMultiKey } from "#shared/state/multi-key.ts";
import { initPresenceEffect } from "#shared/state/presence.ts";
import { takeAllRecords } from "../records/record-lists.ts";
import type { Store } from "../storage/store.ts";
import type { ApiFacade } from "./api-facade.ts";
import { userProfileFromSettings } from "./user-profile.ts";

/** Unlocks the program, either at once or after the user has signed in. */
export function* signInGate(facade: ApiFacade, isSignedIn: boolean): Workflow {
  if (!isSignedIn) {
    const initEmail = facade.settings.getDeprecatedUserStr() ?? "";
    yield* put(setAuthorized(false));
    yield* callShowDialog({ dialog: "SignInScreen", target: "all-windows", props: { initEmail } });
  }
  yield* put(userProfileFromSettings(facade.settings));
  yield* refreshStoreFromDatabase(facade);
  yield* put(setAuthorized(true));
}

/** Publishes all stored data to the windows. */
export function* refreshStoreFromDatabase({ store }: ApiFacade): Workflow {
  if (!LocalStorage.getLocalKeyIsReady()) {
    logger.exception("The store is being refreshed before the local key is ready");
  }
  try {
    yield* put(takeAllRecords(store as Store));
    yield* put(updateEntities({ historyCommands: store.historyCommandRepository.list() }));
    const [keyPair = null] = yield* call(() => store.personalDeviceKeyPairRepository.getAll());
    yield* put(hydrateMultiKey(keyPair));
    yield* put(storeKeyloomData(store.keyloomRepository!.getCombinedData()));
  } catch (error) {
    logger.exception("Updating the entries of the state has failed", error);
    throw error;
  }
  yield* put(updateHistoryEntities.request("all"));
  yield* put(initInAppMessages.request());
  yield* put(initPresenceEffect.request());
}
