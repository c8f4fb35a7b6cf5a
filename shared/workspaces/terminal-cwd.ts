import { getEnvironment } from "../environment/environment.ts";

/** A terminal's directory and protocol. */
export interface TerminalPlace {
  cwd: string | null | undefined;
  protocol: string | null | undefined;
}

/** A directory with the home folder written as "~"; nothing when the directory is not known. */
export function getTerminalCwdWithTilde({ cwd, protocol }: TerminalPlace): string | undefined {
  if (!cwd) return undefined;
  const home = protocol === "local" ? getEnvironment().homePath : /^\/home\/[^/]+/.exec(cwd)?.[0];
  if (!home || !cwd.startsWith(home)) return cwd;
  const rest = cwd.slice(home.length);
  // "/home/alicebob" is not in the home of "alice".
  return rest === "" || /^[/\\]/.test(rest) ? `~${rest}` : cwd;
}

export const isHomeDirectory = (place: TerminalPlace): boolean => getTerminalCwdWithTilde(place) === "~";
