/** A page has no environment variables; it gets what it needs from the other processes. */
const variables: Record<string, string | undefined> = globalThis.process?.env ?? {};

/** Where the cloud service runs that belongs to this program: on this machine, unless another is named. */
const ownService = variables.BACKEND_URL || "http://127.0.0.1:7420";

/** Every address that a build of the program can have of its own. */
export const serviceAddresses = {
  cloudService: ownService,
  /** Where users manage their account and sign in by other services. */
  accountSite: variables.VELLMAR_ACCOUNT_SITE || `${ownService}/account`,
  productSite: variables.VELLMAR_PRODUCT_SITE || `${ownService}/about`,
};
