/** Letters that follow each other within this time belong together. */
const PAUSE_MS = 1000;

/** The keyboard is in one list at a time, so one memory serves all of them. */
let typed = { text: "", at: Number.NEGATIVE_INFINITY, found: undefined as string | undefined };

/**
 * The position of the name that begins with the letters typed in a row, the latest being `key`. A letter alone, or
 * the same one again and again, goes on to the next such name.
 */
export function findTypedName(names: string[], current: number, key: string): number {
  const now = performance.now();
  // After an arrow key or a click, the user begins anew.
  const goesOn = now - typed.at < PAUSE_MS && typed.found === names[current];
  const text = (goesOn ? typed.text : "") + key.toLowerCase();
  const isOneLetter = [...text].every((letter) => letter === text[0]);
  const start = isOneLetter ? current + 1 : Math.max(current, 0);
  const find = (prefix: string) => {
    const fits = (name: string) => name.toLowerCase().startsWith(prefix);
    const after = names.slice(start).findIndex(fits);
    return after === -1 ? names.slice(0, start).findIndex(fits) : start + after;
  };
  const exact = find(text);
  const position = exact === -1 && isOneLetter ? find(text[0]!) : exact;
  typed = { text, at: now, found: names[position === -1 ? current : position] };
  return position;
}
