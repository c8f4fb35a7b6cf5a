import { randomUUID } from "node:crypto";
import type { CloudDatabase } from "../database.ts";

// Each answer bears a mark, which the device sends along once it has saved that answer. A mark that the service does not
// know is from a later state than its own: it was put back from a backup since, and the device may hold what it has lost.

export const answerMarksTable = `
  CREATE TABLE IF NOT EXISTS answer_marks (
    device_id INTEGER PRIMARY KEY REFERENCES devices ON DELETE CASCADE,
    given TEXT NOT NULL,
    saved TEXT NOT NULL
  ) STRICT;
`;

export interface AnswerMark {
  mark: string;
  /** Until the device has saved an answer that says so, all of them do. */
  is_put_back?: true;
}

/** The mark of the next answer. A device that has saved none yet sends an empty text. Whoever sends nothing gets no mark. */
export function markAnswer(
  database: CloudDatabase,
  deviceId: number,
  lastMark: string | undefined,
): AnswerMark | undefined {
  if (lastMark === undefined) return undefined;
  const known = database.get("SELECT given, saved FROM answer_marks WHERE device_id = ?", deviceId);
  // The latest answer may not have reached the device, which then has the one before it still.
  const isKnown = lastMark === "" || lastMark === known?.given || lastMark === known?.saved;
  const mark = randomUUID();
  database.run(
    "INSERT OR REPLACE INTO answer_marks VALUES (?, ?, ?)",
    ...[deviceId, mark, isKnown ? lastMark : ""],
  );
  return isKnown ? { mark } : { mark, is_put_back: true };
}
