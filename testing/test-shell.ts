import type { Connection } from "#shared/connecting/connection.ts";
import type {
  PtyOptions,
  ServiceProvider,
  Shell,
  ShellInformation,
  ShellIntegrationStatus,
} from "#shared/connecting/service-provider.ts";

/** A shell that keeps what it has printed and reported. */
export interface TestShell extends Shell {
  output: string;
  information: ShellInformation;
  statuses: ShellIntegrationStatus[];
  exitStatus: number | undefined;
  /** How often the end was reported; it must be once. */
  finished: number;
  /** Resolves when the connection is completely over. */
  done: Promise<void>;
  /** Waits until the output, from its start or from `since`, holds the text; rejects if the session ends first. */
  waitFor(text: string | RegExp, since?: number): Promise<string>;
}

/** What the reports of every test shell begin with. */
export const testReportSecret = "0123456789abcdef0123456789abcdef";

/** Opens a shell and waits until it is ready; rejects when the connection ends before that. */
export function openShell(
  provider: Pick<ServiceProvider, "shell">,
  connection: Connection,
  options: Partial<PtyOptions> = {},
): Promise<TestShell> {
  return new Promise((resolve, reject) => {
    const waiting = new Set<() => void>();
    const state: Omit<TestShell, keyof Shell | "done" | "information"> = {
      output: "",
      statuses: [],
      exitStatus: undefined,
      finished: 0,
      waitFor: (text, since = 0) =>
        new Promise((found, missed) => {
          const look = () => {
            const seen = state.output.slice(since);
            if (typeof text === "string" ? !seen.includes(text) : !text.test(seen)) return;
            waiting.delete(look);
            found(seen);
          };
          waiting.add(look);
          look();
          const giveUp = () =>
            missed(new Error(`The shell has ended without saying ${text}:\n${state.output}`));
          done.then(giveUp, giveUp);
        }),
    };
    const done = provider.shell(
      connection,
      { rows: 24, columns: 80, term: "xterm-256color", reportSecret: testReportSecret, ...options },
      {
        onReady: (shell, information) => resolve(Object.assign(state, shell, { information, done })),
        onShellIntegrationStatus: (status) => void state.statuses.push(status),
        onOutput(text) {
          state.output += text;
          for (const look of waiting) look();
        },
        onExit(status) {
          state.exitStatus = status;
        },
        onFinished() {
          state.finished++;
        },
      },
    );
    void done.then(() => reject(new Error("The connection has ended before a shell was open")), reject);
  });
}
