import { call, delay, join, put, race, select, takeLatest } from "typed-redux-saga";
import { refreshUserProfile, setUserProfile, TWO_FACTOR_SUCCESS_MS } from "#shared/actions/account.ts";
import { createLocalAction } from "#shared/actions/create-action.ts";
import { closeDialog, showDialogImpl } from "#shared/actions/dialogs.ts";
import { attemptRequest, type Workflow } from "#shared/actions/requests.ts";
import { isAuthorizedSelector, setAuthorized } from "#shared/state/authorized.ts";
import { dialogsByNameSelector } from "#shared/state/dialogs.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { teamForced2FASelector, userAccountSelector } from "#shared/state/user.ts";
import type { ApiFacade } from "./api-facade.ts";

const DIALOG = "OTPFlowDialog";
const ASK_AGAIN_MS = 10_000;
const SECOND_TRY_MS = 3000;

const contactChanged = createLocalAction<void>("SERVICE_CONTACT_CHANGED");

/**
 * Keeps the set-up dialog over all windows while the team requires two-factor sign-in and the account has none. It
 * covers running terminals, too, so it goes while the service is away, without which nobody can set anything up.
 */
export function* watchForcedTwoFactor({ api, dispatch }: Pick<ApiFacade, "api" | "dispatch">): Workflow {
  const { contact } = api.addresses;
  const tell = () => dispatch(contactChanged());
  contact.on("change", tell);
  const changes = [setUserProfile, refreshUserProfile.success, setAuthorized, contactChanged];
  const watching = yield* takeLatest(changes, function* (): Workflow {
    // Profiles come in bursts, and the state only shows a requested dialog a moment later.
    yield* delay(200);
    const state: RootState = yield* select();
    const hasTwoFactor = userAccountSelector(state).two_factor_auth;
    const isRequired = isAuthorizedSelector(state) && teamForced2FASelector(state) && !hasTwoFactor;
    const open = dialogsByNameSelector(state, DIALOG).filter(({ props }) => props.entryPoint === "forced2FA");
    if (isRequired && !contact.isAnswering && open.length > 0) {
      // A single request without an answer must not end a set-up that is half done: the next one has another secret.
      yield* delay(SECOND_TRY_MS);
      const asked = call(() => attemptRequest(refreshUserProfile, undefined));
      yield* race({ asked, tooLate: delay(SECOND_TRY_MS) });
    }
    if (isRequired && contact.isAnswering) {
      const request = { dialog: DIALOG, target: "all-windows", props: { entryPoint: "forced2FA" } } as const;
      if (open.length === 0) yield* put(showDialogImpl.request(request));
      // Nothing else may ask the service for a long time. Any news begins this anew.
      while (true) {
        yield* delay(ASK_AGAIN_MS);
        yield* put(refreshUserProfile.request());
      }
    }
    // The second factor may have been set up in this very dialog, which now shows its success.
    if (hasTwoFactor && open.length > 0) yield* delay(TWO_FACTOR_SUCCESS_MS);
    for (const { requestMeta } of open) yield* put(closeDialog(requestMeta.requestId!));
  });
  try {
    yield* join(watching);
  } finally {
    contact.off("change", tell);
  }
}
