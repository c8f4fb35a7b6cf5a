import * as openid from "openid-client";
import { emailAddress } from "#shared/cloud/records.ts";
import { Refused } from "../web/refused.ts";
import { domainOf, type Provider } from "./sign-on-providers.ts";
import type { Identity } from "./tickets.ts";

/** One user's way to a provider and back. */
export interface ProviderVisit {
  state: string;
  /** Where the user's browser goes. */
  address: URL;
  /** Takes what the provider has sent the browser back with. */
  finish(answer: URLSearchParams): Promise<Identity>;
}

/** Starts the code flow of OpenID Connect. `extra` goes to the provider as it is. */
export async function beginVisit(
  provider: Provider,
  redirectAddress: string,
  extra: Record<string, string>,
): Promise<ProviderVisit> {
  const issuer = new URL(provider.issuer);
  const execute = issuer.protocol === "http:" ? [openid.allowInsecureRequests] : [];
  const client = await openid.discovery(issuer, provider.clientId, provider.clientSecret, undefined, {
    execute,
  });
  const checks = {
    expectedState: openid.randomState(),
    expectedNonce: openid.randomNonce(),
    pkceCodeVerifier: openid.randomPKCECodeVerifier(),
  };
  const address = openid.buildAuthorizationUrl(client, {
    ...extra,
    redirect_uri: redirectAddress,
    scope: "openid email",
    state: checks.expectedState,
    nonce: checks.expectedNonce,
    code_challenge: await openid.calculatePKCECodeChallenge(checks.pkceCodeVerifier),
    code_challenge_method: "S256",
  });

  async function finish(answer: URLSearchParams): Promise<Identity> {
    const tokens = await openid.authorizationCodeGrant(
      client,
      new URL(`${redirectAddress}?${answer}`),
      checks,
    );
    const claims = tokens.claims()!;
    const told = claims.email ? claims : await openid.fetchUserInfo(client, tokens.access_token, claims.sub);
    const { data: email } = emailAddress.safeParse(told.email);
    // Some providers send the flag as a text.
    if (!email || String(told.email_verified) !== "true") {
      throw new Refused(403, "Your provider has not verified your email address.");
    }
    if (provider.domains && !provider.domains.includes(domainOf(email))) {
      throw new Refused(403, "This email address does not belong to your company.");
    }
    return { issuer: claims.iss, subject: claims.sub, email };
  }

  return { state: checks.expectedState, address, finish };
}
