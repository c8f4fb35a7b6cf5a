/*
 * Works out the program, arguments and environment that start a shell, without starting anything.
 * It first builds the plain start and then changes it for the shells that can load integration.
 */
import { basename, join } from "node:path";
import type { EnvironmentInfo } from "#shared/environment/environment.ts";

interface ShellSpawn {
  file: string;
  args: string[];
  env: NodeJS.ProcessEnv;
}

/** How a shell is started; with a shell-injection directory, it also loads shell integration from there. */
export function buildShellSpawnArgs(
  {
    shellPath,
    shellInjectionDirectory,
    env,
  }: { shellPath: string; shellInjectionDirectory?: string | null; env: NodeJS.ProcessEnv },
  { platform, osUsername, homePath }: Pick<EnvironmentInfo, "platform" | "osUsername" | "homePath">,
): ShellSpawn {
  const isMac = platform === "mac";
  // `-f` skips the password and `-p` keeps the environment, without which the variables in `env`
  // would be lost.
  const plain: ShellSpawn =
    isMac && osUsername
      ? { file: "/usr/bin/login", args: ["-pf", osUsername, shellPath], env }
      : { file: shellPath, args: [], env };
  if (!shellInjectionDirectory) return plain;

  switch (basename(shellPath)) {
    // Bash needs an argument of its own, so on macOS it is started directly and not through
    // `login`.
    case "bash":
      return {
        file: shellPath,
        args: ["--rcfile", join(shellInjectionDirectory, "bashrc.sh")],
        env: isMac ? { ...env, VELLMAR_SIMULATE_SHELL_LOGIN: "yes" } : env,
      };
    case "zsh": {
      // Zsh will look for its files in the injected folder, so the user's folder is kept here.
      const ORIGINAL_ZDOTDIR = env.ZDOTDIR || homePath || "~";
      return {
        ...plain,
        env: { ...env, ORIGINAL_ZDOTDIR, ZDOTDIR: join(shellInjectionDirectory, "zdotdir") },
      };
    }
    case "fish": {
      // Setting the variable replaces the defaults, so they are spelled out when it is empty.
      const folders = env.XDG_DATA_DIRS || "/usr/share:/usr/local/share";
      return {
        ...plain,
        env: { ...env, XDG_DATA_DIRS: `${folders}:${join(shellInjectionDirectory, "xdg_data")}` },
      };
    }
    default:
      return plain;
  }
}
