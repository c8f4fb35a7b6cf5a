/** A page has no environment variables; it asks the other processes for the values that it needs. */
const variables: Partial<Record<string, string>> = globalThis.process?.env ?? {};

const address = (variable: string, fallback: string) => (variables[variable] || fallback).replace(/\/+$/, "");

/** If this is empty, the program runs its own cloud service when it needs one. */
const namedCloudService = address("BACKEND_URL", "");
export const LOCAL_CLOUD_SERVICE = "http://127.0.0.1:7420";
const cloudService = namedCloudService || LOCAL_CLOUD_SERVICE;
const featurePortal = address("VELLMAR_FEATURE_PORTAL", "");

/** The addresses and keys that a build can override, each through its environment variable. */
export const endpoints = {
  namedCloudService,
  /** The address of the service in use; the background process sets it once it is known. */
  cloudService,
  /**
   * The pins for the cloud service's certificates: comma-separated SHA-256 digests of public keys, in hexadecimal.
   */
  cloudServicePins: variables.VELLMAR_BACKEND_PINS?.toLowerCase().match(/[0-9a-f]+/g) ?? [],
  /** Empty if the gateway is below the cloud service's address. */
  signInGateway: address("VELLMAR_GATEWAY_URL", ""),
  realtime: address("VELLMAR_REALTIME_URL", ""),
  signalling: address("VELLMAR_SIGNALLING_URL", ""),
  /** Where users manage their account and sign in by other services. Empty where it lies under the cloud service. */
  accountSite: address("VELLMAR_ACCOUNT_SITE", ""),
  /** The base address of public Keyloom profiles, for the cloud service. Empty where it lies under the service's own. */
  keyloomSite: address("VELLMAR_KEYLOOM_SITE", ""),
  /** Without an address, there are no help pages, no terms and no mobile app. */
  productSite: address("VELLMAR_PRODUCT_SITE", ""),
  /** The page that runs a captcha in a frame of the window. */
  captchaMediator: variables.RECAPTCHA_MEDIATOR_URL ?? "",
  /** Gives the hashes of breached passwords by their first five digits. */
  breachCheck: address("VELLMAR_BREACH_CHECK_URL", ""),
  /** Where users ask for features. Without an address, there is no such place. */
  featurePortals: { general: featurePortal, team: address("VELLMAR_TEAM_FEATURE_PORTAL", featurePortal) },
  /** A cloud service that developers can switch to. */
  developmentService: address("VELLMAR_DEVELOPMENT_URL", ""),
  /** The application id for which keys are made on security keys. OpenSSH wants it to begin with "ssh:". */
  securityKeyApplication: variables.VELLMAR_FIDO_APPLICATION || "ssh:vellmar",
  supportEmail: variables.VELLMAR_SUPPORT_EMAIL || "support@localhost",
  /** The clouds whose machines a group can follow. The region takes the place of "{region}". */
  clouds: {
    ec2: address("VELLMAR_EC2_URL", "https://ec2.{region}.amazonaws.com"),
    lightsail: address("VELLMAR_LIGHTSAIL_URL", "https://lightsail.{region}.amazonaws.com"),
    azureLogin: address("VELLMAR_AZURE_LOGIN_URL", "https://login.microsoftonline.com"),
    azureManagement: address("VELLMAR_AZURE_MANAGEMENT_URL", "https://management.azure.com"),
    digitalOcean: address("VELLMAR_DIGITALOCEAN_URL", "https://api.digitalocean.com"),
  },
  /** Without an address, crash reports stay on this machine. */
  crashReports: address("VELLMAR_CRASH_REPORTS_URL", ""),
  /** Without an address, there are no updates. */
  updateFeed: address("VELLMAR_UPDATE_URL", ""),
};
