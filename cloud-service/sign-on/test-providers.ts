/*
 * Starts a cloud service for a test together with three OpenID Connect providers on web servers of
 * their own, so that signing on goes through real protocol exchanges. Each provider leaves its
 * login page to the code here and everything else to the library, and all share one client and one
 * signing key. The service has to start first, because the providers need its address for their
 * redirect URI; the settings naming the providers can only be written after both.
 */
import { generateKeyPairSync } from "node:crypto";
import { writeFileSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import type { TestContext } from "node:test";
import Provider from "oidc-provider";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startWebServer } from "#testing/web-server.ts";
import { startTestCloud } from "../../background-process/src/api/test-cloud.ts";
import { readForm } from "../web/site-page.ts";
import { CALLBACK_PATH } from "./account-site.ts";

const client = { clientId: "vellmar", clientSecret: "secret of the test" };
const key = generateKeyPairSync("rsa", { modulusLength: 2048 }).privateKey.export({ format: "jwk" });

/** A real provider that believes whatever address is typed into its page, and has verified all but "unverified@…". */
async function startProvider(t: TestContext, serviceAddress: string, { hasEmailInIdToken = false } = {}) {
  // The web server starts before the provider because its address is the issuer. The handler may
  // still name `provider`, since it runs only once a request arrives.
  const issuer = await startWebServer(t, (request, response) => {
    // Without its session it asks every time who is there.
    request.headers.cookie = request.headers.cookie?.replace(/_session[^;]*;? ?/g, "");
    // The library redirects to /interaction/ when it needs a login. `callback()` returns a
    // handler, which is why the request and response follow as a second call.
    void (request.url!.startsWith("/interaction/") ? logIn : provider.callback())(request, response);
  });
  const provider = new Provider(issuer, {
    clients: [
      {
        client_id: client.clientId,
        client_secret: client.clientSecret,
        redirect_uris: [serviceAddress + CALLBACK_PATH],
        token_endpoint_auth_method: "client_secret_post",
      },
    ],
    jwks: { keys: [key] },
    cookies: { keys: ["test"] },
    pkce: { required: () => true },
    claims: { email: ["email", "email_verified"] },
    conformIdTokenClaims: !hasEmailInIdToken,
    features: { devInteractions: { enabled: false } },
    ttl: { Interaction: 600, Session: 600, Grant: 600, AccessToken: 600, IdToken: 600 },
    // No accounts are stored: the typed address serves as id, subject and email at once.
    findAccount: (_, email) => ({
      accountId: email,
      claims: () => ({ sub: email, email, email_verified: !email.startsWith("unverified@") }),
    }),
  });

  async function logIn(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method !== "POST") {
      response.setHeader("content-type", "text/html");
      return void response.end(
        '<!doctype html><form method="post"><input name="email" aria-label="Who are you?"></form>',
      );
    }
    const accountId = (await readForm(request)).get("email")!;
    // Saving a grant along with the login answers the consent prompt in advance, so the flow
    // returns to the service after one form.
    const grant = new provider.Grant({ accountId, clientId: client.clientId });
    grant.addOIDCScope("openid email");
    await provider.interactionFinished(request, response, {
      login: { accountId },
      consent: { grantId: await grant.save() },
    });
  }

  return { issuer, ...client };
}

/** A service with all three ways of signing on; the enterprise owns "corp.example". */
export async function startCloudWithProviders(t: TestContext) {
  const folder = temporaryFolder(t);
  const service = await startTestCloud(t, folder);
  const providers = {
    google: await startProvider(t, service.address),
    apple: await startProvider(t, service.address, { hasEmailInIdToken: true }),
    enterprises: [{ ...(await startProvider(t, service.address)), domains: ["Corp.example"] }],
  };
  writeFileSync(join(folder, "cloud", "sign-on.json"), JSON.stringify(providers));
  return { ...service, folder: join(folder, "cloud") };
}
