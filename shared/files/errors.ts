import { registerIpcError } from "../codec/errors.ts";
import { UserCancelDialogueError } from "../errors.ts";

/** An operation of a file session has failed. The message names the cause and the path. */
export class SftpSessionError extends Error {
  override name = "SftpSessionError";
}

/** A path cannot be listed, because it is missing or no folder. */
export class SftpReadLinkError extends Error {
  override name = "SftpReadLinkError";
}

/** The user stopped a copy at one of its questions. */
export class SftpUserError extends UserCancelDialogueError {
  override name = "SftpUserError";
}

/** A copy is refused before it begins. */
export class SftpTransferError extends Error {
  override name = "SftpTransferError";
}

for (const errorClass of [SftpSessionError, SftpReadLinkError, SftpUserError, SftpTransferError]) {
  registerIpcError(errorClass);
}
