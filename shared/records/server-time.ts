/** The server's times are UTC to the second, without a zone mark: "2024-05-01T12:00:00". */
const SERVER_TIME_LENGTH = 19;

export function parseBackendTimeFormat(text: string): Date {
  return new Date(text.length === SERVER_TIME_LENGTH ? `${text}Z` : text);
}

export function toBackendTimeFormat(date: Date): string {
  return date.toISOString().slice(0, SERVER_TIME_LENGTH);
}
