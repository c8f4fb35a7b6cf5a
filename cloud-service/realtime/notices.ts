import { EventEmitter } from "node:events";
import type { NoticeKind } from "#shared/cloud/realtime.ts";
import type { Rights } from "../rights.ts";

export interface Notice {
  accountId: number;
  kind: NoticeKind;
  /** The device that has made the change knows of it. */
  exceptDeviceId: number | undefined;
}

/**
 * Notifies the devices of accounts that something has changed for them. Whatever changes a session or a right must be
 * sent as "account": that is when open connections are checked again.
 */
export class Notices extends EventEmitter<{ notice: [Notice] }> {
  readonly #waiting = new Map<string, Notice>();
  readonly #rights: Rights;

  constructor(rights: Rights) {
    super();
    this.#rights = rights;
  }

  /** Goes out once the running transaction has ended, and once however often it is told in that. */
  tell(accountIds: Iterable<number>, kind: NoticeKind, exceptDeviceId?: number): void {
    if (this.#waiting.size === 0) queueMicrotask(() => this.#send());
    for (const accountId of accountIds) {
      this.#waiting.set(`${accountId} ${kind} ${exceptDeviceId}`, { accountId, kind, exceptDeviceId });
    }
  }

  /** Something about a team or its people has changed. */
  tellTeam(teamId: number): void {
    this.tell(this.#rights.membersOf(teamId), "account");
  }

  tellTeamOf(accountId: number): void {
    const membership = this.#rights.membership(accountId);
    if (membership) this.tellTeam(membership.team.id);
  }

  #send(): void {
    const notices = [...this.#waiting.values()];
    this.#waiting.clear();
    for (const notice of notices) {
      try {
        this.emit("notice", notice);
      } catch (error) {
        console.error("A notice could not be sent:", error);
      }
    }
  }
}
