import { HttpError } from "#shared/errors.ts";
import { setRelations } from "#shared/records/relations.ts";
import { SyncSetName } from "#shared/records/set-names.ts";
import type { PushRecord } from "./push-record.ts";
import type { ReceivedRecord } from "./received-record.ts";

type Sets<Content> = Partial<Record<SyncSetName, Content[]>>;

export interface PushBody {
  sets: Sets<PushRecord>;
  deleted: Sets<number>;
}

export interface CloudAnswer {
  sets: Sets<ReceivedRecord>;
  deleted: Sets<number>;
  /** The state of the cloud that the answer tells of. */
  now: number;
}

interface StoredRecord {
  record: PushRecord;
  changedAt: number;
  isDeleted: boolean;
}

const setNames = Object.values(SyncSetName);

/** What the cloud service does with records, for tests of the exchange: it keeps them and can open none. */
export class InMemoryCloud {
  /** All that has ever been sent to it. */
  readonly received: string[] = [];
  #records = new Map(setNames.map((set) => [set, new Map<number, StoredRecord>()]));
  /** What a device has created with its last push: when the answer was lost, the next push creates it again. */
  #lastCreated = new Map<string, Map<string, number>>();
  #lastId = 0;
  #now = 0;

  /** Takes a push whole, or refuses it because it names a record that is not there. */
  push(device: string, { sets, deleted }: PushBody, since: number): CloudAnswer {
    this.received.push(JSON.stringify(sets));
    const created = this.#nameCreated(device, sets);
    const resolved = setNames.flatMap((set) =>
      (sets[set] ?? []).map((record) => ({ set, record: this.#resolve(set, record, created) })),
    );
    this.#now++;
    for (const { set, record } of resolved) {
      if (this.#records.get(set)!.get(record.id as number)?.isDeleted) continue;
      this.#put(set, record);
    }
    for (const set of setNames) {
      for (const id of deleted[set] ?? []) {
        const stored = this.#records.get(set)!.get(id);
        if (stored) Object.assign(stored, { isDeleted: true, changedAt: this.#now });
      }
    }
    this.#lastCreated.set(device, created);
    return this.#answer(since, new Map([...created].map(([text, id]) => [id, Number(text.split("/")[1])])));
  }

  pull(since = 0): CloudAnswer {
    return this.#answer(since, new Map());
  }

  /** Ids for new records, by the texts with which the push names them. */
  #nameCreated(device: string, sets: Sets<PushRecord>): Map<string, number> {
    const former = this.#lastCreated.get(device);
    const created = new Map<string, number>();
    for (const set of setNames) {
      for (const { id, local_id } of sets[set] ?? []) {
        if (id) continue;
        const text = `${set}/${local_id}`;
        const formerId = former?.get(text);
        // What another device has deleted since gets a new id: the device would wait for the old one for ever.
        const isThere = formerId && !this.#records.get(set)!.get(formerId)?.isDeleted;
        created.set(text, isThere ? formerId : ++this.#lastId);
      }
    }
    return created;
  }

  #resolve(set: SyncSetName, record: PushRecord, created: ReadonlyMap<string, number>): PushRecord {
    const { local_id, ...resolved } = record;
    resolved.id ??= created.get(`${set}/${local_id}`);
    for (const [relation, into] of Object.entries(setRelations[set])) {
      if (!(relation in resolved)) continue;
      const value = resolved[relation];
      const resolveOne = (reference: unknown) => this.#find(into, reference, created);
      resolved[relation] = Array.isArray(value) ? value.map(resolveOne) : value && resolveOne(value);
    }
    return resolved;
  }

  #find(set: SyncSetName, reference: unknown, created: ReadonlyMap<string, number>): { id: number } {
    const isNew = typeof reference === "string";
    const id = isNew ? created.get(reference) : (reference as number);
    const stored = this.#records.get(set)!.get(id!);
    if (!id || (!isNew && (!stored || stored.isDeleted))) {
      throw new HttpError({ status: 400, statusText: `${set} holds no ${reference}` });
    }
    return { id };
  }

  #put(set: SyncSetName, record: PushRecord): void {
    const updated_at = new Date(this.#now * 1000).toISOString().slice(0, 19);
    const stored = { record: { ...record, updated_at }, changedAt: this.#now, isDeleted: false };
    this.#records.get(set)!.set(record.id as number, stored);
  }

  #answer(since: number, localIds: ReadonlyMap<number, number>): CloudAnswer {
    const answer: CloudAnswer = { sets: {}, deleted: {}, now: this.#now };
    for (const [set, records] of this.#records) {
      const changed = [...records.values()].filter(({ changedAt }) => changedAt >= since);
      answer.sets[set] = changed
        .filter(({ isDeleted }) => !isDeleted)
        .map(({ record }) => {
          const localId = localIds.get(record.id as number);
          return structuredClone({ ...record, ...(localId && { local_id: localId }) }) as ReceivedRecord;
        });
      answer.deleted[set] = changed
        .filter(({ isDeleted }) => isDeleted)
        .map(({ record }) => record.id as number);
    }
    return answer;
  }
}
