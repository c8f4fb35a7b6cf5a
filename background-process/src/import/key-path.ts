import { resolve } from "node:path";
import { getEnvironment } from "#shared/environment/environment.ts";

/** Where a key file lies that a source names. `~` and `%d` mean the home folder, where relative paths start too. */
export function resolveKeyPath(path: string): string {
  const { homePath } = getEnvironment();
  return resolve(
    homePath,
    path.replace(/^~(?=$|[/\\])|%d/g, () => homePath),
  );
}
