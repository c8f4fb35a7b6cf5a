import type { Connection } from "../connecting/connection.ts";
import { createDateTimeFormatter } from "../date-time-format.ts";

type Named = Pick<Connection, "protocol" | "displayLabel" | "connectedAt" | "host">;

const counter = /\s*\(\d+\)$/;

export const removeUniqueTitleCounter = (title: string): string => title.replace(counter, "");

/** Gives out titles that differ from all others, also from those given out before. */
export class UniqueTitles {
  readonly #taken = new Set<string>();
  /** By title without its counter. */
  readonly #namesakes = new Map<string, number>();

  constructor(existingTitles: Iterable<string>) {
    for (const title of existingTitles) this.#add(title, removeUniqueTitleCounter(title));
  }

  /** Counts the namesakes, then counts on until the title is free; a counter that the title had is not kept. */
  draw(title: string): string {
    const base = removeUniqueTitleCounter(title);
    let count = this.#namesakes.get(base) ?? 0;
    let unique = count === 0 ? base : `${base} (${count})`;
    while (this.#taken.has(unique)) unique = `${base} (${++count})`;
    this.#add(unique, base);
    return unique;
  }

  /** Changes a title only if it is taken. */
  keep(title: string): string {
    if (this.#taken.has(title)) return this.draw(title);
    this.#add(title, removeUniqueTitleCounter(title));
    return title;
  }

  #add(title: string, base: string): void {
    this.#taken.add(title);
    this.#namesakes.set(base, (this.#namesakes.get(base) ?? 0) + 1);
  }
}

export const getUniqueTitle = (title: string, existingTitles: readonly string[]): string =>
  new UniqueTitles(existingTitles).draw(title);

export function generateTitleOfTab(
  connection: Named,
  title?: string | null,
  existingTitles: readonly string[] = [],
  hostLabels: readonly (string | null)[] = [],
): string {
  const { protocol, displayLabel, connectedAt, host } = connection;
  if (protocol === "session-log") {
    return `Log: ${displayLabel}, ${describeTime(connectedAt ?? Date.now())}`;
  }
  if (title || !host.label) return getUniqueTitle(title || host.address || displayLabel, existingTitles);
  // The copy of a host "web" is called "web (1)", and no tab may carry the label of another host.
  if (!existingTitles.includes(host.label)) return host.label;
  const taken = new Set([...existingTitles, ...hostLabels]);
  let count = 1;
  while (taken.has(`${host.label} (${count})`)) count++;
  return `${host.label} (${count})`;
}

/** Makes its formats only now, since the first one takes a process 20 ms, which every start would wait for. */
function describeTime(time: number): string {
  const clock = createDateTimeFormatter({
    hour: "numeric",
    minute: "numeric",
    second: "numeric",
    hourCycle: "h23",
  });
  const calendar = createDateTimeFormatter({ month: "short", day: "2-digit", year: "numeric" });
  return `${clock.format(time)} ${calendar.format(time)}`;
}

/** The title once the terminal's connection has changed. It follows the connection's name unless the user has typed it. */
export function updateTitleOfTab(title: string, former: Named, connection: Named): string {
  const names = [generateTitleOfTab(former), removeUniqueTitleCounter(former.displayLabel)];
  const isGenerated = names.includes(removeUniqueTitleCounter(title));
  return isGenerated && connection.displayLabel !== former.displayLabel ? connection.displayLabel : title;
}
