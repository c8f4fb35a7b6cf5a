import { isTypeableCommand } from "../terminal/control-characters.ts";
import type { Init } from "./base-entity.ts";
import { tryConvertExitCode } from "./exit-code.ts";
import { isNonNullable } from "./non-nullable.ts";

export interface HistoryCommandFields {
  local_id: number | null;
  id: number | null;
  updated_at: string | null;
  script: string;
  rating: number;
  is_shared: boolean;
  local_updated_at: Date | null;
  completed_at: Date | null;
  exit_code: number | null;
}

type HistoryCommandInit = Omit<Init<HistoryCommandFields>, "completed_at" | "exit_code"> & {
  completed_at?: Date | string | number | null;
  /** Shell integration reports it as text. */
  exit_code?: number | string | null;
};

const LONGEST_COMMAND = 4096;

/** A leading blank is how users of a shell keep a command, for example one with a secret, out of the history. */
export const isValidCommandForHistory = (script: string): boolean =>
  /^\S/.test(script) && script.length <= LONGEST_COMMAND && isTypeableCommand(script);

/** A command that a shell has finished. */
export class HistoryCommand implements HistoryCommandFields {
  local_id: number | null;
  id: number | null;
  updated_at: string | null;
  script: string;
  rating: number;
  is_shared: boolean;
  local_updated_at: Date | null;
  completed_at: Date | null;
  exit_code: number | null;

  constructor(fields: HistoryCommandInit = {}) {
    this.local_id = fields.local_id ?? null;
    this.id = fields.id ?? null;
    this.updated_at = fields.updated_at ?? null;
    this.script = fields.script ?? "";
    this.rating = fields.rating ?? 1;
    this.is_shared = Boolean(fields.is_shared);
    this.local_updated_at = fields.local_updated_at ?? null;
    this.completed_at = isNonNullable(fields.completed_at) ? new Date(fields.completed_at) : null;
    this.exit_code = tryConvertExitCode(fields.exit_code);
  }
}
