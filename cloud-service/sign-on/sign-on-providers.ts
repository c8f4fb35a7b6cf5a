import { existsSync, readFileSync } from "node:fs";
import { z } from "zod";
import { SSO_PROVIDERS } from "#shared/cloud/sign-on.ts";
import { isProtectedAddress } from "#shared/loopback.ts";

const issuer = z.url().refine(isProtectedAddress, "An issuer must use TLS, unless it is on this machine.");

const client = z.object({ issuer, clientId: z.string(), clientSecret: z.string() });

const settings = z.object({
  google: client.optional(),
  apple: client.optional(),
  enterprises: z.array(client.extend({ domains: z.array(z.string().toLowerCase()) })).default([]),
});

/** An OpenID Connect provider whose client this service is. An enterprise's speaks for its domains only. */
export interface Provider extends z.infer<typeof client> {
  domains?: string[];
}

export const domainOf = (email: string) => email.slice(email.lastIndexOf("@") + 1).toLowerCase();

/** The providers that the operator has set up. The file is read at each use, so a change needs no restart. */
export class SignOnProviders {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  list(): string[] {
    const all = this.#read();
    return [
      ...SSO_PROVIDERS.filter((name) => all[name]),
      ...(all.enterprises.length > 0 ? ["enterprise"] : []),
    ];
  }

  find(name: string): Provider | undefined {
    const known = SSO_PROVIDERS.find((each) => each === name);
    return known && this.#read()[known];
  }

  findEnterprise(email: string): Provider | undefined {
    return this.#read().enterprises.find(({ domains }) => domains.includes(domainOf(email)));
  }

  #read(): z.infer<typeof settings> {
    try {
      if (existsSync(this.#path)) return settings.parse(JSON.parse(readFileSync(this.#path, "utf8")));
    } catch (error) {
      // Signing in by e-mail must go on. The message of a syntax error would quote the file, secrets and all.
      const reason = error instanceof z.ZodError ? z.prettifyError(error) : "It is no readable JSON.";
      console.error(`sign-on.json is not used. ${reason}`);
    }
    return { enterprises: [] };
  }
}
