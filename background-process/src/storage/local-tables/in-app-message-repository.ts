import type { InAppMessage } from "#shared/state/in-app-messages.ts";
import type { Database } from "../database/database.ts";
import { LocalRepository } from "./local-repository.ts";

/** An obsolete message that older versions of the program shipped with. */
export const RETIRED_MESSAGE_ID = "new-encryption";

const INDEXES = "++local_id, &local_id, &id, created_at";

export class InAppMessageRepository extends LocalRepository<InAppMessage> {
  constructor(database: Database) {
    super(database, "inAppMessages", [
      { version: 1, tables: { inAppMessages: INDEXES } },
      {
        version: 2,
        upgrade({ inAppMessages }) {
          const retired = inAppMessages!.where("id", [RETIRED_MESSAGE_ID]);
          inAppMessages!.delete(retired.map(({ local_id }) => local_id as number));
        },
      },
    ]);
  }

  /** Newest first. */
  override async getAll(): Promise<InAppMessage[]> {
    return this.table.sortedBy("created_at").reverse();
  }

  async getById(id: InAppMessage["id"]): Promise<InAppMessage | undefined> {
    return this.table.where("id", [id])[0];
  }
}
