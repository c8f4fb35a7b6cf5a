import type { ImportInput } from "../import/import-input.ts";
import type { RawEntities } from "../import/raw-entities.ts";
import { createRequest } from "./create-request.ts";

/** Reads a source into a tree and stores nothing. It fails with one of the import errors. */
export const parseImportSource = createRequest<ImportInput, RawEntities>("PARSE_IMPORT_SOURCE");
