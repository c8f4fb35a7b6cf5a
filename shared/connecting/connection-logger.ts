/** The prefix of a connection log line, by its kind. */
export const LOG_SEVERITY_MARKS = {
  warning: "❗",
  error: "😨",
  debug: "⚙️",
  user: "👤",
} as const;

/** Writes the lines that the user sees while connecting. */
export class ConnectionLogger {
  #write: ((line: string) => void) | undefined;

  constructor(write?: (line: string) => void) {
    this.#write = write;
  }

  warning(text: string): void {
    this.#write?.(`${LOG_SEVERITY_MARKS.warning} ${text}`);
  }

  error(text: string): void {
    this.#write?.(`${LOG_SEVERITY_MARKS.error} ${text}`);
  }

  debug(text: string): void {
    this.#write?.(`${LOG_SEVERITY_MARKS.debug} ${text}`);
  }

  user(text: string): void {
    this.#write?.(`${LOG_SEVERITY_MARKS.user} ${text}`);
  }
}
