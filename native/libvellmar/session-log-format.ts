/**
 * A log holds one or more recordings in sequence. Each begins with "VLOG", the version and the header of a
 * secretstream under the log's key. Its frames follow: the length of the cipher text, then the cipher text of a
 * piece of output. The last frame of a recording carries the tag FINAL, unless its writer died. "VLOG" read as a
 * number exceeds any frame's length, so the two cannot be confused.
 */
export const MAGIC = 0x564c4f47;
export const VERSION = 1;
export const LENGTH_BYTES = 4;
/** Magic number, version and the header of the secretstream. */
export const HEADER_BYTES = LENGTH_BYTES + 1 + 24;
/** What encryption adds to each frame. */
const OVERHEAD_BYTES = 17;
export const FRAME_TEXT_BYTES = 64 * 1024;
/** How much of a log is read at a time. */
export const READ_BYTES = 1024 * 1024;

export function isFrameLength(length: number): boolean {
  return length >= OVERHEAD_BYTES && length <= FRAME_TEXT_BYTES + OVERHEAD_BYTES;
}
