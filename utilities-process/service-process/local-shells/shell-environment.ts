import { delimiter } from "node:path";
import type { EnvironmentInfo } from "#shared/environment/environment.ts";
import { UTF8_LOCALE } from "#shared/node/utf8-locale.ts";
import { installedLocales, isLocaleAmong, type System } from "./installed-locales.ts";

/** What `npm start` adds for the program, besides the variables whose names begin with "npm". */
const npmVariables = ["NODE", "INIT_CWD", "COLOR"];
/** The editor that npm sets when the user has none. */
const NPM_EDITOR = "vi";
const privateVariables = ["SHELL", "GOOGLE_API_KEY", "VELLMAR_BUNDLES", "VELLMAR_SHELL_TMPDIR"];
/** They name the session of tmux or screen from which the program was started. */
const multiplexerVariables = ["TMUX", "TMUX_PANE", "STY"];
const npmFolder = /node_modules[/\\]\.bin$|[/\\]node-gyp-bin$/;

/** The variables of a local shell: those that the user has started the program with. */
export function shellEnvironment(own: NodeJS.ProcessEnv, environment: EnvironmentInfo): NodeJS.ProcessEnv {
  const isStartedByNpm = own.npm_execpath !== undefined;
  const removed = [...privateVariables, ...multiplexerVariables];
  if (isStartedByNpm) removed.push(...npmVariables);
  if (isStartedByNpm && own.EDITOR === NPM_EDITOR) removed.push("EDITOR");
  // The start script sets it unless the user has.
  if (own.NODE_COMPILE_CACHE?.startsWith(environment.appPath)) removed.push("NODE_COMPILE_CACHE");
  const env = Object.fromEntries(
    Object.entries(own).filter(([name]) => !removed.includes(name) && !name.startsWith("npm")),
  );
  if (isStartedByNpm && env.PATH) {
    env.PATH = env.PATH.split(delimiter)
      .filter((folder) => !npmFolder.test(folder))
      .join(delimiter);
  }
  if (own.VELLMAR_SHELL_TMPDIR) env.TMPDIR = own.VELLMAR_SHELL_TMPDIR;
  env.TERM_PROGRAM = "Vellmar";
  // The user's own shell, whichever program runs in the terminal: if that were screen, it would start itself for ever.
  if (environment.platform !== "win") env.SHELL = environment.shellPath;
  return applyLangEnv(env, environment);
}

/** Programs started from a desktop often have no language set, and then do not use UTF-8. */
export function applyLangEnv(
  env: NodeJS.ProcessEnv,
  { platform, locale }: Pick<EnvironmentInfo, "platform" | "locale">,
  system: System = "own",
): NodeJS.ProcessEnv {
  if (platform === "win" || !locale || env.LANG) return env;
  const wanted = `${locale.replace("-", "_")}.UTF-8`;
  // A locale that is not installed gives warnings and broken letters.
  const isInstalled = isLocaleAmong(wanted, installedLocales(system));
  return { ...env, LANG: isInstalled ? wanted : UTF8_LOCALE };
}
