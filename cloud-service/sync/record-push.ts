import type { PushBody, PushedRecord } from "#shared/cloud/records.ts";
import {
  homeRelations,
  ownLinkSets,
  relationText,
  setRelations,
  subjectRelations,
} from "#shared/records/relations.ts";
import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import { SyncSetName } from "#shared/records/set-names.ts";
import { timeText } from "../accounts/accounts.ts";
import type { CloudDatabase } from "../database.ts";
import { nextId, reserveIdsBelow } from "../record-ids.ts";
import { forbidden, type Rights } from "../rights.ts";
import { Refused } from "../web/refused.ts";
import { toSeconds } from "./clocks.ts";
import { noteLostRecord } from "./lost-records.ts";
import { type Place, type Reach, samePlace } from "./reach.ts";

const setNames = Object.values(SyncSetName);
const LIST_RELATION = "hosts_chain";
const relationNames = Object.values(setRelations).flatMap((relations) => Object.keys(relations));

interface StoredRecord extends Place {
  id: number;
  set_name: SyncSetName;
  moved_at: number | null;
  changed_at: number;
  made_as: string | null;
  edited_as: string | null;
  is_deleted: number;
}

/** Without its body, which SQLite would load even for `IS NULL`: a push may name one huge record a million times. */
export const findRecord = (database: CloudDatabase, id: number) =>
  database.get(
    `SELECT id, set_name, account_id, vault_id, moved_at, changed_at, made_as, edited_as,
     typeof(body) = 'null' AS is_deleted FROM records WHERE id = ?`,
    id,
  ) as StoredRecord | undefined;

export const readBody = (database: CloudDatabase, id: number): string | null =>
  database.get("SELECT body FROM records WHERE id = ?", id)?.body ?? null;

interface Target {
  id: number;
}

type Edit = NonNullable<PushedRecord["edit"]>;
type RecordSets = Omit<PushBody, "last_synced" | "last_answer" | "delete_sets">;

/** A record's relations as they are stored. */
type Resolved = Record<string, Target | Target[] | null>;

interface Sender {
  reach: Reach;
  /** The time of the push, and that of the last answer which the device has saved. */
  time: number;
  since: number;
  names_lost: boolean;
}

/**
 * "newer": the device has not heard of what has changed since, and is to merge that with its edit. "ahead": it knows the
 * record from a state that the service has lost, in which it could edit that. It waits until somebody sends that state again.
 */
type Verdict = "taken" | "refused" | "newer" | "ahead";

/** One push on its way into the tables, within a transaction. */
export class RecordPush {
  /** The local ids of the new records, by the ids that they have got. */
  readonly localIds = new Map<number, number>();
  /** What the sender could not change: the response carries its stored state. */
  readonly leftOut = new Map<string, { set: SyncSetName; id: number }>();
  /** Those of them that the sender is to merge and send again. */
  readonly newer = new Map<SyncSetName, number[]>();
  /** New records that somebody has deleted, or taken out of the sender's reach, since the device first sent them. */
  readonly gone = new Set<number>();
  /** Changes and deletions that the sender is to send again as they are. */
  readonly postponed = new Set<string>();
  /** Everybody who may read, or just could, what has changed. */
  readonly readers = new Set<number>();
  readonly #database: CloudDatabase;
  readonly #rights: Rights;
  readonly #sender: Sender;
  /** Ids of the new records, by the texts with which the push names them. */
  readonly #created = new Map<string, number>();
  /** Records of this push that wait on the device for what they name. */
  readonly #waiting = new Set<number>();
  readonly #vaultReaders = new Map<number, number[]>();
  /** A push can name one huge record again and again, which is read only once. */
  readonly #targetsBefore = new Map<number, ReturnType<typeof targetsIn>>();
  readonly #firstNewId: number;
  #nextId: number;

  constructor(database: CloudDatabase, rights: Rights, sender: Sender) {
    this.#database = database;
    this.#rights = rights;
    this.#sender = sender;
    this.#firstNewId = nextId(database);
    this.#nextId = this.#firstNewId;
  }

  apply({ delete_sets = {}, ...sets }: Omit<PushBody, "last_synced" | "last_answer">): void {
    for (const set of setNames)
      for (const record of sets[set] ?? []) {
        if (record.id) this.#setClaimAside(record.id, record);
        else this.#name(set, record);
      }
    reserveIdsBelow(this.#database, this.#nextId);
    if (this.#postponeMoves(sets, delete_sets)) return;
    for (const set of setNames) for (const record of sets[set] ?? []) this.#save(set, record);
    for (const set of setNames) for (const id of delete_sets[set] ?? []) this.#delete(set, id);
  }

  /** Gives a new record its id. */
  #name(set: SyncSetName, record: PushedRecord): void {
    if (!record.local_id) throw unknownRecord(set);
    // Left out, it would leave those that name it without their target. No other record names a statement.
    if (!(set in subjectRelations || this.#sender.reach.editablePlaceOf(record))) throw forbidden();
    const text = relationText(set, record.local_id);
    const known = record.edit && this.#findMade(set, record.edit);
    const id = this.#created.get(text) ?? known ?? this.#nextId++;
    this.#created.set(text, id);
    this.localIds.set(id, record.local_id);
  }

  /**
   * After the service was put back from a backup, anybody who knows the id of a record that it has lost can delete that, or
   * send it as their own, before its owner or an editor of its vault sends it again. Unless they may edit that vault, too,
   * theirs then gets another id, and the record keeps its own.
   */
  #setClaimAside(id: number, record: PushedRecord): void {
    const { reach, names_lost, time } = this.#sender;
    const stored = names_lost && findRecord(this.#database, id);
    const place = reach.editablePlaceOf(record);
    if (!stored || !place || !this.#isClaim(stored, place)) return;
    this.#database.run(
      "UPDATE records SET id = ?1, changed_at = ?2, body = json_set(body, '$.id', ?1) WHERE id = ?3",
      ...[this.#nextId++, time, id],
    );
  }

  #isClaim({ account_id, made_as, is_deleted }: StoredRecord, { vault_id }: Place): boolean {
    if (account_id === null || account_id === this.#sender.reach.accountId) return false;
    // The service has given the id to this very record. Else an editor could take what a viewer keeps personally.
    if (made_as !== null) return false;
    const part = vault_id === null ? undefined : this.#rights.participation(account_id, vault_id);
    // What somebody outside the vault still has may really be their own.
    return part ? !part.permissions.has("editVaultData") : is_deleted > 0;
  }

  /**
   * The record that the device has created with this edit before, if the answer was lost. A local id would not do: a
   * device that was restored from a backup gives it to another record. Only a device that wants to keep the service busy
   * makes a hundred records with one mark.
   */
  #findMade(set: SyncSetName, { mark, made_as = mark }: Edit): number | undefined {
    const { reach } = this.#sender;
    const rows = this.#database.all(
      `SELECT id, account_id, vault_id, typeof(body) = 'null' AS is_deleted, EXISTS (SELECT 1 FROM lost_records
       WHERE account_id = ? AND id = records.id AND lost_at = moved_at) AS was_taken
       FROM records WHERE made_as = ? AND set_name = ? ORDER BY id LIMIT 100`,
      ...[reach.accountId, made_as, set],
    ) as (StoredRecord & { was_taken: number })[];
    // What somebody has moved out of the sender's reach is gone, too. Whoever has lost the vault itself keeps the record.
    const isGone = (row: (typeof rows)[number]) => (reach.canRead(row) ? row.is_deleted : row.was_taken) > 0;
    const found = rows.find((row) => isGone(row) || (!row.is_deleted && reach.canEdit(row)));
    if (found && isGone(found)) this.gone.add(found.id);
    return found?.id;
  }

  #save(set: SyncSetName, { local_id, edit, edit_mark: _, edited_at: __, ...record }: PushedRecord): void {
    const { reach, time } = this.#sender;
    const id = this.#idOf(set, { ...record, local_id });
    const stored = record.id ? this.#findNamed(set, id) : findRecord(this.#database, id);
    const place = reach.editablePlaceOf(record);
    // A lost record that the sender may only view comes from somebody else, or has been deleted.
    const verdictOnLost = place || !this.#sender.names_lost ? "taken" : "ahead";
    const verdict = stored ? this.#judge(set, stored, place, { ...record, edit }) : verdictOnLost;
    if (!place || verdict !== "taken") return void this.#leaveOut(set, id, verdict);

    const relations = this.#resolveRelations(set, record, id);
    if (!relations) throw unknownRecord(set, local_id);
    if (this.#sender.names_lost && this.#namesHidden(set, record, id, relations)) {
      this.#waiting.add(id);
      return void this.postponed.add(relationText(set, id));
    }
    if (!this.#countsAt(place, set, relations)) {
      // Once the device has heard where the subject of a new statement lies now, it sends the statement there.
      const { changed_at = 0 } = this.#findSubject(set, relations) ?? {};
      return void this.#leaveOut(set, id, !stored && changed_at >= this.#sender.since ? "newer" : "refused");
    }
    this.#cutAstray(set, id, relations, place, stored);
    const keyId = reach.keyIdAt(place);
    const fields = keyId ? { ...plainFieldsOf(record), is_shared: true, encrypted_with: keyId } : record;
    const marks = { edit_mark: edit?.mark, edited_at: Math.round(Date.now() - (edit?.age ?? 0)) };
    const body = JSON.stringify({ ...fields, ...relations, id, updated_at: timeText(time * 1000), ...marks });
    this.#write(set, id, place, body, edit);
    if (stored && !samePlace(stored, place)) this.#noteMove(stored, place);
    // Whoever knows a lost state of the service knows where the record has lain last, also if it lies there again.
    else if (this.#sender.names_lost) this.#stampMove(id);
  }

  #idOf(set: SyncSetName, { id, local_id }: PushedRecord): number {
    return id ?? this.#created.get(relationText(set, local_id!))!;
  }

  /**
   * Takes nothing of a push with moves until the device has merged all of it. A host would else lie in its new vault
   * without its settings or its login, and others could save it so before the device is back.
   */
  #postponeMoves(sets: RecordSets, deleted: NonNullable<PushBody["delete_sets"]>): boolean {
    const known = setNames.flatMap((set) =>
      (sets[set] ?? []).flatMap((record) => {
        const stored = findRecord(this.#database, this.#idOf(set, record));
        if (!stored) return [];
        const place = this.#sender.reach.editablePlaceOf(record);
        const verdict = this.#judge(set, stored, place, record);
        const isMove = place !== undefined && !samePlace(stored, place) && isOpen(verdict);
        const isCurrent = verdict === "taken" && isLatest(record.updated_at, stored);
        return { set, id: stored.id, stored, isMove, isCurrent, verdict };
      }),
    );
    // Whoever may not change a record learns nothing of what others say of it.
    const moved = known.filter(({ isMove }) => isMove).map(({ stored }) => stored);
    const unheard = this.#findUnheardStatements(moved);
    const isBehind = unheard.length > 0 || known.some(({ verdict }) => verdict === "newer");
    if (moved.length === 0 || !isBehind) return false;
    for (const { set_name, id } of unheard) this.#leaveOut(set_name, id, "newer");
    for (const { set, id, isCurrent, verdict } of known) {
      // There is nothing to merge, and what is sent again as it is would count as merged.
      if (isCurrent) this.postponed.add(relationText(set, id));
      else this.#leaveOut(set, id, isOpen(verdict) ? "newer" : verdict);
    }
    for (const set of setNames)
      for (const id of deleted[set] ?? []) this.postponed.add(relationText(set, id));
    return true;
  }

  /** What others have said of these records since the device last heard of them, such as with which login one is opened. */
  #findUnheardStatements(about: readonly StoredRecord[]): { set_name: SyncSetName; id: number }[] {
    const ids = new Set(about.map(({ id }) => id));
    const places = new Map(about.map((place) => [`${place.account_id}/${place.vault_id}`, place]));
    return [...places.values()].flatMap(({ account_id, vault_id }) => {
      // The tables' indexes serve no query that could also ask for NULL.
      const [column, owner] = vault_id === null ? ["account_id", account_id] : ["vault_id", vault_id];
      const sql = `SELECT id, set_name, body ->> ? AS subject FROM records
        WHERE ${column} = ? AND changed_at >= ? AND set_name = ? AND body IS NOT NULL`;
      return Object.entries(subjectRelations).flatMap(([set, relation]) =>
        this.#database
          .all(sql, `$.${relation}.id`, owner, this.#sender.since, set)
          .filter(({ subject }) => ids.has(subject)),
      );
    }) as { set_name: SyncSetName; id: number }[];
  }

  #delete(set: SyncSetName, id: number): void {
    const { reach } = this.#sender;
    const stored = this.#findNamed(set, id);
    if (stored && !this.#isOpen(set, stored)) this.#leaveOut(set, id, "refused");
    else this.#write(set, id, stored ?? reach.personal, null);
  }

  #leaveOut(set: SyncSetName, id: number, verdict: Verdict): void {
    if (verdict === "ahead") return;
    const text = relationText(set, id);
    if (verdict === "newer" && !this.leftOut.has(text)) {
      const ids = this.newer.get(set) ?? [];
      ids.push(id);
      this.newer.set(set, ids);
    }
    this.leftOut.set(text, { set, id });
  }

  /** A record that is not here can be one of a later state of the service, but only with an id from the past. */
  #findNamed(set: SyncSetName, id: number): StoredRecord | undefined {
    const stored = findRecord(this.#database, id);
    if (!stored && id >= this.#firstNewId) throw unknownRecord(set);
    return stored;
  }

  #judge(
    set: SyncSetName,
    stored: StoredRecord,
    place: Place | undefined,
    { updated_at, edit }: PushedRecord,
  ): Verdict {
    if (!this.#isOpen(set, stored)) return this.#isAhead(stored, updated_at) ? "ahead" : "refused";
    // After a lost answer, the device does not know that this very edit is what has changed the record.
    const isSentAgain = edit !== undefined && edit.mark === stored.edited_as;
    if (!isSentAgain && !isLatest(updated_at, stored)) return "newer";
    return place ? "taken" : "refused";
  }

  /** A deleted record stays deleted. */
  #isOpen(set: SyncSetName, stored: StoredRecord): boolean {
    return stored.set_name === set && !stored.is_deleted && this.#sender.reach.canEdit(stored);
  }

  /** A record that only says something about another one says it in that one's vault. */
  #countsAt(place: Place, set: SyncSetName, relations: Resolved): boolean {
    if (ownLinkSets.has(set)) return place.vault_id === null;
    const target = this.#findSubject(set, relations);
    // Settings that the device has yet to merge follow their chain with its next push.
    return (
      !target || samePlace(target, place) || Boolean(this.newer.get(target.set_name)?.includes(target.id))
    );
  }

  #findSubject(set: SyncSetName, relations: Resolved): StoredRecord | undefined {
    const subject = relations[subjectRelations[set] ?? ""] as Target | null | undefined;
    return subject ? findRecord(this.#database, subject.id) : undefined;
  }

  /**
   * A host would log in with the passwords of a group, or of settings, to which its maker has no right. Whoever may edit
   * these can let them follow, now or with a later push, and what was so before stays.
   */
  #cutAstray(set: SyncSetName, id: number, relations: Resolved, place: Place, stored?: StoredRecord): void {
    for (const relation of homeRelations[set] ?? []) {
      const named = relations[relation] as Target | null | undefined;
      // A new target has the same maker, and may not be written yet.
      const target = named && findRecord(this.#database, named.id);
      if (!target || samePlace(target, place) || this.#sender.reach.canEdit(target)) continue;
      const isKept = stored && samePlace(stored, place) && this.#hasNamed(id, relation, target.id);
      if (!isKept) relations[relation] = null;
    }
  }

  /** The relations that the record has, with the ids of their targets; nothing when one leads nowhere. */
  #resolveRelations(set: SyncSetName, record: PushedRecord, recordId: number): Resolved | undefined {
    const resolved: Resolved = {};
    for (const [relation, into] of Object.entries(setRelations[set])) {
      if (!(relation in record)) continue;
      const value = record[relation];
      resolved[relation] = null;
      if (!value) continue;
      if (Array.isArray(value) !== (relation === LIST_RELATION)) return undefined;
      const isKept = (id: number) => this.#hasNamed(recordId, relation, id);
      const ids = [value].flat().map((reference) => this.#resolve(into, reference, isKept));
      const targets = ids.flatMap((id) => (id ? { id } : []));
      if (targets.length < ids.length) return undefined;
      const left = targets.filter(({ id }) => !this.gone.has(id));
      resolved[relation] = Array.isArray(value) ? left : (left[0] ?? null);
    }
    return resolved;
  }

  /** Whether the record named the target before this push. */
  #hasNamed(recordId: number, relation: string, targetId: number): boolean {
    const targets = this.#targetsBefore.get(recordId) ?? targetsIn(readBody(this.#database, recordId));
    this.#targetsBefore.set(recordId, targets);
    return targets[relation]?.has(targetId) ?? false;
  }

  #resolve(set: SyncSetName, reference: unknown, isKept: (id: number) => boolean): number | undefined {
    if (typeof reference === "string") {
      return reference.startsWith(`${set}/`) ? this.#created.get(reference) : undefined;
    }
    const id: unknown = typeof reference === "number" ? reference : Object(reference).id;
    if (typeof id !== "number") return undefined;
    const target = this.#database.get(
      "SELECT account_id, vault_id FROM records WHERE id = ? AND set_name = ? AND body IS NOT NULL",
      ...[id, set],
    );
    const isKnown = (target && this.#sender.reach.canRead(target as Place)) || isKept(id);
    return isKnown || (this.#sender.names_lost && id < this.#firstNewId) ? id : undefined;
  }

  /**
   * Whether the sender knows a record that it cannot read from a state that the service has lost, such as a host that was
   * shared since. If its owner has sent it again already, it is the sender's no more.
   */
  #isAhead(stored: StoredRecord, updatedAt: unknown): boolean {
    return (
      this.#sender.names_lost && this.#isHidden(stored) && (stored.moved_at ?? 0) <= secondsOf(updatedAt)
    );
  }

  #isHidden(stored: StoredRecord): boolean {
    return !stored.is_deleted && !this.#sender.reach.canRead(stored);
  }

  /**
   * Whether the record names what the sender cannot read. It waits on the device then, until somebody has sent that again, too.
   * A group that has been taken away for good is left off instead.
   */
  #namesHidden(
    set: SyncSetName,
    { updated_at }: PushedRecord,
    recordId: number,
    relations: Resolved,
  ): boolean {
    return Object.entries(relations).some(([relation, named]) =>
      [named ?? []].flat().some(({ id }) => {
        const target = findRecord(this.#database, id);
        const isCutOff =
          target && homeRelations[set]?.includes(relation) && !this.#isAhead(target, updated_at);
        const isHidden = target && !isCutOff && this.#isHidden(target);
        return (isHidden || this.#waiting.has(id)) && !this.#hasNamed(recordId, relation, id);
      }),
    );
  }

  #write(set: SyncSetName, id: number, place: Place, body: string | null, edit?: Edit): void {
    const { mark = null, made_as = mark } = edit ?? {};
    const isNew = this.localIds.has(id);
    this.#database.run(
      `INSERT INTO records (id, set_name, account_id, vault_id, changed_at, body, edited_as, made_as)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET account_id = excluded.account_id, vault_id = excluded.vault_id,
       changed_at = excluded.changed_at, body = excluded.body, edited_as = excluded.edited_as`,
      ...[id, set, place.account_id, place.vault_id, this.#sender.time, body, mark, isNew ? made_as : null],
    );
    for (const reader of this.#readersAt(place)) this.readers.add(reader);
  }

  #noteMove(stored: StoredRecord, to: Place): void {
    const { time } = this.#sender;
    this.#stampMove(stored.id);
    for (const reader of this.#readersAt(stored)) {
      this.readers.add(reader);
      if (!this.#readersAt(to).includes(reader)) noteLostRecord(this.#database, reader, stored.id, time);
    }
  }

  #stampMove(id: number): void {
    this.#database.run("UPDATE records SET moved_at = ? WHERE id = ?", this.#sender.time, id);
  }

  #readersAt({ account_id, vault_id }: Place): number[] {
    if (vault_id === null) return [account_id!];
    const readers = this.#vaultReaders.get(vault_id) ?? this.#rights.readersOf(vault_id);
    this.#vaultReaders.set(vault_id, readers);
    return readers;
  }
}

/** Whether the device may change the record, now or once it has merged it. */
const isOpen = (verdict: Verdict): boolean => verdict === "taken" || verdict === "newer";

/** Nothing for a record that the device has not got from here yet. */
const secondsOf = (updatedAt: unknown): number =>
  typeof updatedAt === "string" ? toSeconds(parseBackendTimeFormat(updatedAt).getTime()) || 0 : 0;

/** Whether the sender has made its edit of the record as it is stored. */
const isLatest = (updatedAt: unknown, { changed_at }: StoredRecord): boolean =>
  secondsOf(updatedAt) >= changed_at;

const unknownRecord = (set: SyncSetName, local_id?: number | null) =>
  new Refused(400, { data: { object: { object_set: set, ...(local_id && { local_id }) } } });

/** The ids of what a stored record names, by relation. */
function targetsIn(body: string | null): Record<string, ReadonlySet<unknown> | undefined> {
  const record = JSON.parse(body ?? "{}");
  const idsIn = (value: unknown) => new Set([value ?? []].flat().map((target) => Object(target).id));
  // A push can hold a million records, most of which name nothing.
  const named = relationNames.filter((name) => record[name]);
  return Object.fromEntries(named.map((name) => [name, idsIn(record[name])]));
}

/** Beside its relations a record has only texts, numbers and flags. Teammates' devices get nothing else to store. */
const plainFieldsOf = (record: object) =>
  Object.fromEntries(
    Object.entries(record).filter(([, value]) => value === null || typeof value !== "object"),
  );
