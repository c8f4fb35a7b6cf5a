export type ImportName = "ssh" | "csv" | "secureCrt" | "putty" | "mobaXTerm";

export const LARGEST_IMPORT_FILE_MB = 50;

/** A file that the user has chosen or dropped. One that is too large or cannot be read has no bytes. */
export interface ImportFile {
  name: string;
  bytes: Uint8Array;
}

export interface ImportInput {
  importName: ImportName;
  /** Without it, the source is read where it lies: in the SSH folder, or in the registry. */
  rawInput?: Uint8Array;
  fileExtension?: string;
  passphrase?: string;
}
