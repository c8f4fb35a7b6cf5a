import { readableSize } from "../base/desktop/folder-listing.ts";
import { pluralize } from "../kit/text/format-counts.ts";

/** A formatter keeps the time zone that it was made in, and this one outlives a journey; so it is given local times. */
const localTimeFormat = new Intl.DateTimeFormat(undefined, {
  timeZone: "UTC",
  year: "numeric",
  month: "numeric",
  day: "numeric",
  hour: "numeric",
  minute: "numeric",
});

const DAY = 24 * 60 * 60;
const secondsInUnit = { year: 365 * DAY, day: DAY, hour: 60 * 60, minute: 60, second: 1 };

export const sizeText = (bytes: number): string => readableSize(bytes, 2);

/** Empty for a time that cannot be shown, as a server may report one. */
export function dateText(secondsSinceEpoch: number): string {
  const date = new Date(Math.trunc(secondsSinceEpoch) * 1000);
  const localTime = date.getTime() - date.getTimezoneOffset() * 60_000;
  return Number.isNaN(new Date(localTime).getTime()) ? "" : localTimeFormat.format(localTime);
}

/** In the largest whole unit, and never less than a second. */
export function remainingText(milliseconds: number): string {
  const seconds = Math.max(milliseconds / 1000, 1);
  const [unit, length] = Object.entries(secondsInUnit).find(([, length]) => seconds >= length)!;
  const count = Math.floor(seconds / length);
  return `about ~${count} ${pluralize(unit, count)} remaining`;
}

/** The last segment of a path on this machine, whichever its system. */
export const baseName = (path: string): string => path.split(/[\\/]/).at(-1)!;
