/** What a local shell that got no shell integration at its start can still read to get it, by the shell's name. */
export const lateIntegrationScripts: ReadonlyMap<string, string> = new Map([
  ["sh", "shrc.sh"],
  ["ash", "shrc.sh"],
  ["dash", "shrc.sh"],
  ["ksh", "shrc.sh"],
  ["tcsh", ".tcshrc"],
]);
