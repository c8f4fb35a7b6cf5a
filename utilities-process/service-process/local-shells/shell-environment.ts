import { delimiter } from "node:path";
import type { EnvironmentInfo } from "#shared/environment/environment.ts";

/** What npm and our own start add for the program; a shell of the user must not inherit it. */
const startVariables = ["NODE", "INIT_CWD", "COLOR", "NODE_COMPILE_CACHE", "VELLMAR_BUNDLES"];
/** The editor that npm names where the user has none. */
const NPM_EDITOR = "vi";
const privateVariables = ["SHELL", "GOOGLE_API_KEY"];
const npmFolder = /node_modules[/\\]\.bin$|[/\\]node-gyp-bin$/;

/** The variables of a local shell: those that the user has, as if the program had not been between. */
export function shellEnvironment(own: NodeJS.ProcessEnv, environment: EnvironmentInfo): NodeJS.ProcessEnv {
  const removed = [...privateVariables, ...startVariables];
  if (own.npm_execpath && own.EDITOR === NPM_EDITOR) removed.push("EDITOR");
  const env = Object.fromEntries(
    Object.entries(own).filter(([name]) => !removed.includes(name) && !name.startsWith("npm")),
  );
  if (env.PATH) {
    env.PATH = env.PATH.split(delimiter)
      .filter((folder) => !npmFolder.test(folder))
      .join(delimiter);
  }
  env.TERM_PROGRAM = "Vellmar";
  return applyLangEnv(env, environment);
}

/** Programs started from a desktop often have no language set, and then take no UTF-8. */
export function applyLangEnv(
  env: NodeJS.ProcessEnv,
  { platform, locale }: Pick<EnvironmentInfo, "platform" | "locale">,
): NodeJS.ProcessEnv {
  if (platform === "win" || !locale || env.LANG) return env;
  return { ...env, LANG: `${locale.replace("-", "_")}.UTF-8` };
}
