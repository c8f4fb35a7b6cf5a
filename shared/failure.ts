import { registerIpcError } from "./codec/errors.ts";

/**
 * The one shape of a failure. Whatever is thrown, answers a request or comes from another process is an `Error`, and
 * `failureOf` reads the fields that it may carry beside its message.
 */
export interface Failure extends Error {
  /**
   * What a service has answered with: an HTTP status, one of `CloudStatus`, or the code of an SFTP server. 0 if the cloud
   * service could not be reached, nothing if no service had a part in the failure.
   */
  status?: number | null;
  /** The service's answer, by the fields that it is about. */
  responseJSON?: unknown;
  /** The cause's own name, such as "ENOENT". For a request, the type of its failure action. */
  code?: string | number;
  /** Set if it needs no report, since the user has cancelled or the service cannot be reached. */
  ignorable?: boolean;
}

/** What the user reads of a failure that has no words of its own. */
export const UNEXPLAINED = "Something went wrong, try again.";

/** Reads whatever has been thrown. `Kind` names the further fields of a request that has some. */
export function failureOf<Kind extends Failure = Failure>(thrown: unknown): Kind {
  return (thrown instanceof Error ? thrown : new Error(String(thrown ?? ""))) as Kind;
}

/** The words for the user, which are never missing. */
export const explainFailure = (thrown: unknown): string => failureOf(thrown).message || UNEXPLAINED;

export function hasStatus(thrown: unknown, ...statuses: number[]): boolean {
  const { status } = failureOf(thrown);
  return typeof status === "number" && statuses.includes(status);
}

export const hasCode = (thrown: unknown, ...codes: (string | number)[]): boolean =>
  codes.includes(failureOf(thrown).code ?? "");

/** What the service has against the first of these fields that its answer names. */
export function refusalOf(thrown: unknown, ...fields: string[]): string | undefined {
  const answer = Object(failureOf(thrown).responseJSON);
  const text = fields.flatMap((field) => answer[field] ?? [])[0];
  return typeof text === "string" ? text : undefined;
}

/**
 * What a request fails with, unless its caller gets the original error. The message is fit for the user, or empty.
 * `Kind` names the further fields of a request that has some.
 */
export class RequestError<Kind extends Failure = Failure> extends Error {
  override name = "RequestError";

  constructor({ message = "", ...fields }: Partial<Kind> = {}, code?: string) {
    super(message);
    Object.assign(this, fields, code && { code });
  }
}

registerIpcError(RequestError);
