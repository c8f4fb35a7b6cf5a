import { z } from "zod";
import { ApiEndpoints } from "./api-endpoints.ts";
import * as enterprise from "./enterprise.ts";
import * as keyloom from "./keyloom.ts";
import * as logs from "./logs.ts";
import { messageList, surveyAnswer } from "./messages.ts";
import { channelName } from "./realtime.ts";
import {
  accountRecord,
  bookmarksAnswer,
  bookmarksBody,
  deviceRecord,
  emailAddress as email,
  historyAnswer,
  historyBody,
  keyset,
  listOf,
  pushBody,
  resealedRecord,
  salts,
  sealedPrivateKey,
  serverId,
  signInAnswer,
  srpNumber,
  srpSalt,
  syncAnswer,
  userDevice,
  userSettings,
} from "./records.ts";
import { commandRequest, generatedCommand } from "./shell-assist.ts";
import { signallingConfiguration } from "./signalling.ts";
import * as team from "./team.ts";

export interface Operation<Body extends z.ZodType = z.ZodType, Answer extends z.ZodType = z.ZodType> {
  method: "GET" | "POST" | "PUT" | "DELETE";
  /** A function takes the `id` of the body, which then travels in the path alone. */
  path: string | ((id: number | string) => string);
  /** For a GET operation this is sent as the query. */
  body: Body;
  answer: Answer;
  /** The operation needs no session. */
  isOpen?: boolean;
  /** Its 401 means a wrong password, not an expired session. */
  provesPassword?: boolean;
  /** Sent in the background: unless the session has ended, its refusal opens no dialog and refreshes no profile. */
  isQuiet?: boolean;
  /** A sync needs it, and sends it once more after a 502 or 503. What else may have gone through is not sent again. */
  isRepeated?: boolean;
}

const operation = <Body extends z.ZodType, Answer extends z.ZodType>(
  method: Operation["method"],
  path: Operation["path"],
  body: Body,
  answer: Answer,
  flags: Pick<Operation, "isOpen" | "provesPassword" | "isQuiet" | "isRepeated"> = {},
): Operation<Body, Answer> => ({ method, path, body, answer, ...flags });

const nothing = z.unknown();
/** SHA-256 of a password, in hexadecimal. */
const passwordHash = z.string().regex(/^[0-9a-f]{64}$/);
const code = z.string().trim().max(100);
const securityToken = z.object({ token: z.string() });
const oneTimeCode = z.object({ security_token: z.string(), otp_token: code });
const newPassword = salts.extend({
  new_password: passwordHash,
  personal_keyset: sealedPrivateKey,
  objects: listOf(resealedRecord),
});
const checkedEmail = z.object({ email, recaptcha: z.string().optional() });
const link = z.object({ url: z.url({ protocol: /^https?$/ }) });
const realtimeToken = z.object({ token: z.string() });
const serverTime = z.string();

/** Every call of the service that this program makes and the service answers. */
export const operations = {
  bulkAccount: operation("GET", ApiEndpoints.bulkAccount, nothing, accountRecord, { isRepeated: true }),
  getInAppMessages: operation("GET", ApiEndpoints.inAppMessages, nothing, messageList, { isQuiet: true }),
  sendFeedback: operation("POST", ApiEndpoints.sendFeedback, surveyAnswer, nothing, { isQuiet: true }),
  getProductboardToken: operation(
    "GET",
    ApiEndpoints.productboardJwt,
    nothing,
    z.object({ jwt: z.string().regex(/^[\w.-]+$/) }),
  ),
  getUserProfile: operation("GET", ApiEndpoints.userProfile, nothing, z.object({ id: serverId })),
  getSettings: operation("GET", ApiEndpoints.settings, nothing, userSettings, { isRepeated: true }),
  updateSettings: operation(
    "PUT",
    ApiEndpoints.settings,
    userSettings.extend({ updated_at: serverTime.optional() }),
    userSettings,
    { isRepeated: true },
  ),
  setFullName: operation(
    "PUT",
    ApiEndpoints.setFullName,
    z.object({ firstName: team.shortName, lastName: team.shortName }),
    nothing,
  ),
  setEmailPreferences: operation(
    "PUT",
    ApiEndpoints.setEmailPreferences,
    z.object({
      monthlyNewsletter: z.boolean(),
      vellmarAcademy: z.boolean(),
      vaultsUpdate: z.enum(["Weekly", "Daily", "No Updates"]),
    }),
    nothing,
  ),

  /** Among "google", "apple" and "enterprise". */
  getSignOnProviders: operation(
    "GET",
    ApiEndpoints.signOnProviders,
    nothing,
    z.object({ providers: z.array(z.string()) }),
    { isOpen: true },
  ),
  detectSsoAction: operation(
    "POST",
    ApiEndpoints.detectSsoAction,
    z.object({ firebase_token: z.string().optional(), apple_id_token: z.string().optional() }),
    z.object({ action: z.string(), email: z.string(), firebase_token: z.string() }),
    { isOpen: true },
  ),
  isEnterpriseEmail: operation(
    "GET",
    ApiEndpoints.checkEmail,
    checkedEmail,
    z.object({ is_enterprise: z.boolean() }),
    { isOpen: true },
  ),
  checkEmailAvailable: operation(
    "GET",
    ApiEndpoints.emailAvailable,
    checkedEmail.extend({
      purpose: z.enum(["sign-up", "log-in"]),
      /** With this, an address also counts as free if the device has never signed in to its account. */
      device_token: z.string().optional(),
    }),
    nothing,
    { isOpen: true },
  ),
  sendEmailCode: operation("POST", ApiEndpoints.emailCode, checkedEmail, nothing, { isOpen: true }),
  checkEmailCode: operation("POST", ApiEndpoints.emailCodeCheck, z.object({ email, code }), nothing, {
    isOpen: true,
  }),
  isAccountRemoved: operation(
    "GET",
    ApiEndpoints.accountRemoved,
    z.object({ user_id: z.coerce.number().pipe(serverId) }),
    z.object({ is_removed: z.boolean() }),
  ),
  confirmEmail: operation("POST", ApiEndpoints.confirmEmail, nothing, nothing),
  changeEmail: operation(
    "PUT",
    ApiEndpoints.changeEmail,
    z.object({ email, security_token: z.string(), otp_token: code.optional() }),
    nothing,
  ),

  login: operation(
    "POST",
    ApiEndpoints.deviceLogin,
    z.object({
      email: z.string(),
      password: passwordHash,
      device: deviceRecord,
      authy_token: code.optional(),
      firebase_token: z.string().optional(),
      domain_sso_token: z.string().optional(),
    }),
    signInAnswer,
    { isOpen: true, provesPassword: true },
  ),
  logout: operation("DELETE", ApiEndpoints.deviceLogout, nothing, nothing),
  getSecurityToken: operation(
    "POST",
    ApiEndpoints.securityToken,
    z.object({ password: passwordHash }),
    securityToken,
    { provesPassword: true },
  ),
  deleteAccount: operation(
    "DELETE",
    ApiEndpoints.deleteAccount,
    z.object({ security_token: z.string(), otp_token: code.optional() }),
    nothing,
  ),

  registerUserAuthy: operation(
    "POST",
    ApiEndpoints.registerUserAuthy,
    z.object({ phone: z.string() }),
    nothing,
  ),
  registerUserTotp: operation(
    "POST",
    ApiEndpoints.registerUserTotp,
    nothing,
    z.object({ secret: z.string(), otpauth_url: z.string() }),
  ),
  enableTwoFactorAuth: operation("POST", ApiEndpoints.enableTwoFactorAuth, oneTimeCode, nothing),
  disableTwoFactorAuth: operation("POST", ApiEndpoints.disableTwoFactorAuth, oneTimeCode, nothing),

  regenerateSpecs: operation("POST", ApiEndpoints.regenerateSpecs, nothing, salts),
  getSrpSalt: operation(
    "GET",
    ApiEndpoints.srpSalt,
    nothing,
    z.object({ identifier: z.string(), salt: srpSalt }),
  ),
  migrateToSRP: operation(
    "POST",
    ApiEndpoints.migrateToSRP,
    z.object({ security_token: z.string(), verifier: srpNumber, salt: srpSalt }),
    nothing,
  ),
  getKeyPair: operation("GET", ApiEndpoints.keyPair, nothing, keyset.partial(), { isRepeated: true }),
  setKeyPair: operation("POST", ApiEndpoints.keyPair, keyset, keyset),
  changePassword: operation(
    "PUT",
    ApiEndpoints.changePassword,
    newPassword.extend({ old_password: passwordHash, authy_token: code.optional() }),
    salts.extend({ token: z.string() }),
    { provesPassword: true },
  ),
  changePasswordWithSecurityToken: operation(
    "PUT",
    ApiEndpoints.changePasswordWithSecurityToken,
    z.object({
      verifier: srpNumber,
      srp_salt: srpSalt,
      personal_keyset: sealedPrivateKey,
      cryptospec: salts,
      security_token: z.string(),
      otp_token: code.optional(),
    }),
    z.object({ token: z.string(), cryptospec: salts }),
  ),
  resetPassword: operation("POST", ApiEndpoints.resetPassword, z.object({ email }), nothing, {
    isOpen: true,
  }),
  sendVerificationCode: operation(
    "POST",
    ApiEndpoints.verificationCode,
    nothing,
    z.object({ now: serverTime, next_retry_available_at: serverTime }),
  ),
  accountRecovery: operation(
    "POST",
    ApiEndpoints.accountRecovery,
    newPassword.extend({ security_token: code, otp_token: code.optional() }),
    salts.extend({
      token: z.string(),
      personal_keyset: keyset.partial().nullish(),
      terminal_objects: syncAnswer,
    }),
  ),

  getDevices: operation("GET", ApiEndpoints.devices, nothing, z.array(userDevice)),
  updateDevice: operation("PUT", ApiEndpoints.updateDevice, deviceRecord, nothing),
  logoutDevice: operation("DELETE", ApiEndpoints.devices, z.object({ id: serverId }), nothing),
  getStaleEncryptionDevices: operation(
    "GET",
    ApiEndpoints.staleEncryptionDevicesList,
    nothing,
    z.object({
      objects: z.array(z.object({ id: serverId, name: z.string(), latest_activity: serverTime })),
    }),
  ),

  getDataSync: operation(
    "GET",
    ApiEndpoints.sync,
    pushBody.pick({ last_answer: true }).extend({ last_synced: serverTime.optional() }),
    syncAnswer,
    { isRepeated: true },
  ),
  sync: operation("POST", ApiEndpoints.sync, pushBody, syncAnswer, { isRepeated: true }),
  syncHistory: operation("POST", ApiEndpoints.historySync, historyBody, historyAnswer, { isRepeated: true }),
  updateLogBookmarks: operation("POST", ApiEndpoints.logBookmarks, bookmarksBody, bookmarksAnswer),
  startLogUpload: operation("POST", ApiEndpoints.logUpload, logs.uploadStart, logs.logRecord, {
    isQuiet: true,
  }),
  presignLogParts: operation("POST", ApiEndpoints.presignParts, logs.partsToPresign, logs.presignedParts, {
    isQuiet: true,
  }),
  completeLogUpload: operation(
    "POST",
    ApiEndpoints.logUploadComplete,
    logs.uploadCompletion,
    logs.completedUpload,
    { isQuiet: true },
  ),
  getLogDownloadUrl: operation("POST", ApiEndpoints.getUrlForDownload, logs.logId, logs.downloadAddress),

  createTeam: operation("POST", ApiEndpoints.team, team.newTeam, team.byId),
  modifyTeam: operation("PUT", ApiEndpoints.modifyTeam, team.teamSettings, nothing),
  leaveTeam: operation("POST", ApiEndpoints.leaveTeam, nothing, nothing),
  getTeamMembers: operation(
    "GET",
    ApiEndpoints.teamMembers,
    nothing,
    z.object({ results: z.array(team.teamMember) }),
  ),
  getTeamMemberStaleEncryption: operation(
    "GET",
    ApiEndpoints.teamMembersStaleEncryption,
    nothing,
    z.object({ objects: z.array(team.teamMember.pick({ user_id: true, email: true, full_name: true })) }),
  ),
  /** Answers with the picture itself. */
  getUserAvatar: operation("GET", ApiEndpoints.getUserAvatar, team.byId, z.custom<Uint8Array>()),
  getAuthorizedKeys: operation("GET", ApiEndpoints.authorizedKeys, nothing, team.authorizedKeys),
  getManagementLink: operation("POST", ApiEndpoints.teamManagementLink, nothing, link),

  getTeamInvites: operation(
    "GET",
    ApiEndpoints.teamInvite,
    nothing,
    z.object({ results: z.array(team.teamInvite) }),
  ),
  inviteTeamMember: operation(
    "POST",
    ApiEndpoints.teamInvite,
    z.object({ email, role: team.memberRole }),
    team.teamInvite,
  ),
  resendTeamInvite: operation("POST", ApiEndpoints.teamInviteResend, team.byId, nothing),
  generateInvitationLink: operation("POST", ApiEndpoints.generateInvitationLink, nothing, link),

  getPublicTeamKeys: operation(
    "GET",
    ApiEndpoints.teamPublicKeys,
    z.object({ user_id: z.coerce.number().pipe(serverId).optional() }),
    team.publicTeamKeys,
  ),
  getVaultKeys: operation("GET", ApiEndpoints.vaultEncryptionKey, nothing, z.array(team.vaultKeyRecord), {
    isRepeated: true,
  }),
  uploadTeamEncryptionKey: operation(
    "POST",
    ApiEndpoints.vaultEncryptionKey,
    z.object({ encrypted_for: serverId, encrypted_key: team.sealedKey }),
    team.vaultKeyRecord,
  ),
  grantAccessToVaults: operation("POST", ApiEndpoints.membersVaults, team.vaultAccess, team.accessAnswer),
  rejectAccessToVaults: operation(
    "POST",
    ApiEndpoints.rejectAccess,
    z.object({ user_id: serverId }),
    team.accessAnswer,
  ),

  getAllVaults: operation("GET", ApiEndpoints.vaults, nothing, team.vaultList),
  createVaults: operation("POST", ApiEndpoints.vaults, team.newVaults, team.vaultList),
  updateVault: operation("PUT", ApiEndpoints.vault, team.vaultChange, team.vaultList),
  deleteVault: operation("DELETE", ApiEndpoints.vault, team.byId, team.vaultList),
  getPersonalVaultLogSettings: operation(
    "GET",
    ApiEndpoints.personalVault,
    nothing,
    z.object({ session_logs_settings: team.logSetting.optional() }),
  ),
  updatePersonalVault: operation(
    "PUT",
    ApiEndpoints.personalVault,
    z.object({ session_logs_settings: team.logSettingChange }),
    team.vaultList,
  ),

  /** Answers 204 for a user without an identity. */
  getKeyloom: operation("GET", ApiEndpoints.keyloom, nothing, keyloom.identity.optional()),
  createKeyloom: operation("POST", ApiEndpoints.keyloom, keyloom.newIdentity, keyloom.identity),
  updateKeyloom: operation("PUT", ApiEndpoints.keyloom, keyloom.identityChange, keyloom.identity),
  deleteKeyloom: operation("DELETE", ApiEndpoints.keyloom, z.object({ security_token: z.string() }), nothing),
  uploadKeyloomPasskeys: operation("PUT", ApiEndpoints.keyloomPasskeys, keyloom.deviceKeys, keyloom.identity),
  updateKeyloomPasskeys: operation(
    "POST",
    ApiEndpoints.keyloomPasskeys,
    keyloom.passkeysChange,
    keyloom.identity,
  ),
  getVaultKeyloomProfiles: operation(
    "GET",
    ApiEndpoints.vaultKeyloomProfiles,
    team.byId,
    z.array(keyloom.memberProfile),
    { isQuiet: true },
  ),

  getRealtimeToken: operation("POST", ApiEndpoints.centrifugoToken, nothing, realtimeToken, {
    isQuiet: true,
  }),
  getSignalingToken: operation("POST", ApiEndpoints.signalingToken, nothing, realtimeToken, {
    isQuiet: true,
  }),
  getSignalingConfiguration: operation(
    "GET",
    ApiEndpoints.signalingConfiguration,
    nothing,
    signallingConfiguration,
    { isOpen: true, isQuiet: true },
  ),
  getSubscriptionToken: operation(
    "POST",
    ApiEndpoints.centrifugoPrivateSubscriptionToken,
    z.object({ channel: channelName }),
    realtimeToken,
    { isQuiet: true },
  ),

  getShellAssistAnswer: operation(
    "POST",
    ApiEndpoints.shellAssist,
    commandRequest,
    generatedCommand.nullish(),
  ),
  markAsExecuted: operation("POST", ApiEndpoints.markAsExecuted, z.object({ id: serverId }), nothing),

  getEnterprise: operation(
    "GET",
    ApiEndpoints.enterprise,
    z.object({ country_code: z.string().optional() }),
    enterprise.enterpriseRecord,
  ),
  createEnterpriseDepartment: operation(
    "POST",
    ApiEndpoints.enterprise,
    z.object({ create_departments: z.tuple([enterprise.newDepartment]) }),
    enterprise.enterpriseDepartment,
  ),
  joinEnterpriseDepartment: operation(
    "POST",
    ApiEndpoints.enterpriseJoin,
    z.object({ department: serverId }),
    nothing,
  ),
  retrievePlaceSuggestions: operation(
    "GET",
    ApiEndpoints.enterpriseLocation,
    z.object({ input: z.string() }),
    z.object({ suggestions: z.array(enterprise.enterpriseLocation).optional() }),
  ),
  getEnterpriseMap: operation(
    "GET",
    ApiEndpoints.getEnterpriseMap,
    z.object({ location: z.string() }),
    z.object({ image: enterprise.inlineImage }),
  ),
  getEnterpriseUsageStatistics: operation(
    "GET",
    ApiEndpoints.enterpriseUsageStatistics,
    nothing,
    enterprise.usageStatistics,
  ),
  sendEnterpriseUsageReport: operation("POST", ApiEndpoints.enterpriseUsageReport, nothing, nothing),
};

type Operations = typeof operations;
export type OperationName = keyof Operations;
export type BodyOf<Name extends OperationName> = z.infer<Operations[Name]["body"]>;
export type AnswerOf<Name extends OperationName> = z.infer<Operations[Name]["answer"]>;

/** The body of a refusal: a message, or messages by field. */
export interface Refusal {
  detail?: string;
  [field: string]: string | string[] | undefined;
}

/** The two refusals by which a client knows that it has to bring a captcha. */
export const MISSING_FIELD = "This field is required.";
/** To a device whose account was reset: what it holds may be the only copy. */
export const ACCOUNT_RESET = "Your account was reset.";
export const INVALID_CAPTCHA = "Invalid reCAPTCHA";

/** HTTP statuses that are specific to the service. */
export const CloudStatus = {
  /** The password is right, and a one-time code is missing or wrong. */
  oneTimeCodeRequired: 487,
  deletionScheduled: 488,
  accessBlocked: 490,
} as const;
