// Small readers for the fields of text formats.

/** Undefined for anything but a decimal number from 1 to 65535. */
export function readPort(text: string | undefined): number | undefined {
  const port = /^\s*\d+\s*$/.test(text ?? "") ? Number(text) : 0;
  return port >= 1 && port <= 65535 ? port : undefined;
}

/** The texts before and after the first separator; undefined without one. */
export function cutAtFirst(text: string, separator: string): [string, string] | undefined {
  return cutAt(text, text.indexOf(separator), separator);
}

export function cutAtLast(text: string, separator: string): [string, string] | undefined {
  return cutAt(text, text.lastIndexOf(separator), separator);
}

function cutAt(text: string, place: number, { length }: string): [string, string] | undefined {
  return place < 0 ? undefined : [text.slice(0, place), text.slice(place + length)];
}

/** The lines of each run of text between empty lines. */
export function splitIntoSections(text: string): string[][] {
  return text
    .replace(/\r\n?/g, "\n")
    .split(/\n{2,}/)
    .map((section) => section.replace(/^\n/, "").split("\n"));
}

/** Drops the fields that are undefined, so that "not set" has one form in the tree. */
export function compact<const Fields extends object>(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;
}
