export const SSO_PROVIDERS = ["google", "apple"] as const;
export type SsoProvider = (typeof SSO_PROVIDERS)[number];

/** What the user knows each way of signing on as. */
export const SIGN_ON_TITLES = { google: "Google", apple: "Apple", enterprise: "SAML SSO" };

/** How long a user may take at the provider, and how long the ticket that they come back with is good. */
export const SIGN_ON_MS = 15 * 60 * 1000;

/** Where the account site lies below the address of the cloud service. */
export const ACCOUNT_SITE_PATH = "/account";

/** The links with which the account site leads back into the program. */
export const CONTINUE_SSO_LINK = "vellmar://app/continue-sso";
export const CONTINUE_ENTERPRISE_SSO_LINK = "vellmar://app/continue-enterprise-sso";
