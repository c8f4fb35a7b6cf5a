import { CryptoError } from "../../encryption/crypto-error.ts";
import type { Cryptor } from "../../encryption/cryptor.ts";
import type { Database } from "../database/database.ts";
import { LocalRepository, SealedLocalRepository } from "./local-repository.ts";

/** A member of the user's team or an invited person, as the service describes them. */
export interface TeamPerson {
  id: number;
  local_id?: number;
  email: string;
  [field: string]: unknown;
}

interface TeamMemberAvatar {
  /** The member's user id. */
  id: number;
  local_id?: number;
  /** The picture. */
  base64: string;
}

abstract class TeamPeopleRepository extends SealedLocalRepository<TeamPerson> {
  readonly #noun: string;

  constructor(database: Database, name: string, noun: string) {
    super(database, name, [{ version: 1, tables: { [name]: "id" } }]);
    this.#noun = noun;
  }

  protected override seal(person: TeamPerson, cryptor: Cryptor): TeamPerson {
    return { ...person, email: this.#textOrRaise("encrypt", cryptor.encrypt(person.email)) };
  }

  protected override open(person: TeamPerson, cryptor: Cryptor): TeamPerson {
    return { ...person, email: this.#textOrRaise("decrypt", cryptor.decrypt(person.email)) };
  }

  #textOrRaise(operation: string, text: unknown): string {
    if (typeof text === "string") return text;
    const cause = CryptoError.is(text) ? text : undefined;
    throw new Error(`Can not ${operation} DB team ${this.#noun} item`, { cause });
  }
}

export class TeamInviteRepository extends TeamPeopleRepository {
  constructor(database: Database) {
    super(database, "teamInvites", "invite");
  }
}

export class TeamMemberRepository extends TeamPeopleRepository {
  constructor(database: Database) {
    super(database, "teamMembers", "member");
  }
}

export class TeamMemberAvatarRepository extends LocalRepository<TeamMemberAvatar> {
  constructor(database: Database) {
    super(database, "teamMemberAvatars", [{ version: 1, tables: { teamMemberAvatars: "id" } }]);
  }
}
