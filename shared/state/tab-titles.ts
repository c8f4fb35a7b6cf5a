import type { Connection } from "../connecting/connection.ts";

type Named = Pick<Connection, "protocol" | "displayLabel" | "connectedAt" | "host">;

const counter = /\s*\(\d+\)$/;

export const removeUniqueTitleCounter = (title: string): string => title.replace(counter, "");

/** Counts the namesakes, then counts on until the title is free; a counter that the title had is not kept. */
export function getUniqueTitle(title: string, existingTitles: readonly string[]): string {
  const base = removeUniqueTitleCounter(title);
  const namesakes = existingTitles.filter((existing) => removeUniqueTitleCounter(existing) === base).length;
  if (namesakes === 0) return base;
  let count = namesakes;
  while (existingTitles.includes(`${base} (${count})`)) count++;
  return `${base} (${count})`;
}

const timeFormat = new Intl.DateTimeFormat("en-US", {
  hour: "numeric",
  minute: "numeric",
  second: "numeric",
  hourCycle: "h23",
});
const dateFormat = new Intl.DateTimeFormat("en-US", { month: "short", day: "2-digit", year: "numeric" });

export function generateTitleOfTab(
  connection: Named,
  title?: string | null,
  existingTitles: readonly string[] = [],
): string {
  const { protocol, displayLabel, connectedAt, host } = connection;
  if (protocol === "session-log") {
    const time = connectedAt ?? Date.now();
    return `Log: ${displayLabel}, ${timeFormat.format(time)} ${dateFormat.format(time)}`;
  }
  return getUniqueTitle(title || host.label || host.address || displayLabel, existingTitles);
}

/** The title once the terminal's connection has changed. It follows the connection's name unless the user has typed it. */
export function updateTitleOfTab(title: string, former: Named, connection: Named): string {
  const names = [generateTitleOfTab(former), removeUniqueTitleCounter(former.displayLabel)];
  const isGenerated = names.includes(removeUniqueTitleCounter(title));
  return isGenerated && connection.displayLabel !== former.displayLabel ? connection.displayLabel : title;
}
