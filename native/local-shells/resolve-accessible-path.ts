import { access } from "node:fs/promises";

/** The path itself when it can be accessed in this mode, by default when it exists; else null. */
export function resolveAccessiblePath(path: string, mode?: number): Promise<string | null> {
  return access(path, mode).then(
    () => path,
    () => null,
  );
}
