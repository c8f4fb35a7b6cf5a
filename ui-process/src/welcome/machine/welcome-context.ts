import type { UserDevice } from "#shared/actions/account.ts";
import type { BodyOf } from "#shared/cloud/operations.ts";
import { emailAddress } from "#shared/cloud/records.ts";
import type { Failure } from "#shared/failure.ts";
import type { AccountEvent, SignOnWay, SsoResult } from "../../sign-in/account-steps.ts";
import { type EmailCodes, noEmailCodes } from "../../sign-in/email-codes.ts";
import type { LoginParams } from "../../sign-in/form/authorization-state.ts";
import type { VaultRow, VaultsStructure } from "./vault-structures.ts";

export type WelcomeFlowScreen =
  | "intro"
  | "startAuthorization"
  | "dontHaveAccount"
  | "alreadyHaveAccount"
  | "emailVerification"
  | "ipConfirmation"
  | "signUp"
  | "logIn"
  | "passwordConfirmation"
  | "forgotPassword"
  | "resetPasswordSuccess"
  | "otp"
  | "waitingForSso"
  | "getPersonal"
  | "vaultsStructure"
  | "inviteMembers"
  | "importFlow"
  | "otherPlatforms"
  | "emailUpdates"
  | "success";

export type ScreenImage =
  | "features"
  | "vault"
  | "vaultHighlighted"
  | "shield"
  | "lock"
  | "verification"
  | "otherPlatforms"
  | "otherPlatformsActive"
  | "emailUpdates"
  | "gift"
  | "import"
  | "singleVault"
  | "manyVaults"
  | "invite"
  | "teamInfo"
  | "vaultPassword";

type CollaborationMode = "individual" | "team" | "business";
export type EmailUpdates = BodyOf<"setEmailPreferences">;

interface Invite {
  id: string;
  email: string;
}

/** What the user has answered in the steps after the sign-up. Nothing of it is sent before the last one. */
export interface OnboardingData {
  collaborationMode: CollaborationMode;
  /** Nothing on screens that are no step. */
  stepsIndex?: number;
  teamInfo: { teamName: string; ownerFirstName: string; ownerLastName: string };
  vaultsStructure?: VaultsStructure;
  vaults: VaultRow[];
  invites: Invite[];
  emailUpdates: EmailUpdates;
}

export interface WelcomeContext {
  funnelId: string;
  /** The last screen entered. It stays on view while a request of its own runs. */
  screen: WelcomeFlowScreen;
  email: string;
  password: string;
  error?: Failure;
  ssoData?: SsoResult;
  recaptchaToken: string;
  loginParams?: LoginParams;
  verificationData: EmailCodes & { otpToken: string };
  uiState: {
    isSignUpFlow: boolean;
    /** Holds from a refusal for a missing captcha until the service gives another answer. */
    showRecaptcha: boolean;
    authorizationImage: ScreenImage;
    selectedSsoProvider?: SignOnWay;
  };
  onboardingData: OnboardingData;
  mobileDevices: UserDevice[];
  /** How many of the final requests have succeeded: a second "Next" goes on from there. */
  finishedRequests: number;
}

export type WelcomeEvent =
  | AccountEvent
  | {
      type:
        | "GO_TO_AUTHORIZATION_FLOW"
        | "GO_TO_SIGN_UP_SCREEN"
        | "GO_TO_LOG_IN_SCREEN"
        | "HIGHLIGHT_VAULT_IMAGE"
        | "STOP_HIGHLIGHTING_VAULT_IMAGE"
        | "GO_TO_PASSWORD_CONFIRMATION_SCREEN"
        | "LOG_IN_WITH_EMAIL_VALIDATION"
        | "SKIP_GET_PERSONAL_STEP"
        | "SET_SINGLE_VAULT_IMAGE"
        | "SET_MANY_VAULTS_IMAGE"
        | "WORK_ON_MY_OWN"
        | "SKIP_INVITATIONS_STEP"
        | "GO_TO_MAIN_IMPORT_FLOW"
        | "STOP_IMPORT"
        | "SKIP_IMPORT"
        | "GO_TO_OTHER_PLATFORMS_SCREEN";
    }
  | { type: "START_IMPORT"; data: string }
  | { type: "CHANGE_TEAM_NAME" | "CHANGE_OWNER_FIRST_NAME" | "CHANGE_OWNER_LAST_NAME"; data: string }
  | { type: "CHANGE_VAULTS_STRUCTURE"; data: VaultsStructure }
  | { type: "SET_VAULTS"; data: VaultRow[] }
  | { type: "ADD_VAULT" | "CHANGE_VAULT" | "REMOVE_VAULT"; data: VaultRow }
  | { type: "ADD_INVITE" | "CHANGE_INVITE" | "REMOVE_INVITE"; data: Invite }
  | { type: "USER_MOBILE_DEVICES_FETCHED"; data: UserDevice[] }
  | { type: "CHANGE_NEWSLETTER_UPDATES" | "CHANGE_ACADEMY_UPDATES"; data: boolean }
  | { type: "CHANGE_VAULTS_UPDATES"; data: EmailUpdates["vaultsUpdate"] }
  | { type: "CONTINUE"; data?: { collaborationMode: CollaborationMode } };

export const newInvite = (): Invite => ({ id: crypto.randomUUID(), email: "" });

/** Why the service would refuse the address. It is asked only at the end of the flow, too late to correct one. */
export function findRefusal({ email }: Invite): Error | undefined {
  const { error } = emailAddress.safeParse(email);
  return email.trim() && error ? new Error(error.issues[0]!.message) : undefined;
}

export const noTeamInfo = { teamName: "", ownerFirstName: "", ownerLastName: "" };

export const startingContext = (funnelId: string): WelcomeContext => ({
  funnelId,
  screen: "intro",
  email: "",
  password: "",
  recaptchaToken: "",
  verificationData: { ...noEmailCodes, otpToken: "" },
  uiState: { isSignUpFlow: true, showRecaptcha: false, authorizationImage: "features" },
  onboardingData: {
    collaborationMode: "individual",
    teamInfo: noTeamInfo,
    vaults: [],
    invites: [newInvite()],
    emailUpdates: { monthlyNewsletter: false, vellmarAcademy: false, vaultsUpdate: "No Updates" },
  },
  mobileDevices: [],
  finishedRequests: 0,
});
