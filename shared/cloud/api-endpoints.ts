const vaultsPath = "/api/v4.1/team/vault/";
const invitesPath = "/api/v3/team/invite/";
const uploadsPath = "/api/v4/terminal/history/log/upload/";

type Id = number | string;

/** The cloud service's endpoints, relative to its address. */
export const ApiEndpoints = {
  // The account
  bulkAccount: "/api/v4/bulk/account/",
  userProfile: "/api/v3/account/profile/",
  settings: "/api/v3/setting/mobile/",
  securityToken: "/api/v4/auth/security/token/",
  setFullName: "/api/v4/user/full-name/",
  setEmailPreferences: "/api/v4/user/email/preferences/",
  changeEmail: "/api/v4/user/email/",
  confirmEmail: "/api/v2/account/email/confirm/",
  emailAvailable: "/api/v4/auth/email/available/",
  emailCode: "/api/v4/auth/email/code/",
  emailCodeCheck: "/api/v4/auth/email/code/check/",
  changePassword: "/api/v4/auth/device/password/",
  changePasswordWithSecurityToken: "/api/v4.1/auth/device/password/",
  resetPassword: "/api/v3/password/reset/",
  accountRecovery: "/api/v4/auth/device/password/recovery/",
  verificationCode: "/api/v3/user/password/recovery/verification-code/",
  deleteAccount: "/api/v4/account/delete/",
  accountRemoved: "/api/v4/account/removed/",
  getUserAvatar: (userId: Id) => `/api/v4/account/${userId}/avatar/`,

  // Two-factor sign-in
  registerUserAuthy: "/api/v4.1/auth/otp/authy/register/",
  registerUserTotp: "/api/v4.1/auth/otp/totp/register/",
  enableTwoFactorAuth: "/api/v4/auth/otp/enable/",
  disableTwoFactorAuth: "/api/v4/auth/otp/disable/",

  // Keys
  regenerateSpecs: "/api/v3/crypto/regenerate/",
  encryptionKey: "/api/v4/keyserver/key/encryption/",
  keyPair: "/api/v3/keyserver/key/my/",
  teamPublicKeys: "/api/v3/keyserver/key/team/",
  migrateToSRP: "/api/v3/user/srp/",
  srpSalt: "/api/v3/user/srp/initial-data/",

  // Records
  sync: "/api/v4/terminal/sync/",
  syncWithoutSharedTeamData: "/api/v3/terminal/bulk/",
  historySync: "/api/v5/terminal/history-sync/",
  inAppMessages: "/api/v3/in-app-messages/",

  // Devices
  staleEncryptionDevicesList: "/api/v3/auth/device/stale-encryption/",
  updateDevice: "/api/v3/user/device/current/",
  deviceLogin: "/api/v3.3/auth/device/login/",
  deviceLogout: "/api/v3/auth/device/logout/current/",
  devices: "/api/v3/user/device/",

  // The team
  team: "/api/v3/team/",
  teamManagementLink: "/api/v3/team/management-link/",
  teamInvite: invitesPath,
  teamInviteResend: (inviteId: Id) => `${invitesPath}resend/${inviteId}/`,
  teamSeats: "/api/v3/team/seats/occupied/",
  teamMembersStaleEncryption: "/api/v3/team/member/stale-encryption/",
  teamMembers: "/api/v3/team/member/",
  authorizedKeys: "/api/v4/terminal/authorized-keys/",
  modifyTeam: "/api/v3/team/modify/",
  generateInvitationLink: "/api/v4/team/invite/url/",
  leaveTeam: "/api/v3/team/leave/",

  // Vaults
  vaults: vaultsPath,
  vault: (vaultId: Id) => `${vaultsPath}${encodeURIComponent(vaultId)}/`,
  personalVault: `${vaultsPath}personal/`,
  vaultEncryptionKey: "/api/v4/team/vault/keys/",
  membersVaults: "/api/v4/team/vault/members/",
  rejectAccess: `${vaultsPath}reject-access/`,

  // Keyloom
  keyloom: "/api/v4/keyloom/",
  keyloomPasskeys: "/api/v4/keyloom/passkeys/",
  vaultKeyloomProfiles: (vaultId: Id) => `${vaultsPath}${encodeURIComponent(vaultId)}/keyloom/`,

  // Realtime and terminal sharing
  centrifugoToken: "/api/v3/auth/device/centrifugo/token/",
  centrifugoPrivateSubscriptionToken: "/api/v3/auth/device/centrifugo/subscribe/token/",
  centrifugoWebsocket: "/centrifugo/connection/websocket",
  signalingToken: "/api/v4/auth/device/signaling/",
  signalingConfiguration: "/signaling/configuration/",

  // Session logs
  logUpload: uploadsPath,
  logBookmarks: "/api/v4/terminal/history/log/bookmark/",
  presignParts: (uploadId: Id) => `${uploadsPath}${uploadId}/presign_parts/`,
  logUploadComplete: (uploadId: Id) => `${uploadsPath}${uploadId}/complete/`,
  getUrlForDownload: (uploadId: Id) => `${uploadsPath}${uploadId}/presign_retrieve/`,

  // Enterprises
  enterprise: "/api/v4/team/enterprise/",
  enterpriseJoin: "/api/v4/team/enterprise/join/",
  enterpriseLocation: "/api/v4/team/enterprise/location/",
  getEnterpriseMap: "/api/v4/team/enterprise/map/",
  enterpriseUsageStatistics: "/api/v4/team/enterprise/usage-statistics/",
  enterpriseUsageReport: "/api/v4/team/enterprise/usage-report/",

  // The rest
  productboardJwt: "/api/v4/user/productboard/jwt/",
  sendFeedback: "/api/v4.1/nps/survey/",
  signOnProviders: "/api/v4.1/auth/sso/providers/",
  detectSsoAction: "/api/v4.1/auth/sso/firebase/detect_action/",
  checkEmail: "/api/v4.1/auth/sso/domain/check_email/",
  shellAssist: "/api/v4/terminal/shell-assist/",
  markAsExecuted: "/api/v4/terminal/shell-assist/mark_as_executed",
} as const;

/** The path of the sync socket, which is not below `/api/`. */
export const SYNC_SOCKET_PATH = "/ws/v5/terminal/sync/";
/** Each sign-in exchange has a socket of its own, with the exchange's name at the end. */
export const GATEWAY_PATH = "/gateway/";
