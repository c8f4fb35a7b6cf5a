import { put } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import { callShowDialog } from "#shared/actions/dialogs.ts";
import { callRequest, type Workflow } from "#shared/actions/requests.ts";
import { isWhatsNewDue, whatsNewPromotion } from "#shared/device-settings/whats-new.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { requestPrimaryWindowForAnAction, wasAppOpenedWithDeeplink } from "#shared/state/navigation.ts";

/** For a user who returns signed in. Someone who has followed a link has come for something else. */
export function* maybeShowWhatsNew(): Workflow {
  try {
    if (!isWhatsNewDue() || (yield* callRequest(wasAppOpenedWithDeeplink, undefined))) return;
    const target = yield* callRequest(requestPrimaryWindowForAnAction, undefined);
    if (target === undefined) return;
    yield* put(analytics("promotionShown", whatsNewPromotion));
    yield* callShowDialog({
      dialog: "WhatsNewAnnouncementDialog",
      target,
      props: { platform: getEnvironment().platform },
      options: { closeOnBackdropClick: false },
    });
  } catch {
    // The window was closed; the announcement stays due.
  }
}
