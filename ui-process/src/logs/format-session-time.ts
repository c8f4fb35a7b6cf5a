/*
 * Writes the times of a session as text in local time.
 */
import { differenceInCalendarDays } from "date-fns/differenceInCalendarDays";
import { format } from "date-fns/format";

export const formatSessionDate = (start: number) => format(start, "MMM dd, yyyy");

/** For example "23:50 - 00:10 (+1d)". */
export function formatSessionSpan(start: number, end: number): string {
  // Counts changes of the date, not full days: the 20 minutes from 23:50 to 00:10 give 1.
  const days = differenceInCalendarDays(end, start);
  return `${format(start, "HH:mm")} - ${format(end, "HH:mm")}${days > 0 ? ` (+${days}d)` : ""}`;
}
