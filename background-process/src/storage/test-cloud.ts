import type { TestContext } from "node:test";
import type { PushBody, SyncAnswer } from "#shared/cloud/records.ts";
import { HttpError } from "#shared/errors.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { drawSrpSpecs } from "../../../cloud-service/accounts/accounts.ts";
import type { Session } from "../../../cloud-service/accounts/sessions.ts";
import { openServiceParts, type ServiceParts } from "../../../cloud-service/service-parts.ts";
import { Refused } from "../../../cloud-service/web/refused.ts";
import { TEAM_VAULT } from "./test-device.ts";

const EMAIL = "ada@example.com";

/** The owner of a team at the real service, without the network and the password before it. */
export class TestCloud {
  /** Everything that was ever sent to the service. */
  readonly received: string[] = [];
  readonly #parts: ServiceParts;

  constructor(test: Pick<TestContext, "after">) {
    this.#parts = openServiceParts(temporaryFolder(test));
    test.after(() => this.#parts.database.close());
    this.#parts.accounts.create(EMAIL, true, drawSrpSpecs(), "");
    this.#parts.teams.create(this.#parts.accounts.find(EMAIL)!, { name: "Crew" });
    this.#parts.database.run("UPDATE vaults SET key_id = ?", TEAM_VAULT.encrypted_with);
  }

  connect(name: string): Session {
    const { accounts, sessions } = this.#parts;
    const device = { token: name, name, app_version: "", os_version: "", sub_name: "", mobile_type: "" };
    return sessions.find(sessions.start(accounts.find(EMAIL)!, device));
  }

  push(session: Session, body: PushBody): SyncAnswer {
    const text = JSON.stringify(body);
    this.received.push(text);
    try {
      return JSON.parse(this.#parts.records.push(session, JSON.parse(text)).text);
    } catch (error) {
      if (error instanceof Refused) throw new HttpError({ status: error.status, responseJSON: error.body });
      throw error;
    }
  }

  pull(session: Session, last_synced?: string): SyncAnswer {
    return JSON.parse(this.#parts.records.pull(session, { last_synced }).text);
  }
}
