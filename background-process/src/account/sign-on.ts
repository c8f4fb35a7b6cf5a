import { call, delay, put, race, take } from "typed-redux-saga";
import * as account from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { ACCOUNT_SITE_PATH, SIGN_ON_MS, SIGN_ON_TITLES } from "#shared/cloud/sign-on.ts";
import { endpoints } from "#shared/endpoints.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { RequestError } from "#shared/failure.ts";
import { toAuthFailure } from "../api/account-failure.ts";
import type { CloudApi } from "../api/cloud-api.ts";

interface Attempt {
  way: keyof typeof SIGN_ON_TITLES;
  /** Has main open the provider's page. */
  open(where: { requestId: string; accountSite: string }): Action;
  /** The action that the link back turns into. */
  linkBack: { type: string };
}

const abandoningTypes: string[] = [
  account.resetSsoAuthorization.type,
  account.signInWithFirebaseSso.request.type,
  account.signInWithWorkOsSso.request.type,
];

/** Sends the user to an identity provider, and answers with the ticket that they come back with. */
export function* serveSignOn(api: CloudApi): Workflow {
  yield* serveRequests(account.signInWithFirebaseSso, function* ({ provider }) {
    const open: Attempt["open"] = (where) => account.signInWithSso({ provider, ...where });
    const link = yield* signOn<{ firebaseToken: string }>(api, {
      way: provider,
      open,
      linkBack: account.continueSso,
    });
    return { firebaseToken: link.firebaseToken };
  });
  yield* serveRequests(account.signInWithWorkOsSso, function* ({ email }) {
    const open: Attempt["open"] = (where) => account.signInWithEnterpriseSso({ email, ...where });
    const linkBack = account.continueEnterpriseSso;
    const link = yield* signOn<{ accessToken: string }>(api, { way: "enterprise", open, linkBack });
    return { accessToken: link.accessToken };
  });
}

/** Fails with `UserCancelDialogueError` when the attempt is abandoned. */
function* signOn<Link>(api: CloudApi, attempt: Attempt): Workflow<Link> {
  // Anybody can make the program follow a link: only one that knows this id is taken.
  const requestId = crypto.randomUUID();
  const isOurs = (action: Action, { type }: { type: string }) =>
    action.type === type && Object(action.payload).requestId === requestId;

  function* visitProvider(): Workflow<Action> {
    const accountSite = yield* call(findAccountSite, api, attempt.way);
    yield* put(attempt.open({ requestId, accountSite }));
    return yield* take((action: Action) => isOurs(action, attempt.linkBack));
  }

  const { link } = yield* race({
    link: call(visitProvider),
    abandoned: take(
      (action: Action) => abandoningTypes.includes(action.type) || isOurs(action, account.ssoAttemptEnded),
    ),
    tooLate: delay(SIGN_ON_MS),
  });
  yield* put(account.ssoAttemptEnded({ requestId }));
  if (!link) throw new UserCancelDialogueError();
  return link.payload as Link;
}

/** Fails, with words for the user, unless the service offers this way of signing on. */
async function findAccountSite(api: CloudApi, way: Attempt["way"]): Promise<string> {
  const { providers } = await api.getSignOnProviders().catch((error) => {
    throw new RequestError(toAuthFailure(error));
  });
  if (!providers.includes(way)) {
    const message = `This service doesn't offer sign-in with ${SIGN_ON_TITLES[way]}. Continue with your email.`;
    throw new RequestError({ status: 400, message });
  }
  return endpoints.accountSite || (await api.addresses.getService()) + ACCOUNT_SITE_PATH;
}
