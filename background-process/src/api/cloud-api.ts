import { ApiEndpoints, SYNC_SOCKET_PATH } from "#shared/cloud/api-endpoints.ts";
import {
  type AnswerOf,
  type BodyOf,
  type Operation,
  type OperationName,
  operations,
} from "#shared/cloud/operations.ts";
import type { DeviceRecord, PushBody, SyncAnswer } from "#shared/cloud/records.ts";
import { HttpError } from "#shared/errors.ts";
import { failureOf } from "#shared/failure.ts";
import type { KeyServer } from "../encryption/key-server.ts";
import type { HistoryApi, HistorySyncRequest, HistorySyncResponse } from "../history/history-wire.ts";
import { ApiClient, withQueryString } from "./api-client.ts";
import { newestOf } from "./newest-of.ts";
import { SyncWebSocketRunner } from "./sync-web-socket-runner.ts";

/** The cloud service's operations. Responses are validated here and typed from here on. */
export class CloudApi extends ApiClient implements KeyServer, HistoryApi {
  bulkAccount = newestOf(() => this.#call("bulkAccount"));
  getInAppMessages = newestOf(() => this.#call("getInAppMessages"));
  sendFeedback = (answer: BodyOf<"sendFeedback">) => this.#call("sendFeedback", answer);
  getProductboardToken = () => this.#call("getProductboardToken");
  getUserProfile = () => this.#call("getUserProfile");
  getSettings = (signal?: AbortSignal) => this.#call("getSettings", undefined, signal);
  updateSettings = (settings: BodyOf<"updateSettings">, signal?: AbortSignal) =>
    this.#call("updateSettings", settings, signal);
  setFullName = (name: BodyOf<"setFullName">) => this.#call("setFullName", name);
  setEmailPreferences = (body: BodyOf<"setEmailPreferences">) => this.#call("setEmailPreferences", body);

  getSignOnProviders = () => this.#call("getSignOnProviders");
  detectSsoAction = (tokens: BodyOf<"detectSsoAction">) => this.#call("detectSsoAction", tokens);
  isEnterpriseEmail = (email: string, recaptcha?: string) =>
    this.#call("isEnterpriseEmail", { email, recaptcha });
  checkEmailAvailable = (checked: BodyOf<"checkEmailAvailable">) =>
    this.#call("checkEmailAvailable", checked);
  sendEmailCode = (email: string, recaptcha?: string) => this.#call("sendEmailCode", { email, recaptcha });
  checkEmailCode = (email: string, code: string) => this.#call("checkEmailCode", { email, code });
  isAccountRemoved = async (user_id: number) =>
    (await this.#call("isAccountRemoved", { user_id })).is_removed;
  confirmEmail = () => this.#call("confirmEmail");
  changeEmail = (body: BodyOf<"changeEmail">) => this.#call("changeEmail", body);

  login = (body: BodyOf<"login">) => this.#call("login", body);
  /** Takes the ending session's token explicitly, because the client may have a new one by then. */
  logout = (token: string) =>
    this.delete(ApiEndpoints.deviceLogout, undefined, { token, shouldEmitErrorEvents: false });
  getSecurityToken = (password: string) => this.#call("getSecurityToken", { password });
  deleteAccount = (body: BodyOf<"deleteAccount">) => this.#call("deleteAccount", body);

  registerUserAuthy = (phone: string) => this.#call("registerUserAuthy", { phone });
  registerUserTotp = () => this.#call("registerUserTotp");
  enableTwoFactorAuth = (body: BodyOf<"enableTwoFactorAuth">) => this.#call("enableTwoFactorAuth", body);
  disableTwoFactorAuth = (body: BodyOf<"disableTwoFactorAuth">) => this.#call("disableTwoFactorAuth", body);

  regenerateSpecs = () => this.#call("regenerateSpecs");
  getSrpSalt = () => this.#call("getSrpSalt");
  migrateToSRP = (body: BodyOf<"migrateToSRP">) => this.#call("migrateToSRP", body);
  getKeyPair = () => this.#call("getKeyPair");
  setKeyPair = (keyset: BodyOf<"setKeyPair">) => this.#call("setKeyPair", keyset);
  changePassword = (body: BodyOf<"changePassword">) => this.#call("changePassword", body);
  changePasswordWithSecurityToken = (body: BodyOf<"changePasswordWithSecurityToken">) =>
    this.#call("changePasswordWithSecurityToken", body);
  resetPassword = (email: string) => this.#call("resetPassword", { email });
  sendVerificationCode = () => this.#call("sendVerificationCode");
  accountRecovery = (body: BodyOf<"accountRecovery">) => this.#call("accountRecovery", body);

  getDevices = () => this.#call("getDevices");
  updateDevice = (device: DeviceRecord) => this.#call("updateDevice", device);
  logoutDevice = (id: number) => this.#call("logoutDevice", { id });
  getStaleEncryptionDevices = () => this.#call("getStaleEncryptionDevices");

  /** Fetches all records, or only those changed since the given time. */
  getDataSync = (query: BodyOf<"getDataSync">, signal?: AbortSignal) =>
    this.#call("getDataSync", query, signal);
  sync = (body: PushBody, signal?: AbortSignal) => this.#call("sync", body, signal);
  updateLogBookmarks = (body: BodyOf<"updateLogBookmarks">) => this.#call("updateLogBookmarks", body);
  startLogUpload = (body: BodyOf<"startLogUpload">) => this.#call("startLogUpload", body);
  presignLogParts = (id: number, presign_parts: BodyOf<"presignLogParts">["presign_parts"]) =>
    this.#call("presignLogParts", { id, presign_parts });
  completeLogUpload = (id: number, parts: BodyOf<"completeLogUpload">["parts"]) =>
    this.#call("completeLogUpload", { id, parts });
  getLogDownloadUrl = (id: number) => this.#call("getLogDownloadUrl", { id });

  syncHistory(request: HistorySyncRequest): Promise<HistorySyncResponse> {
    return this.#call("syncHistory", request as unknown as BodyOf<"syncHistory">);
  }

  /** The same push as `sync`. Sets that came before an error go to `onPartialAnswer`. */
  async wsSync(
    body: PushBody,
    signal: AbortSignal,
    onPartialAnswer?: (sets: SyncAnswer) => unknown,
  ): Promise<SyncAnswer> {
    await this.locate();
    const { api_token } = this;
    const { "content-type": _, ...loginPayload } = this.getDefaultHeaders();
    const agent = this.addresses.agentFor(this.base_url);
    const session = AbortSignal.any([signal, this.sessionSignal]);
    const runner = new SyncWebSocketRunner(this.baseWSUrl, loginPayload, session, {
      agent,
      silenceMs: this.silenceMs,
    });
    try {
      return check(operations.sync, await runner.run(body, onPartialAnswer));
    } catch (error) {
      if (HttpError.ignorableAPIError(error)) this.addresses.forget();
      this.reportStatus(failureOf(error).status ?? 0, SYNC_SOCKET_PATH, api_token);
      throw error;
    }
  }

  createTeam = (team: BodyOf<"createTeam">) => this.#call("createTeam", team);
  modifyTeam = (settings: BodyOf<"modifyTeam">) => this.#call("modifyTeam", settings);
  leaveTeam = () => this.#call("leaveTeam");
  getTeamMembers = newestOf(() => this.#call("getTeamMembers"));
  getTeamMemberStaleEncryption = () => this.#call("getTeamMemberStaleEncryption");
  getUserAvatar = (userId: number) => this.download(ApiEndpoints.getUserAvatar(userId));
  getAuthorizedKeys = () => this.#call("getAuthorizedKeys");
  getManagementLink = () => this.#call("getManagementLink");

  getTeamInvites = newestOf(() => this.#call("getTeamInvites"));
  inviteTeamMember = (invite: BodyOf<"inviteTeamMember">) => this.#call("inviteTeamMember", invite);
  resendTeamInvite = (id: number) => this.#call("resendTeamInvite", { id });
  generateInvitationLink = () => this.#call("generateInvitationLink");

  getMemberPublicKey = (user_id: number) => this.#call("getPublicTeamKeys", { user_id });
  getPublicTeamKeys = () => this.#call("getPublicTeamKeys");
  getVaultKeys = () => this.#call("getVaultKeys");
  uploadTeamEncryptionKey = (key: BodyOf<"uploadTeamEncryptionKey">) =>
    this.#call("uploadTeamEncryptionKey", key);
  grantAccessToVaults = (access: BodyOf<"grantAccessToVaults">) => this.#call("grantAccessToVaults", access);
  rejectAccessToVaults = (member: BodyOf<"rejectAccessToVaults">) =>
    this.#call("rejectAccessToVaults", member);

  getAllVaults = newestOf(() => this.#call("getAllVaults"));
  createVaults = (vaults: BodyOf<"createVaults">["vaults"]) => this.#call("createVaults", { vaults });
  updateVault = (id: number, changes: Omit<BodyOf<"updateVault">, "id">) =>
    this.#call("updateVault", { ...changes, id });
  deleteVault = (id: number) => this.#call("deleteVault", { id });
  getPersonalVaultLogSettings = newestOf(() => this.#call("getPersonalVaultLogSettings"));
  updatePersonalVault = (changes: BodyOf<"updatePersonalVault">) =>
    this.#call("updatePersonalVault", changes);

  /** Undefined makes the device destroy its passkeys, so nothing but a 204 may lead to it. */
  async getKeyloom(): Promise<AnswerOf<"getKeyloom">> {
    const options = { isQuiet: true, expectsBody: (status: number) => status !== 204 };
    return check(operations.getKeyloom, await this.get(ApiEndpoints.keyloom, options));
  }
  createKeyloom = (fields: BodyOf<"createKeyloom">) => this.#call("createKeyloom", fields);
  updateKeyloom = (changes: BodyOf<"updateKeyloom">) => this.#call("updateKeyloom", changes);
  deleteKeyloom = (security_token: string) => this.#call("deleteKeyloom", { security_token });
  uploadKeyloomPasskeys = (keys: BodyOf<"uploadKeyloomPasskeys">) =>
    this.#call("uploadKeyloomPasskeys", keys);
  updateKeyloomPasskeys = (change: BodyOf<"updateKeyloomPasskeys">) =>
    this.#call("updateKeyloomPasskeys", change);
  getVaultKeyloomProfiles = (id: number) => this.#call("getVaultKeyloomProfiles", { id });

  getRealtimeToken = () => this.#call("getRealtimeToken");
  getSignalingToken = (signal: AbortSignal) => this.#call("getSignalingToken", undefined, signal);
  getSignalingConfiguration = (signal: AbortSignal) =>
    this.#call("getSignalingConfiguration", undefined, signal);
  getSubscriptionToken = (channel: string) => this.#call("getSubscriptionToken", { channel });

  getShellAssistAnswer = (request: BodyOf<"getShellAssistAnswer">) =>
    this.#call("getShellAssistAnswer", request);
  markAsExecuted = (id: number) => this.#call("markAsExecuted", { id });

  getEnterprise = (country_code?: string) => this.#call("getEnterprise", { country_code });
  createEnterpriseDepartment = (body: BodyOf<"createEnterpriseDepartment">) =>
    this.#call("createEnterpriseDepartment", body);
  joinEnterpriseDepartment = (department: number) => this.#call("joinEnterpriseDepartment", { department });
  retrievePlaceSuggestions = (query: BodyOf<"retrievePlaceSuggestions">) =>
    this.#call("retrievePlaceSuggestions", query);
  getEnterpriseMap = (location: string) => this.#call("getEnterpriseMap", { location });
  getEnterpriseUsageStatistics = () => this.#call("getEnterpriseUsageStatistics");
  sendEnterpriseUsageReport = () => this.#call("sendEnterpriseUsageReport");

  async #call<Name extends OperationName>(
    name: Name,
    fields?: BodyOf<Name>,
    signal?: AbortSignal,
  ): Promise<AnswerOf<Name>> {
    const operation: Operation = operations[name];
    const { method, provesPassword, isQuiet, isRepeated } = operation;
    const { path, body } = locate(operation, fields);
    const isReading = method === "GET";
    const answer = await this.http(isReading ? withQueryString(path, Object(body)) : path, {
      shouldEmitErrorEvents: !provesPassword,
      isQuiet,
      isRepeated,
      options: { method, body: isReading || body === undefined ? undefined : JSON.stringify(body), signal },
    });
    return check(operation, answer) as AnswerOf<Name>;
  }
}

function locate({ path }: Operation, body: unknown): { path: string; body: unknown } {
  if (typeof path === "string") return { path, body };
  const { id, ...rest } = body as { id: number };
  return { path: path(id), body: rest };
}

/** An invalid response is treated like no response. */
function check<Answer>({ answer: schema }: { answer: Operation["answer"] }, answer: unknown): Answer {
  const checked = schema.safeParse(answer);
  if (checked.success) return checked.data as Answer;
  throw HttpError.connectionAborted();
}
