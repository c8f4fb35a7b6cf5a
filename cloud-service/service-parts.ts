import { join } from "node:path";
import type { CloudMail as Mail } from "#shared/cloud/service-process.ts";
import { Accounts } from "./accounts/accounts.ts";
import { Captchas } from "./accounts/captchas.ts";
import { Passwords } from "./accounts/passwords.ts";
import { SecondFactor } from "./accounts/second-factor.ts";
import { Sessions } from "./accounts/sessions.ts";
import { CloudDatabase } from "./database.ts";
import { Mailbox } from "./mail/mailbox.ts";
import { MailedCodes } from "./mail/mailed-codes.ts";
import { MailedLinks } from "./mail/mailed-links.ts";
import { SignOnProviders } from "./sign-on/sign-on-providers.ts";
import { Tickets } from "./sign-on/tickets.ts";
import { History } from "./sync/history.ts";
import { Records } from "./sync/records.ts";

export type ServiceParts = ReturnType<typeof openServiceParts>;

/** Opens all parts of the service, on one database file and one mailbox in the given folder. */
export function openServiceParts(folder: string, onMail?: (mail: Mail) => void) {
  const database = new CloudDatabase(join(folder, "cloud.sqlite"));
  const mailbox = new Mailbox(join(folder, "mail"), onMail);
  const accounts = new Accounts(database);
  const sessions = new Sessions(database, accounts);
  return {
    database,
    mailbox,
    accounts,
    sessions,
    passwords: new Passwords(database),
    secondFactor: new SecondFactor(database, accounts),
    captchas: new Captchas(database),
    signOnProviders: new SignOnProviders(join(folder, "sign-on.json")),
    tickets: new Tickets(database, accounts),
    codes: new MailedCodes(database, mailbox),
    links: new MailedLinks(database, mailbox, accounts, sessions),
    records: new Records(database),
    history: new History(database, sessions),
  };
}
