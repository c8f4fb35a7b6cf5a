import { allHostsSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTeamSelector, teamMembersListSelector, userIdSelector } from "#shared/state/user.ts";
import { vaultByConfigSelector, vaultsSelector } from "#shared/state/vaults.ts";
import { extractVisibleVaultMembers } from "#shared/vaults/vault-record.ts";

/** What somebody is to this user's team. Each standing includes the ones before it. */
const OUTSIDER = 0;
const TEAMMATE = 1;
const VAULT_READER = 2;

/** Follows who of the team may see one shared terminal. The vault of the terminal's host decides that, too. */
export class TeamRights {
  readonly #hostId: number | null;
  #vaultId: number | null | undefined;
  #ownId: number | undefined;
  #teammates: ReadonlySet<number> = new Set();
  #readers: ReadonlySet<number> = new Set();
  /** The former standing of everybody who may know the link, by user id. */
  #standings: ReadonlyMap<number, number> = new Map();
  #former: unknown[] = [];

  constructor(hostId: number | null, state: RootState) {
    this.#hostId = hostId;
    this.update(state);
  }

  /** Whether an account is the user's own or a teammate's to whom the owner has given access. */
  isOfTeam(userId: number | undefined): boolean {
    return userId !== undefined && this.#standingOf(userId) > OUTSIDER;
  }

  /**
   * Remembers that an account knows the link, even if it is of the team only later. Those who may view the vault need
   * no mention, since the team's channel tells them.
   */
  noteGuest(userId: number): void {
    this.#standings = new Map([...this.#standings, [userId, this.#standingOf(userId)]]);
  }

  /** Returns the accounts that know the link and have lost a right since the last call. */
  update(state: RootState): number[] {
    const current = [state.user, state.vault, state.entities.hosts];
    if (current.every((part, index) => part === this.#former[index]) || !this.#read(state)) return [];
    this.#former = current;
    const lost = [...this.#standings].filter(([userId, former]) => this.#standingOf(userId) < former);
    const knowing = [...this.#standings.keys(), ...this.#readers];
    this.#standings = new Map(knowing.map((userId) => [userId, this.#standingOf(userId)]));
    return lost.map(([userId]) => userId);
  }

  #standingOf(userId: number): number {
    if (userId === this.#ownId) return VAULT_READER;
    if (!this.#teammates.has(userId)) return OUTSIDER;
    return this.#readers.has(userId) ? VAULT_READER : TEAMMATE;
  }

  /** Returns false in the moment between the arrival of a vault and that of its members. */
  #read(state: RootState): boolean {
    this.#ownId = userIdSelector(state);
    // A host that is deleted while its terminal runs leaves the terminal to those who could see it.
    const host = this.#hostId && allHostsSelector(state).find(({ id }) => id === this.#hostId);
    if (host) this.#vaultId = vaultByConfigSelector(state, host)?.id;
    const vault = vaultsSelector(state).find(
      ({ id, pendingAccess }) => id === this.#vaultId && !pendingAccess,
    );
    const readers = new Set(extractVisibleVaultMembers(vault).map(({ user_id }) => user_id));
    if (this.#vaultId && vault && !readers.has(this.#ownId!)) return false;
    this.#readers = readers;
    const members = isTeamSelector(state) ? teamMembersListSelector(state) : [];
    this.#teammates = new Set(members.filter((each) => each.is_access_granted).map(({ user_id }) => user_id));
    return true;
  }
}
