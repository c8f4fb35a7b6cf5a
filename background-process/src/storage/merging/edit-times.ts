import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import type { StoredRow } from "../collections/sync-model.ts";
import type { OpenedRecord } from "../wire/received-record.ts";

/** When a record was last changed, here or elsewhere, in milliseconds of this device's clock. */
export interface EditTimes {
  readonly time: number;
  /** The same for single fields and relations, with `OTHERS` for those that it does not name. */
  readonly times?: Readonly<Record<string, number>>;
  /** The same last change by the service's clock, which is one for all devices. */
  readonly servedTime?: number;
  /** Tells the record's last move to another vault from all others, if it has moved. */
  readonly move?: string;
}

const OTHERS = "others";

/** How far the time of one change can differ between devices: it travels as an age, and a slow line adds to that. */
export const SAME_CHANGE_MS = 5000;

/**
 * Where the answer that brought the record broke off before it told the time, only the time is known at which the service
 * got it. One that is not sent yet counts as changed now.
 */
export const editTimesOf = ({ edited, updated_at }: StoredRow): EditTimes =>
  edited ?? { time: updated_at ? parseBackendTimeFormat(updated_at).getTime() : Date.now() };

export const timeOfChange = ({ time, times }: EditTimes, field: string): number =>
  times?.[field] ?? times?.[OTHERS] ?? time;

/**
 * The record's times after these fields have been changed, too, the last of them at this time. The clock may have been set
 * back since the former changes, which must not make those older.
 */
export const withChanges = (
  former: EditTimes,
  time: number,
  changes: Readonly<Record<string, number>>,
): EditTimes => ({
  ...former,
  time: Math.max(time, former.time),
  times: { [OTHERS]: former.time, ...former.times, ...changes },
});

/**
 * How long before the record's last edit each field was changed. It goes into the record's encrypted content, so that
 * the service does not learn what is edited there. An edit without such times leaves the former ones in the content, which
 * the mark gives away.
 */
export function toSealedEdit({ time, times = {}, move }: EditTimes, mark: string) {
  return { mark, ages: mapValues(times, (each) => Math.max(time - each, 0)), move };
}

/** The service tells when the last edit was made. No device can claim that a field was changed after that. */
export function openEditTimes({ content, edit_mark }: OpenedRecord, time: number): EditTimes {
  const { mark, ages, move } = Object(Object(content).edit);
  if (!mark || mark !== edit_mark) return { time };
  const toTime = (age: unknown) => time - (typeof age === "number" ? Math.max(age, 0) : 0);
  return {
    time,
    times: mapValues(Object(ages), toTime),
    ...(typeof move === "string" && { move }),
  };
}

const mapValues = <From, To>(values: Readonly<Record<string, From>>, change: (value: From) => To) =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [name, change(value)]));
