import { join } from "node:path";
import type { CloudMail as Mail } from "#shared/cloud/service-process.ts";
import { Accounts } from "./accounts.ts";
import { CloudDatabase } from "./database.ts";
import { History } from "./history.ts";
import { Mailbox } from "./mailbox.ts";
import { MailedCodes } from "./mailed-codes.ts";
import { MailedLinks } from "./mailed-links.ts";
import { Passwords } from "./passwords.ts";
import { Records } from "./records.ts";
import { Sessions } from "./sessions.ts";

export type ServiceParts = ReturnType<typeof openServiceParts>;

/** All that answers requests, over one database file and one mailbox in a folder of the service's own. */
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
    codes: new MailedCodes(database, mailbox),
    links: new MailedLinks(database, mailbox, accounts, sessions),
    records: new Records(database),
    history: new History(database, sessions),
  };
}
