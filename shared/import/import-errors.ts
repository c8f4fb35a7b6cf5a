import { registerIpcError } from "../codec/errors.ts";

/** The source needs a passphrase, and has got none or a wrong one. */
export class InvalidPassphrase extends Error {
  override name = "InvalidPassphrase";
}

/** A file from which nothing can be imported. A message, if there is one, is meant for the user. */
export abstract class ImportFileError extends Error {
  /** With its dot; empty for a source that is read without a file. */
  fileExtension: string;

  constructor(fileExtension = "", message = "") {
    super(message);
    this.fileExtension = fileExtension;
  }
}

export class UnsupportedFileFormat extends ImportFileError {
  override name = "UnsupportedFileFormat";
}

export class NoEntitiesError extends ImportFileError {
  override name = "NoEntitiesError";
}

for (const errorClass of [InvalidPassphrase, UnsupportedFileFormat, NoEntitiesError])
  registerIpcError(errorClass);
