/** Ctrl+C ends the whole list of which `eval` is a part. Its lines are still read one by one, as an alias requires. */
const BEGIN = ": && eval '";
const END = "'";

/** Several lines as a single command of bash. */
export const joinToOneCommand = (lines: string): string => BEGIN + lines.replaceAll("'", "'\\''") + END;

/** The lines of such a command, which the user knows; any other command as it is. */
export const splitOneCommand = (command: string): string =>
  command.startsWith(BEGIN) && command.endsWith(END)
    ? command.slice(BEGIN.length, -END.length).replaceAll("'\\''", "'")
    : command;
