/*
 * Serves the web pages of a sign-on through an identity provider. A visit begins on one of two
 * pages, for a named provider or for a company found by email address, and `begin` remembers it
 * under a random state before the browser is sent away. The provider sends the browser back to the
 * callback, where `finish` looks the state up, has the identity confirmed and issues a ticket. The
 * ticket travels into the program in a link, together with the id under which the program waits.
 * Page functions return a URL to redirect to or a page to show, and throw `Refused` for a failure
 * that the user may read.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import {
  ACCOUNT_SITE_PATH,
  CONTINUE_ENTERPRISE_SSO_LINK,
  CONTINUE_SSO_LINK,
  SIGN_ON_MS,
} from "#shared/cloud/sign-on.ts";
import { failureOf } from "#shared/failure.ts";
import type { ServiceParts } from "../service-parts.ts";
import { Refused } from "../web/refused.ts";
import { readForm, type SitePage, sendPage } from "../web/site-page.ts";
import type { ProviderVisit } from "./provider-visit.ts";
import { enterprisePage, failurePage, returnPage } from "./sign-on-pages.ts";
import type { Provider } from "./sign-on-providers.ts";

export const CALLBACK_PATH = `${ACCOUNT_SITE_PATH}/callback`;

/** Anybody can begin one, so the oldest make room. */
const MOST_ATTEMPTS = 10_000;
/**
 * The id is kept in memory for every pending attempt, and anybody can send one, so its length is
 * bounded.
 */
const LONGEST_REQUEST_ID = 100;
const NO_ACCOUNT =
  "There is no account with this address yet. Sign up with your email first, then use this sign-in.";

interface Attempt {
  visit: ProviderVisit;
  /** The program waits under this id. */
  requestId: string;
  /**
   * Remembered from the start, because both kinds of provider come back to the same callback.
   */
  isEnterprise: boolean;
  expiresAt: number;
}

/** The pages that lead a user to an identity provider, and from there back into the program with a ticket. */
export function accountSite({ accounts, links, signOnProviders, tickets }: ServiceParts) {
  // Lives in memory only, so a restart ends the visits under way. A `Map` keeps the order of
  // insertion and all attempts last equally long, so the oldest and first to expire is at the
  // front.
  const attempts = new Map<string, Attempt>();

  async function begin(provider: Provider, requestId: string, extra: Record<string, string>): Promise<URL> {
    if (!requestId || requestId.length > LONGEST_REQUEST_ID)
      throw new Refused(400, "Start signing in from Vellmar.");
    // Most services have no provider, and start sooner without its library.
    const { beginVisit } = await import("./provider-visit.ts");
    // Awaited before anything is stored: a provider that cannot be reached leaves no attempt
    // behind.
    const visit = await beginVisit(provider, links.address + CALLBACK_PATH, extra);
    // Removes from the front until it meets an attempt that is still valid while there is room.
    // With 10,000 valid attempts the first is dropped, 9,999 remain, the loop stops at the next
    // one, and the new attempt makes it 10,000 again.
    for (const [state, { expiresAt }] of attempts) {
      if (expiresAt >= Date.now() && attempts.size < MOST_ATTEMPTS) break;
      attempts.delete(state);
    }
    // Only the enterprises in the settings have domains.
    const isEnterprise = provider.domains !== undefined;
    attempts.set(visit.state, { visit, requestId, isEnterprise, expiresAt: Date.now() + SIGN_ON_MS });
    return visit.address;
  }

  function beginWithProvider(fields: URLSearchParams): Promise<URL> {
    const name = fields.get("provider") ?? "";
    const provider = signOnProviders.find(name);
    if (!provider) throw new Refused(404, "This service doesn't offer that sign-in.");
    // Apple sends the address only in a form post.
    return begin(
      provider,
      fields.get("requestId") ?? "",
      name === "apple" ? { response_mode: "form_post" } : {},
    );
  }

  async function beginWithEnterprise(fields: URLSearchParams): Promise<URL | SitePage> {
    const asked = { email: fields.get("email")?.trim() ?? "", request: fields.get("request") ?? "" };
    if (!asked.email) return enterprisePage(asked);
    const provider = signOnProviders.findEnterprise(asked.email);
    if (!provider) return enterprisePage(asked, "This service knows no company sign-in for this address.");
    // Spares a user without an account the way to the provider. `finish` has to check again,
    // because the user may log in there under another address.
    if (!accounts.find(asked.email)) return enterprisePage(asked, NO_ACCOUNT);
    return begin(provider, asked.request, { login_hint: asked.email });
  }

  async function finish(answer: URLSearchParams): Promise<SitePage> {
    const state = answer.get("state") ?? "";
    const attempt = attempts.get(state);
    // Deleted before any check and before the first `await`, so a state serves once, even if the
    // answer turns out bad or arrives twice at the same time.
    attempts.delete(state);
    if (!attempt || attempt.expiresAt < Date.now())
      throw new Refused(400, "This sign-in is unknown or too old.");
    const { requestId, isEnterprise } = attempt;
    const identity = await attempt.visit.finish(answer);
    // Applies to companies only. Through another provider, an identity without an account still
    // gets a ticket, with which the program can sign up.
    if (isEnterprise && !tickets.findAccount(identity)) throw new Refused(403, NO_ACCOUNT);
    const ticket = tickets.issue(identity, isEnterprise);
    return returnPage(
      isEnterprise
        ? `${CONTINUE_ENTERPRISE_SSO_LINK}?${new URLSearchParams({ accessToken: ticket, requestId })}`
        : `${CONTINUE_SSO_LINK}?${new URLSearchParams({ email: identity.email, firebaseToken: ticket, requestId })}`,
    );
  }

  const pages = new Map<string, (fields: URLSearchParams) => Promise<URL | SitePage>>([
    [`${ACCOUNT_SITE_PATH}/sso`, beginWithProvider],
    [`${ACCOUNT_SITE_PATH}/enterprise-domain`, beginWithEnterprise],
    [CALLBACK_PATH, finish],
  ]);

  return async (request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> => {
    try {
      const serve = pages.get(url.pathname);
      if (!serve) throw new Refused(404, "There is no such page.");
      // The company form and Apple's callback arrive as posts, the rest in the query. If a URL
      // comes out, status 303 makes the browser fetch it with GET even after a post.
      const outcome = await serve(request.method === "POST" ? await readForm(request) : url.searchParams);
      if (outcome instanceof URL)
        response.writeHead(303, { location: outcome.href, "cache-control": "no-store" }).end();
      else sendPage(response, 200, outcome);
    } catch (error) {
      // These messages are written for the user. Anything else is shown as a general 502 below,
      // with its own message going to the log.
      if (error instanceof Refused) return sendPage(response, error.status, failurePage(error.message));
      // Only its message: the error itself carries what the provider has sent.
      console.error("A sign-on has failed:", failureOf(error).message);
      sendPage(
        response,
        502,
        failurePage("Your provider could not be reached, or has not confirmed who you are."),
      );
    }
  };
}
