/*
 * Builds the whole service as one object graph. Parts get what they depend on through their
 * constructors, so the order of the statements is the order of dependency, and a part can only use
 * those built above it. They share a single database, mailbox, rights and notices, which is how a
 * change made by one part is seen by the others. The finished parts are returned as one record,
 * from which request handlers pick what they need.
 */
import { join } from "node:path";
import { type CloudMail as Mail, PROGRAM_KEY_VARIABLE } from "#shared/cloud/service-process.ts";
import { Accounts } from "./accounts/accounts.ts";
import { Captchas } from "./accounts/captchas.ts";
import { Deletions } from "./accounts/deletions.ts";
import { Passwords } from "./accounts/passwords.ts";
import { SecondFactor } from "./accounts/second-factor.ts";
import { Sessions } from "./accounts/sessions.ts";
import { openDatabaseIn } from "./database.ts";
import { Enterprises } from "./enterprises/enterprises.ts";
import { Keylooms } from "./keyloom/keylooms.ts";
import { LogParts } from "./logs/log-parts.ts";
import { Logs } from "./logs/logs.ts";
import { PresignedAddresses } from "./logs/presigned-addresses.ts";
import { Mailbox } from "./mail/mailbox.ts";
import { MailedCodes } from "./mail/mailed-codes.ts";
import { MailedLinks } from "./mail/mailed-links.ts";
import { ProgramRequests } from "./mail/program-requests.ts";
import { Messages } from "./messages/messages.ts";
import { Notices } from "./realtime/notices.ts";
import { RealtimeTokens } from "./realtime/realtime-tokens.ts";
import { Rights } from "./rights.ts";
import { ShellAssist } from "./shell-assist.ts";
import { SignOnProviders } from "./sign-on/sign-on-providers.ts";
import { Tickets } from "./sign-on/tickets.ts";
import { Clocks } from "./sync/clocks.ts";
import { History } from "./sync/history.ts";
import { Records } from "./sync/records.ts";
import { Invitations } from "./teams/invitations.ts";
import { Participants } from "./teams/participants.ts";
import { Teammates } from "./teams/teammates.ts";
import { Teams } from "./teams/teams.ts";
import { Vaults } from "./teams/vaults.ts";

/**
 * Derived from the returned object, so a part added there is known to users of this type without a
 * second declaration.
 */
export type ServiceParts = ReturnType<typeof openServiceParts>;

/** Opens all parts of the service, on one database file and one mailbox in the given folder. */
export function openServiceParts(folder: string, onMail?: (mail: Mail) => void) {
  const database = openDatabaseIn(folder);
  // One instance goes to both the mailbox and the passwords, so the two work on the same program
  // requests.
  const programRequests = new ProgramRequests(process.env[PROGRAM_KEY_VARIABLE]);
  // `onMail` is handed on as it is, and may be missing.
  const mailbox = new Mailbox(join(folder, "mail"), programRequests, onMail);
  const rights = new Rights(database);
  // Notices take the rights, and nearly everything that follows takes the notices, so these two
  // come early.
  const notices = new Notices(rights);
  const accounts = new Accounts(database, notices);
  const sessions = new Sessions(database, accounts, notices);
  const clocks = new Clocks(database);
  // Participants and teams must get this same `clocks` object, as must the records further down.
  const participants = new Participants(database, clocks);
  // Log parts get a folder of their own beside the database, as mails do.
  const logParts = new LogParts(database, join(folder, "logs"));
  const presignedAddresses = new PresignedAddresses(database);
  const logs = new Logs({ database, rights, notices, logParts, presignedAddresses });
  // Vaults come before teams, since teams are built on them; `logs` has to exist by then as well.
  const vaults = new Vaults(database, rights, participants, notices, logs);
  const teams = new Teams({ database, rights, clocks, participants, vaults, notices });
  // The end of the longest chain: deletions need the teams, the mailed links need the deletions,
  // and the invitations below need the links. Moving one of these up would use a constant before
  // it is initialised.
  const deletions = new Deletions({ database, accounts, sessions, rights, teams, mailbox });
  const links = new MailedLinks({ database, mailbox, accounts, teams, deletions });
  const teammates = new Teammates(database, accounts, rights);
  // Parts created inside this object are ones that no other part takes. As soon as another part
  // needs one, it has to become a constant above, or there would be two instances of it.
  return {
    database,
    mailbox,
    programRequests,
    accounts,
    sessions,
    passwords: new Passwords(database, programRequests),
    secondFactor: new SecondFactor(database, accounts),
    captchas: new Captchas(database),
    shellAssist: new ShellAssist(database),
    signOnProviders: new SignOnProviders(join(folder, "sign-on.json")),
    tickets: new Tickets(database, accounts),
    codes: new MailedCodes(database, mailbox),
    links,
    deletions,
    records: new Records(database, rights, clocks, notices),
    rights,
    teams,
    teammates,
    messages: new Messages({ database, mailbox, rights, teammates }),
    invitations: new Invitations({ database, accounts, rights, teams, notices, mailbox, links }),
    vaults,
    participants,
    keylooms: new Keylooms(database, notices),
    enterprises: new Enterprises({ database, rights, teams, vaults, mailbox }),
    notices,
    realtimeTokens: new RealtimeTokens(sessions),
    history: new History({ database, sessions, rights, notices }),
    logs,
    logParts,
    presignedAddresses,
  };
}
