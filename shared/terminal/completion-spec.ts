/** The folder of the page server that holds `names.json`, and `commands/<name>.json` for each of these names. */
export const COMPLETIONS_PATH = "completions";

/** A name, or several that mean the same. */
export type Names = string | string[];

/** The syntax of a command or of one of its subcommands. */
export interface CommandSpec {
  name: Names;
  description?: string;
  subcommands?: CommandSpec[];
  options?: OptionSpec[];
  args?: ArgumentSpec[];
  parserDirectives?: {
    /** The command does not read "-ab" as "-a -b". */
    flagsArePosixNoncompliant?: boolean;
    optionsMustPrecedeArguments?: boolean;
  };
}

export interface OptionSpec {
  name: Names;
  description?: string;
  args?: ArgumentSpec[];
}

export interface ArgumentSpec {
  name?: Names;
  description?: string;
  suggestions?: (string | SpecSuggestion)[];
  /** Names what else fits here, such as "filepaths" or "folders". */
  template?: string[];
  /** The argument is a command line of its own, as after `sudo`. */
  isCommand?: boolean;
  isOptional?: boolean;
  isVariadic?: boolean;
}

export interface SpecSuggestion {
  name?: Names;
  description?: string;
  type?: string;
  insertValue?: string;
}
