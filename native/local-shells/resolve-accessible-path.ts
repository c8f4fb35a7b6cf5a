import { access } from "node:fs/promises";

/** Returns the path if it can be accessed in this mode (by default: if it exists), otherwise null. */
export function resolveAccessiblePath(path: string, mode?: number): Promise<string | null> {
  return access(path, mode).then(
    () => path,
    () => null,
  );
}
