import type {
  Shell,
  ShellIntegrationFailure,
  ShellIntegrationStatus,
} from "#shared/connecting/service-provider.ts";
import type { Dispose } from "#shared/dispose.ts";
import { logger } from "#shared/logger/logger.ts";
import { endsOnFullScreen } from "#shared/terminal/control-sequences.ts";
import { lastLineOf } from "#shared/terminal/last-line.ts";
import type { ShellOutput } from "../shell-output.ts";
import type { TypedInput } from "../typed-input.ts";
import type { SecretHandover } from "./secret-handover.ts";
import { findSessionReader, type RunBeside } from "./session-reader.ts";
import {
  getShellIntegrationLines,
  getShellIntegrationScriptLines,
  typedForm,
} from "./shell-integration-lines.ts";

interface SetupOptions {
  shell: Pick<Shell, "getType" | "sendData">;
  output: ShellOutput;
  typed: TypedInput;
  /** Keeps what is typed from now on, and sends it when the returned function is called. */
  holdInput: () => Dispose;
  runBeside: RunBeside;
  /** Hand it to the shell, which puts it into its reports. */
  reportSecret: string;
  onStatus: (status: ShellIntegrationStatus) => void;
}

const QUIET_MS = 1000;
/** How much of the first output is kept for deciding whether it ends in a prompt. */
const JUDGED_CHARACTERS = 100_000;
/** How long a shell may at first be busy with start-up files, a startup snippet, or a user who types at once. */
const FIRST_PAUSE_LIMIT_MS = 15_000;
const RESPONSE_LIMIT_MS = 3000;
/** No line is lost on the way to a local shell, so only a busy machine keeps it from answering. */
const LOCAL_RESPONSE_LIMIT_MS = 15_000;
const SAMPLING_MS = 500;
/** On a slow line an answer takes some round trips; on a host whose folders hang, it never comes. */
const ANSWER_LIMIT_MS = 5000;
/** How long output is held back for each of the two steps, so that the screen does not show the typed script. */
const HIDDEN_TYPING_MS = 1000;
/** How long output is held back after a failed set-up, so that what was typed does not flood the screen. */
const FAILED_SETUP_OUTPUT_PAUSE = 3000;
/** The beginning of any report, with its secret and its name. */
const LONGEST_REPORT = 100;
/** What bash shows, unless told otherwise, while a command of several lines is incomplete. */
const CONTINUATION_PROMPT = ">";
/** Moves to the end of the line and erases everything before it. */
const CLEAR_LINE = "\x05\x15";

const failed = (reason: ShellIntegrationFailure): ShellIntegrationStatus => ({ type: "failed", reason });
/** The user has typed something, and so may have changed who reads. */
const interrupted = failed("data timeout");

/** Installs shell integration in a remote shell that has just opened, once it waits at a prompt. */
export async function setUpShellIntegration(options: SetupOptions): Promise<void> {
  const { shell, output, typed, onStatus } = options;
  let promptSeenAt = 0;
  const firstOutput = waitForFirstOutput(output).finally(() => {
    promptSeenAt = performance.now();
  });
  const type = await shell.getType().catch(() => null);
  if (!type?.echoSupported) return onStatus({ type: "skipped" });
  onStatus({ type: "started" });
  const failure = await firstOutput;
  if (failure) return onStatus(failed(failure));
  const end = promptSeenAt + FIRST_PAUSE_LIMIT_MS;
  let since = promptSeenAt;
  const isUserPausing = () =>
    !typed.isLineOpen && typed.lastAt <= since && (typed.lastAt === 0 || isAtNewCommand(typed.lastLine));
  let status = await install(isUserPausing, options);
  // Somebody who types at once is not disturbed.
  while (status === interrupted && performance.now() < end) {
    since = performance.now();
    await delay(QUIET_MS);
    status = await install(isUserPausing, options);
  }
  onStatus(status);
}

/** Installs shell integration in a shell that is in use; its output in the meantime is shown afterwards. */
export async function runShellIntegrationSetup(options: SetupOptions): Promise<false> {
  const { shell, output, typed, onStatus } = options;
  const release = output.hold();
  try {
    const startedAt = performance.now();
    onStatus({ type: "started" });
    const type = await answerOfHost(shell.getType());
    const status = type?.echoSupported
      ? await install(() => typed.lastAt <= startedAt, options)
      : failed("unsupported shell");
    // The prompt follows right after the acknowledgement, so wait a moment and release it in one piece.
    if (status.type === "succeeded")
      await delay(SAMPLING_MS - ((performance.now() - startedAt) % SAMPLING_MS));
    onStatus(status);
    if (status.type === "failed") await delay(FAILED_SETUP_OUTPUT_PAUSE);
  } finally {
    release();
  }
  return false;
}

/** Has a local shell that is in use read its script, if it is one that got none at its start. */
export async function runLocalShellIntegrationSetup(
  shellName: string,
  {
    shell,
    output,
    handover,
    onStatus,
  }: Pick<SetupOptions, "shell" | "output" | "onStatus"> & { handover: SecretHandover },
): Promise<false> {
  onStatus({ type: "started" });
  const script = getShellIntegrationLines(shellName);
  if (!script.success) {
    logger.info(`Shell integration is not supported for ${shellName}`);
    onStatus(failed("unsupported shell"));
    return false;
  }
  handover.offer();
  const answer = waitForReports(output, handover.secret, ["SetCwd;"], LOCAL_RESPONSE_LIMIT_MS);
  shell.sendData(CLEAR_LINE + typedForm(script.lines));
  const failure = await answer;
  handover.withdraw();
  onStatus(failure ? failed(failure) : { type: "succeeded" });
  return false;
}

/** Types the script if bash waits for a command. Anything else would take its lines for commands or answers. */
async function install(
  isUserPausing: () => boolean,
  { shell, output, typed, holdInput, runBeside, reportSecret }: SetupOptions,
): Promise<ShellIntegrationStatus> {
  if (!isUserPausing()) return interrupted;
  if (typed.isCursorAskedFor) return failed("unsupported shell");
  const reader = await answerOfHost(findSessionReader(runBeside));
  // By now, another program may have been started.
  if (!isUserPausing()) return interrupted;
  const script = getShellIntegrationScriptLines(reader ?? "", reportSecret);
  if (!script.success) return failed("unsupported shell");
  const end = ["CommandExited;", "ShellPromptEnds"];
  const hideTyping = () =>
    void waitForReports(output, reportSecret, end, HIDDEN_TYPING_MS).then(output.hold());
  hideTyping();
  const [firstLine, ...rest] = script.lines;
  const isHidden = waitForSequences(output, ["\\[\\?1049h"]);
  shell.sendData((typed.isLineOpen ? CLEAR_LINE : "") + typedForm([firstLine!]));
  // Ctrl+C would make the host forget all lines that the shell has not read yet.
  const releaseInput = holdInput();
  // Until bash has run the first line, a busy host would echo the others where the user sees them.
  await isHidden;
  // A distant host takes its time for each of the two steps.
  hideTyping();
  // The installation is done, or was done before, when the shell reports the typed lines as commands.
  const answer = waitForReports(output, reportSecret, ["B\x07|CommandStarted;"]);
  const isOver = waitForReports(output, reportSecret, end);
  shell.sendData(typedForm(rest));
  void isOver.then(releaseInput);
  const failure = await answer;
  if (failure) return failed(failure);
  // A snippet may wait for this, and would take the set-up's last prompts for the answer to its first line.
  await isOver;
  return { type: "succeeded" };
}

/** Nothing, if the host gives none in time. */
async function answerOfHost<Answer>(answer: Promise<Answer>): Promise<Answer | undefined> {
  return (await Promise.race([answer, delay(ANSWER_LIMIT_MS)]).catch(() => undefined)) ?? undefined;
}

/** Resolves once the shell has printed something and gone quiet; with a reason unless the output was a prompt. */
export function waitForFirstOutput(output: ShellOutput): Promise<ShellIntegrationFailure | null> {
  return new Promise((resolve) => {
    let text = "";
    let quiet: NodeJS.Timeout | undefined;
    const settle = (failure: ShellIntegrationFailure | null) => {
      clearTimeout(quiet);
      clearTimeout(limit);
      stop();
      resolve(failure);
    };
    const judge = () => settle(endsInPrompt(text) ? null : "data timeout");
    const limit = setTimeout(() => settle("data timeout"), FIRST_PAUSE_LIMIT_MS);
    const stop = output.watch({
      next(piece) {
        text = (text + piece).slice(-JUDGED_CHARACTERS);
        clearTimeout(quiet);
        quiet = setTimeout(() => {
          // After a greeting, the user's start-up files can take longer than that, and no prompt is there yet.
          if (lastLineOf(text) !== "") judge();
        }, QUIET_MS);
      },
      error: () => settle("output stream broken"),
      complete: () => (text ? judge() : settle("output stream completed")),
    });
  });
}

function waitForReports(output: ShellOutput, secret: string, reports: string[], limitMs?: number) {
  const sequences = reports.map((report) => `]4545;${secret};(?:${report})`);
  return waitForSequences(output, sequences, limitMs);
}

/** Waits for these, one after the other. Their escape character tells them from the echo of the script. */
function waitForSequences(
  output: ShellOutput,
  sequences: string[],
  limitMs = RESPONSE_LIMIT_MS,
): Promise<ShellIntegrationFailure | null> {
  const awaited = sequences.map((sequence) => new RegExp(`\x1b${sequence}`));
  return new Promise((resolve) => {
    let text = "";
    const settle = (failure: ShellIntegrationFailure | null) => {
      clearTimeout(limit);
      stop();
      resolve(failure);
    };
    const limit = setTimeout(() => settle("response timeout"), limitMs);
    const stop = output.watch({
      next(piece) {
        text += piece;
        for (let found = awaited[0]?.exec(text); found; found = awaited[0]?.exec(text)) {
          text = text.slice(found.index + found[0].length);
          awaited.shift();
        }
        if (awaited.length === 0) settle(null);
        // A sequence may be split between two pieces.
        text = text.slice(-LONGEST_REPORT);
      },
      error: () => settle("output stream broken"),
      complete: () => settle("output stream completed"),
    });
  });
}

/** A login's question, such as a menu or a password, must not get a script as its answer. */
export function endsInPrompt(text: string): boolean {
  if (endsOnFullScreen(text)) return false;
  const lastLine = lastLineOf(text);
  return lastLine !== "" && !/[:?]$/.test(lastLine);
}

/** Whoever has typed something may have been asked for more since, also by bash itself. */
const isAtNewCommand = (lastLine: string) => endsInPrompt(lastLine) && lastLine !== CONTINUATION_PROMPT;

function delay(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
