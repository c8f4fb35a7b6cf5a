import { readableSize } from "../base/desktop/folder-listing.ts";
import { pluralize } from "../kit/text/format-counts.ts";

const dateFormat = new Intl.DateTimeFormat(undefined, {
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
  return Number.isNaN(date.getTime()) ? "" : dateFormat.format(date);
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
