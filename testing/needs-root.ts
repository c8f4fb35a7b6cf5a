/**
 * Options for a test that only root can run: for everybody else it is skipped, with the reason.
 *
 *     test("logs in with a password", needsRoot("to make a user"), async (t) => { … });
 */
export function needsRoot(purpose: string): { skip: string | false } {
  return { skip: process.getuid?.() !== 0 && `Needs root ${purpose}.` };
}
