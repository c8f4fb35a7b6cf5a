import { USER_ALREADY_EXISTS } from "#shared/cloud/gateway.ts";
import { type AnswerOf, type BodyOf, MISSING_FIELD, type OperationName } from "#shared/cloud/operations.ts";
import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import { describeAccount } from "../accounts/account-record.ts";
import { type Account, drawSalts, drawSrpSpecs, timeText } from "../accounts/accounts.ts";
import { setPassword, specsOfHash } from "../accounts/new-password.ts";
import { guesserWith, WRONG_PASSWORD } from "../accounts/passwords.ts";
import { signPortalToken } from "../accounts/portal-token.ts";
import type { Session } from "../accounts/sessions.ts";
import { describeKeys, identify, signIn } from "../accounts/sign-in.ts";
import { makeEnterpriseHandlers } from "../enterprises/enterprise-handlers.ts";
import { makeKeyloomHandlers } from "../keyloom/keyloom-handlers.ts";
import { makeLogHandlers } from "../logs/log-handlers.ts";
import { makeRealtimeHandlers } from "../realtime/realtime-handlers.ts";
import type { ServiceParts } from "../service-parts.ts";
import { SIGN_ON_EXPIRED } from "../sign-on/tickets.ts";
import { makeSignallingHandlers } from "../signalling/signalling-handlers.ts";
import type { JsonText } from "../sync/records.ts";
import { makeTeamHandlers } from "../teams/team-handlers.ts";
import { Refused } from "../web/refused.ts";

type Answer<Name extends OperationName> = AnswerOf<Name> | JsonText;

/** The handler of each operation. Operations that need no sign-in get no session. */
export type Handlers = {
  [Name in OperationName]: (
    body: BodyOf<Name>,
    session: Session,
    /** The client's network address. */
    address?: string,
  ) => Answer<Name> | Promise<Answer<Name>>;
};

export function makeHandlers(parts: ServiceParts): Handlers {
  const { database, accounts, sessions, passwords, secondFactor, codes, links, records, history } = parts;
  const { captchas, signOnProviders, tickets } = parts;

  /** Checks the security token that proves the password, and the one-time code if the account has a second factor. */
  const confirm = ({ account }: Session, securityToken: string, oneTimeCode: string | undefined) => {
    passwords.requireSecurityToken(account, securityToken);
    secondFactor.requireCode(account, oneTimeCode);
  };
  const logOut = (account: Account, deviceId: number) =>
    database.transaction(() => {
      sessions.end(deviceId);
      parts.keylooms.noteLogOut(account, deviceId);
    });
  const refuseTakenEmail = (
    email: string,
    purpose: "sign-up" | "log-in" = "sign-up",
    deviceToken?: string,
  ) => {
    const holder = purpose === "log-in" ? accounts.findForLogIn(email) : accounts.find(email);
    if (!holder || (deviceToken && !sessions.isKnownDevice(holder, deviceToken))) return;
    throw Refused.field("email", USER_ALREADY_EXISTS);
  };

  return {
    ...makeTeamHandlers(parts),
    ...makeEnterpriseHandlers(parts),
    ...makeKeyloomHandlers(parts),
    ...makeRealtimeHandlers(parts),
    ...makeSignallingHandlers(parts),
    ...makeLogHandlers(parts),

    bulkAccount: (_, { account }) => describeAccount(parts, account),
    getInAppMessages: (_, { account }) => ({
      meta: { dot_type: null },
      objects: parts.messages.list(account),
    }),
    sendFeedback: (answer, { account }) => parts.messages.takeSurveyAnswer(account, answer),
    getProductboardToken: async (_, { account }) => ({ jwt: await signPortalToken(account) }),
    getUserProfile: (_, { account }) => ({ id: account.id }),
    getSettings: (_, { account }) => JSON.parse(account.settings),
    updateSettings(body, { account }) {
      // Devices detect changes by this time, which has a resolution of one second.
      const former = parseBackendTimeFormat(JSON.parse(account.settings).updated_at).getTime();
      const settings = { ...body, updated_at: timeText(Math.max(Date.now(), former + 1000)) };
      accounts.change(account.id, { settings: JSON.stringify(settings) });
      return settings;
    },
    setFullName({ firstName, lastName }, { account }) {
      if (!firstName && !lastName) throw Refused.field("firstName", MISSING_FIELD);
      accounts.change(account.id, { full_name: `${firstName} ${lastName}`.trim() });
    },
    setEmailPreferences(preferences, { account }) {
      database.run(
        "INSERT OR REPLACE INTO email_preferences VALUES (?, ?)",
        account.id,
        JSON.stringify(preferences),
      );
    },

    getShellAssistAnswer: (request, { account }) => parts.shellAssist.generate(account, request),
    markAsExecuted: ({ id }, { account }) => parts.shellAssist.markAsExecuted(account, id),

    getSignOnProviders: () => ({ providers: signOnProviders.list() }),
    detectSsoAction({ firebase_token = "" }) {
      const ticket = tickets.find(firebase_token, false);
      if (!ticket) throw Refused.field("firebase_token", SIGN_ON_EXPIRED);
      return { ...tickets.detectAction(ticket), firebase_token };
    },
    // An enterprise's sign-on can only log in, so a newcomer has to be led to the sign-up by e-mail.
    isEnterpriseEmail: ({ email }) => ({
      is_enterprise: Boolean(signOnProviders.findEnterprise(email) && accounts.find(email)),
    }),
    async checkEmailAvailable({ email, recaptcha, purpose, device_token }) {
      await captchas.require(email, recaptcha);
      refuseTakenEmail(email, purpose, device_token);
    },
    async sendEmailCode({ email, recaptcha }) {
      await captchas.require(email, recaptcha);
      refuseTakenEmail(email);
      codes.send("sign-up", email);
    },
    checkEmailCode({ email, code }) {
      if (!codes.isRight("sign-up", email, code))
        throw Refused.field("code", "The code is wrong or has expired.");
    },
    isAccountRemoved({ user_id }, { deviceId }) {
      const account = accounts.get(user_id);
      // Another service has given the device this id, if the account here does not know the device.
      const isThere =
        account?.deleted_at === null && sessions.isKnownDevice(account, sessions.tokenOf(deviceId));
      return { is_removed: !isThere };
    },
    confirmEmail: (_, { account }) => links.send("confirm-email", account),
    changeEmail({ email, security_token, otp_token }, { account }) {
      passwords.requireSecurityToken(account, security_token);
      // Before a code is asked for, or the refusal would stand under that.
      if (accounts.find(email)?.id !== account.id) refuseTakenEmail(email);
      secondFactor.requireCode(account, otp_token);
      accounts.chooseAddress(account, email);
    },

    async login({ password, device, authy_token, ...names }, _, address) {
      const { account, ticket } = identify(parts, names);
      const guesser = passwords.guesserIn(address);
      if (!(await passwords.isHashRight(account, password, guesser))) throw new Refused(401, WRONG_PASSWORD);
      return signIn(parts, accounts.get(account.id), { device, guesser }, authy_token, ticket);
    },
    logout: (_, { account, deviceId }) => logOut(account, deviceId),
    async getSecurityToken({ password }, session) {
      const { account } = session;
      if (!(await passwords.isHashRight(account, password, guesserWith(session))))
        throw new Refused(401, "Wrong password.");
      return { token: passwords.issueSecurityToken(account) };
    },
    deleteAccount({ security_token, otp_token }, session) {
      confirm(session, security_token, otp_token);
      links.send("delete-account", session.account);
    },

    registerUserAuthy() {
      throw new Refused(400, "Codes by Authy are not available.");
    },
    registerUserTotp: (_, { account }) => secondFactor.register(account),
    enableTwoFactorAuth({ security_token, otp_token }, { account }) {
      passwords.requireSecurityToken(account, security_token);
      secondFactor.enable(account, otp_token);
    },
    disableTwoFactorAuth({ security_token, otp_token }, session) {
      confirm(session, security_token, otp_token);
      secondFactor.disable(session.account);
    },

    // The salts only take effect when a password change sends them back.
    regenerateSpecs: () => drawSalts(),
    getSrpSalt: (_, { account }) => ({ identifier: account.identifier, salt: drawSrpSpecs().salt }),
    migrateToSRP({ security_token, verifier, salt }, { account }) {
      passwords.requireSecurityToken(account, security_token);
      // Repeated after a lost answer, it has nothing left to do; it must not set a password without the second factor.
      if (account.encryption_schema === "v5") return;
      accounts.change(account.id, { verifier, srp_salt: salt, encryption_schema: "v5" });
    },
    getKeyPair: (_, { account }) => (account.keyset ? JSON.parse(account.keyset) : {}),
    setKeyPair: (body, { account }) =>
      database.transaction(() => {
        if (accounts.get(account.id).keyset) throw Refused.field("error", "There is a key pair already.");
        const keyset = { ...body, id: account.id };
        accounts.change(account.id, { keyset: JSON.stringify(keyset) });
        return keyset;
      }),
    async changePassword(body, session) {
      const { salt, hmac_salt, new_password, old_password, personal_keyset, objects, authy_token } = body;
      if (!(await passwords.isHashRight(session.account, old_password, guesserWith(session)))) {
        throw Refused.field("old_password", "Wrong password.");
      }
      secondFactor.requireCode(session.account, authy_token);
      const specs = await specsOfHash(new_password);
      const salts = { salt, hmac_salt };
      return { token: setPassword(parts, session, { ...specs, salts, personal_keyset, objects }), ...salts };
    },
    changePasswordWithSecurityToken(body, session) {
      const { verifier, srp_salt, personal_keyset, cryptospec, security_token, otp_token } = body;
      confirm(session, security_token, otp_token);
      const token = setPassword(parts, session, { verifier, srp_salt, salts: cryptospec, personal_keyset });
      return { token, cryptospec };
    },
    resetPassword({ email }) {
      const account = accounts.find(email);
      if (!account) throw Refused.field("email", "There is no account with this email address.");
      links.send("reset-account", account);
    },
    sendVerificationCode(_, { account }) {
      const next = codes.send("recovery", account.email);
      return { now: timeText(), next_retry_available_at: timeText(next) };
    },
    async accountRecovery(body, session) {
      const { salt, hmac_salt, new_password, personal_keyset, objects, security_token, otp_token } = body;
      const { account } = session;
      if (!codes.isRight("recovery", account.email, security_token)) {
        throw Refused.field("security_token", "The code is wrong or has expired.");
      }
      secondFactor.requireCode(account, otp_token);
      const specs = await specsOfHash(new_password);
      return database.transaction(() => {
        const salts = { salt, hmac_salt };
        const token = setPassword(parts, session, { ...specs, salts, personal_keyset, objects });
        codes.use("recovery", account.email);
        // A user who may not sync gets no records, and a time that makes their next sync pull everything.
        const terminal_objects = parts.rights.lacksSecondFactor(account)
          ? { now: timeText(0) }
          : JSON.parse(records.pull(session).text);
        return { token, ...describeKeys(accounts.get(account.id)), terminal_objects };
      });
    },

    getDevices: (_, session) => sessions.listDevices(session).filter(({ is_signed_in }) => is_signed_in),
    updateDevice: (body, { deviceId }) => sessions.update(deviceId, body),
    logoutDevice({ id }, { account }) {
      if (sessions.isOf(account, id)) logOut(account, id);
    },
    // Every client of this service supports the newer encryption.
    getStaleEncryptionDevices: () => ({ objects: [] }),

    getDataSync: (query, session) => records.pull(session, query),
    sync: (body, session) => records.push(session, body),
    syncHistory(body, session) {
      parts.rights.requireSecondFactor(session.account);
      return history.sync(session, body);
    },
  };
}
