/**
 * Builds a formatter with the given options, fixed to US English.
 */
export function createDateTimeFormatter(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  return new Intl.DateTimeFormat("en-US", options);
}
