/**
 * With `eval`, bash reads the lines one by one, so that they can use an alias that one of them defines. After Ctrl+C it would
 * go on with the next line, but not where `eval` is a part of a list.
 */
const BEGIN = ": && eval '";
const END = "'";

/** Several lines as a single command of bash. */
export const joinToOneCommand = (lines: string): string => BEGIN + lines.replaceAll("'", "'\\''") + END;

/** The lines of such a command, which the user knows; any other command as it is. */
export const splitOneCommand = (command: string): string =>
  command.startsWith(BEGIN) && command.endsWith(END)
    ? command.slice(BEGIN.length, -END.length).replaceAll("'\\''", "'")
    : command;
