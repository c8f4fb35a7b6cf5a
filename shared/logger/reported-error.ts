import { SafeToLogError, SyncTransportError, withCauses } from "../errors.ts";

/** Fields that describe the kind of failure and never hold user data. */
const plainFields = ["title", "code", "syscall", "name"];

/**
 * Replaces the original error in a crash report. It lists the original's fields without their texts, since those
 * may contain host names, paths or secrets.
 */
export class ReportedError extends Error {
  constructor(message: string, failure?: unknown) {
    super(`${messageOf(message, failure)}, error: ${describeFields(failure)}`);
    this.name = failure instanceof Error ? failure.name : typeName(failure);
    // A stack's text begins with the message.
    if (failure instanceof Error) this.stack = failure.stack?.replace(failure.message, "");
  }
}

/** Whether a failure's own message may be added to its report. */
function isSafeToLog(failure: unknown): boolean {
  return (
    failure instanceof SafeToLogError ||
    failure instanceof TypeError ||
    failure instanceof RangeError ||
    failure instanceof SyncTransportError ||
    isSafeToLogObject(failure) ||
    isDatabaseError(failure)
  );
}

function isSafeToLogObject(value: unknown): boolean {
  return isObject(value) && value.safeToLog === true;
}

/** Cancellations, a service that cannot be reached, and the like need no report, and neither does what they cause. */
export const isIgnorable = (failure: unknown): boolean => withCauses(failure).some(needsNoReport);

function needsNoReport(failure: unknown): boolean {
  if (!isObject(failure)) return false;
  const stack = typeof failure.stack === "string" ? failure.stack : "";
  return (
    failure.ignorable === true ||
    stack.startsWith("UserCancelDialogueError") ||
    stack.startsWith("DialogAlreadyOpened")
  );
}

function messageOf(message: string, failure: unknown): string {
  const ownMessage = isObject(failure) && isSafeToLog(failure) ? failure.message : undefined;
  return typeof ownMessage === "string" && ownMessage ? `${message}:\n${ownMessage}` : message;
}

function describeFields(failure: unknown): string {
  if (!isObject(failure)) return "";
  const isOpen = failure instanceof SafeToLogError || failure instanceof TypeError;
  const plain = isOpen ? undefined : [...plainFields, ...(isPlainRecord(failure) ? ["message"] : [])];
  const fields = Object.entries(failure).map(([field, value]) => [
    field,
    plain && !plain.includes(field) ? mask(value) : value,
  ]);
  try {
    return JSON.stringify(Object.fromEntries(fields));
  } catch {
    // A field that is shown as it is contains a cycle or a big integer.
    return JSON.stringify(Object.fromEntries(fields.map(([field, value]) => [field, mask(value)])));
  }
}

function mask(value: unknown): unknown {
  if (typeof value === "string") return "[String]";
  if (typeof value === "bigint") return "[BigInt]";
  return typeof value === "object" ? "[Object]" : value;
}

function typeName(value: unknown): string {
  const tag = Object.prototype.toString.call(value).slice("[object ".length, -1);
  return tag === "Object" ? `Object, ${(value as object).constructor?.name ?? "Object"}` : tag;
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null;

const isPlainRecord = (value: object) => typeName(value) === "Object, Object";

const isDatabaseError = (value: unknown) =>
  value instanceof Error && (value as { code?: unknown }).code === "ERR_SQLITE_ERROR";
