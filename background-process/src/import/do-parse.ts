import {
  ImportFileError,
  InvalidPassphrase,
  NoEntitiesError,
  UnsupportedFileFormat,
} from "#shared/import/import-errors.ts";
import { type ImportInput, type ImportName, LARGEST_IMPORT_FILE_MB } from "#shared/import/import-input.ts";
import { isEmptyTree, type RawEntities } from "#shared/import/raw-entities.ts";
import { decodeText } from "./decode-text.ts";

/** Each reader is loaded on first use, with its library. */
const fileReaders: Record<ImportName, (text: string, passphrase?: string) => Promise<RawEntities>> = {
  ssh: async (text) => (await import("./sources/openssh-config.ts")).parseSshConfig(text),
  csv: async (text) => (await import("./sources/csv.ts")).parseCsvConfig(text),
  putty: async (text) => (await import("./sources/putty.ts")).parsePuttyConfig(text),
  mobaXTerm: async (text, passphrase) =>
    (await import("./sources/mobaxterm.ts")).parseMobaXtermConfig(text, passphrase),
  secureCrt: async (text, passphrase) =>
    (await import("./sources/securecrt.ts")).parseSecureCrtConfig(text, { passphrase }),
};

/** Reads a source into a tree that holds something, or fails with one of the three import errors. */
export async function doParse(input: ImportInput): Promise<RawEntities> {
  const tree = await read(input).catch((error) => {
    if (error instanceof InvalidPassphrase || error instanceof ImportFileError) throw error;
    // A parser's message quotes the file, which may hold passwords, so it goes nowhere.
    throw new UnsupportedFileFormat(input.fileExtension);
  });
  if (isEmptyTree(tree)) throw new NoEntitiesError(input.fileExtension);
  return tree;
}

async function read({ importName, rawInput, passphrase }: ImportInput): Promise<RawEntities> {
  if (rawInput) {
    if (rawInput.length > LARGEST_IMPORT_FILE_MB * 2 ** 20) throw new Error("The file is too large.");
    return fileReaders[importName](decodeText(rawInput), passphrase);
  }
  if (importName === "ssh") return (await import("./sources/openssh-folder.ts")).autoImportSshConfig();
  if (importName === "putty") return (await import("./sources/putty.ts")).autoImportPuttyConfig();
  throw new Error("This source needs a file.");
}
