import { call, put, select, takeEvery } from "typed-redux-saga";
import { logout, signedIn } from "#shared/actions/account.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { failureOf } from "#shared/failure.ts";
import { criteriaWereUpdated } from "#shared/state/customer-experience.ts";
import * as messages from "#shared/state/in-app-messages.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { StoredMessages } from "./stored-messages.ts";

const serve: typeof serveRequests = (family, handler) =>
  serveRequests(family, handler, (error) => ({ message: failureOf(error).message }));

/** Serves the bell's requests, and fetches the service's messages whenever there may be new ones. */
export function* serveMessageRequests(facade: ApiFacade): Workflow {
  const stored = new StoredMessages(facade.store.inAppMessageRepository);
  const answerFromStore = async () => ({ meta: { dot_type: null }, objects: await stored.list() });

  yield* serve(messages.initInAppMessages, answerFromStore);
  yield* serve(messages.getInAppMessages, function* (): Workflow<messages.InAppMessagesState> {
    const isUntrusted = yield* select((state: RootState) => state.apiCertificate.failed);
    if (isUntrusted) throw new Error("We could not verify the SSL certificate.");
    return facade.isLoggedOut() ? yield* call(answerFromStore) : yield* fetchAndMerge(facade, stored);
  });
  yield* serve(messages.addLocalInAppMessage, async (message) => {
    await stored.save([message]);
    return message;
  });
  yield* serve(messages.markAsSeen, async (id) => {
    await stored.markAsSeen(id);
    return id;
  });
  yield* serve(messages.removeInAppMessages, async (ids) => {
    await stored.remove(ids);
    return ids;
  });

  yield* takeEvery([signedIn, messages.getInAppMessagesOnPushNotification], function* (): Workflow {
    yield* put(messages.getInAppMessages.request());
  });
  yield* takeEvery(logout.success, function* (): Workflow {
    yield* put(criteriaWereUpdated({ allowedToShowDialog: false }));
  });
}

function* fetchAndMerge({ api }: ApiFacade, stored: StoredMessages): Workflow<messages.InAppMessagesState> {
  const session = api.sessionSignal;
  const { meta, objects } = yield* call(api.getInAppMessages);
  // The messages of a user who has logged out meanwhile must not be stored again.
  session.throwIfAborted();
  const { merged, all } = yield* call(() => stored.merge(objects));

  const survey = merged.find(({ action }) => action === messages.MESSAGE_ACTION_CES_SURVEY);
  const numberOfReminders = survey?.message_attributes?.number_of_reminders;
  yield* put(criteriaWereUpdated({ allowedToShowDialog: survey !== undefined, numberOfReminders }));
  const forced = merged.filter(
    ({ force_to_do_action, action, dismissed }) =>
      force_to_do_action && !dismissed && action !== messages.MESSAGE_ACTION_KEX,
  );
  yield* put(messages.showFullScreenInAppMessages(forced));
  return { meta, objects: all };
}
