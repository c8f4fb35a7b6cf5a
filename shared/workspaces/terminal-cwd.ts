import { getEnvironment } from "../environment/environment.ts";

interface TerminalPlace {
  cwd: string | null | undefined;
  /** Where the terminal's shell has begun, if that is known. */
  homeDirectory?: string;
  protocol: string | null | undefined;
}

/** A directory with the home folder written as "~"; nothing when the directory is not known. */
export function getTerminalCwdWithTilde({ cwd, protocol, homeDirectory }: TerminalPlace): string | undefined {
  if (!cwd) return undefined;
  const home = homeDirectory ?? usualHome(cwd, protocol);
  if (!home || !cwd.startsWith(home)) return cwd;
  const rest = cwd.slice(home.length);
  // "/home/alicebob" is not in the home of "alice".
  return rest === "" || /^[/\\]/.test(rest) ? `~${rest}` : cwd;
}

const usualHome = (cwd: string, protocol: TerminalPlace["protocol"]): string | undefined =>
  protocol === "local" ? getEnvironment().homePath : /^(?:\/home\/[^/]+|\/root)/.exec(cwd)?.[0];

export const isHomeDirectory = (place: TerminalPlace): boolean => getTerminalCwdWithTilde(place) === "~";
