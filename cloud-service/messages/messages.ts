import type { ServiceMessage } from "#shared/cloud/messages.ts";
import type { BodyOf } from "#shared/cloud/operations.ts";
import { endpoints } from "#shared/endpoints.ts";
import {
  MESSAGE_ACTION_CES_SURVEY,
  MESSAGE_ACTION_KEX,
  MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO,
} from "#shared/state/in-app-messages.ts";
import type { Account } from "../accounts/accounts.ts";
import type { CloudDatabase } from "../database.ts";
import type { Mailbox } from "../mail/mailbox.ts";
import type { Rights } from "../rights.ts";
import type { Teammates } from "../teams/teammates.ts";

const SURVEY_AFTER_MS = 14 * 24 * 60 * 60 * 1000;
const SURVEY_REMINDERS = 3;

/** Devices remember by its id whether a message was seen, so a message keeps its id from one list to the next. */
const ids = { migration: 1, survey: 2, accessOfUser: 1_000_000_000 };

interface MessagesParts {
  database: CloudDatabase;
  mailbox: Mailbox;
  rights: Rights;
  teammates: Teammates;
}

/** Works out what the service has to tell an account. It does not know which messages have been seen. */
export class Messages {
  /** Off for the program's own service, where nobody would read the answers. */
  asksForSurvey = false;
  readonly #parts: MessagesParts;
  readonly #added = new Map<number, ServiceMessage[]>();

  constructor(parts: MessagesParts) {
    this.#parts = parts;
  }

  list(account: Account): ServiceMessage[] {
    return [
      ...this.#migration(account),
      ...this.#accessConfirmations(account),
      ...this.#survey(account),
      ...(this.#added.get(account.id) ?? []),
    ];
  }

  /** Further messages, which last until they are replaced or the service stops. */
  setAdded({ id }: Account, messages: ServiceMessage[]): void {
    this.#added.set(id, messages);
  }

  /** Only an account's first answer is mailed, so that nobody can flood the support address. */
  takeSurveyAnswer({ id, email }: Account, { score, comment }: BodyOf<"sendFeedback">): void {
    const { database, mailbox } = this.#parts;
    database.transaction(() => {
      if (!database.run("INSERT OR IGNORE INTO survey_answers VALUES (?)", id)) return;
      const text = [`${email} has answered the survey.`, score && `Score: ${score} of 5`, comment];
      mailbox.send({
        to: endpoints.supportEmail,
        subject: "An answer to the survey",
        text: text.filter(Boolean).join("\n\n"),
      });
    });
  }

  #migration({ encryption_schema }: Account): ServiceMessage[] {
    if (encryption_schema !== "v3") return [];
    return [
      {
        id: ids.migration,
        created_at: Date.now(),
        action: MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO,
        type: "critical",
        title: "New encryption",
        body: "Enable new encryption to protect your data.",
        button_name: "Enable",
        force_to_do_action: true,
      },
    ];
  }

  #accessConfirmations(account: Account): ServiceMessage[] {
    const { rights, teammates } = this.#parts;
    if (!rights.membership(account.id)?.isOwner) return [];
    return teammates
      .list(account)
      .filter(({ is_access_granted }) => !is_access_granted)
      .map(({ user_id, email, full_name }) => ({
        id: ids.accessOfUser + user_id,
        created_at: Date.now(),
        action: MESSAGE_ACTION_KEX,
        type: "medium",
        title: "A new member is waiting",
        message_attributes: { user_pk: user_id, user_email: email, full_name },
      }));
  }

  #survey({ id, registered_at }: Account): ServiceMessage[] {
    const dueAt = registered_at + SURVEY_AFTER_MS;
    if (!this.asksForSurvey || Date.now() < dueAt) return [];
    if (this.#parts.database.get("SELECT 1 FROM survey_answers WHERE account_id = ?", id)) return [];
    const message_attributes = { number_of_reminders: SURVEY_REMINDERS };
    return [{ id: ids.survey, created_at: dueAt, action: MESSAGE_ACTION_CES_SURVEY, message_attributes }];
  }
}
