import { types } from "node:util";
import type {
  ArgumentSpec,
  CommandSpec,
  Names,
  OptionSpec,
  SpecSuggestion,
} from "#shared/terminal/completion-spec.ts";

/** The generator that lists a folder is known by the flags with which it would run `ls`. */
const LISTING_SOURCE = "-1ApL";
const FOLDERS_ONLY_SOURCE = 'showFolders:"only"';
/** No real command nests as deeply; a spec that contains itself ends here. */
const MOST_LEVELS = 10;

/** Copies the data of an evaluated spec. None of its code runs: no function, no getter and no iterator. */
export function copySpec(spec: unknown): CommandSpec | undefined {
  const copy = copyCommand(spec, [], 0);
  // The generator of `cd` is told to list only folders by a value that its source does not show.
  if (copy?.name === "cd") for (const argument of copy.args ?? []) argument.template = ["folders"];
  return copy;
}

function copyCommand(spec: unknown, inherited: OptionSpec[], level: number): CommandSpec | undefined {
  const name = namesOf(spec);
  if (!name || level > MOST_LEVELS) return undefined;
  const ownOptions = listAt(spec, "options");
  const persistent = ownOptions.filter((option) => flagAt(option, "isPersistent"));
  const passedDown = mergeOptions(copyAll(persistent, copyOption), inherited);
  const directives = read(spec, "parserDirectives");
  return {
    name,
    description: textAt(spec, "description"),
    subcommands: copyAll(listAt(spec, "subcommands"), (each) => copyCommand(each, passedDown, level + 1)),
    options: orNothing(mergeOptions(copyAll(ownOptions, copyOption), inherited)),
    args: copyAll(listAt(spec, "args"), copyArgument),
    parserDirectives: directives
      ? {
          flagsArePosixNoncompliant: flagAt(directives, "flagsArePosixNoncompliant"),
          optionsMustPrecedeArguments: flagAt(directives, "optionsMustPrecedeArguments"),
        }
      : undefined,
  };
}

/** A subcommand's own option takes the place of an inherited one of the same name. */
function mergeOptions(own: OptionSpec[] = [], inherited: OptionSpec[]): OptionSpec[] {
  const taken = new Set(own.flatMap(({ name }) => name));
  return [...own, ...inherited.filter(({ name }) => ![name].flat().some((each) => taken.has(each)))];
}

function copyOption(option: unknown): OptionSpec | undefined {
  const name = namesOf(option);
  if (!name) return undefined;
  return {
    name,
    description: textAt(option, "description"),
    args: copyAll(listAt(option, "args"), copyArgument),
  };
}

function copyArgument(argument: unknown): ArgumentSpec {
  const generators = listAt(argument, "generators");
  const templates = [
    ...[argument, ...generators].flatMap((each) => listAt(each, "template")),
    ...generators.map(templateOfGenerator),
  ];
  return {
    name: namesOf(argument),
    description: textAt(argument, "description"),
    suggestions: copyAll(listAt(argument, "suggestions"), copySuggestion),
    template: orNothing([...new Set(templates.filter(isTypeable))]),
    isCommand: flagAt(argument, "isCommand"),
    isOptional: flagAt(argument, "isOptional"),
    isVariadic: flagAt(argument, "isVariadic"),
  };
}

function templateOfGenerator(generator: unknown): string | undefined {
  if (!sourceOf(read(generator, "custom")).includes(LISTING_SOURCE)) return undefined;
  return sourceOf(generator).includes(FOLDERS_ONLY_SOURCE) ? "folders" : "filepaths";
}

function copySuggestion(suggestion: unknown): string | SpecSuggestion | undefined {
  if (isTypeable(suggestion)) return suggestion;
  const name = namesOf(suggestion);
  if (!name) return undefined;
  const insertValue = textAt(suggestion, "insertValue")?.replaceAll("{cursor}", "");
  return {
    name,
    description: textAt(suggestion, "description"),
    type: textAt(suggestion, "type"),
    insertValue: isTypeable(insertValue) ? insertValue : undefined,
  };
}

function read(owner: unknown, field: string | number): unknown {
  if (Object(owner) !== owner || types.isProxy(owner)) return undefined;
  return Object.getOwnPropertyDescriptor(owner, field)?.value;
}

/** The package writes a list of one without brackets. */
function listAt(owner: unknown, field: string): unknown[] {
  const value = read(owner, field);
  if (!value || types.isProxy(value)) return [];
  if (!Array.isArray(value)) return [value];
  return Array.from({ length: value.length }, (_, index) => read(value, index));
}

function textAt(owner: unknown, field: string): string | undefined {
  const value = read(owner, field);
  return typeof value === "string" ? value : undefined;
}

function namesOf(owner: unknown): Names | undefined {
  const names = listAt(owner, "name").filter(isTypeable);
  return names.length > 1 ? names : names[0];
}

const flagAt = (owner: unknown, field: string) => read(owner, field) === true || undefined;

const sourceOf = (value: unknown) =>
  typeof value === "function" ? Function.prototype.toString.call(value) : "";

/** Names and insert values are typed into a shell, where a line break would run the line. */
const isTypeable = (value: unknown): value is string => typeof value === "string" && /^\P{Cc}+$/u.test(value);

const orNothing = <Item>(list: Item[]) => (list.length > 0 ? list : undefined);

const copyAll = <Copy>(list: unknown[], copy: (each: unknown) => Copy | undefined) =>
  orNothing(list.map(copy).filter((each) => each !== undefined));
