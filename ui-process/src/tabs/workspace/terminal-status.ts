import { Host } from "#shared/records/host.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { getTerminalCwdWithTilde } from "#shared/workspaces/terminal-cwd.ts";

/** What a connection asks, in a word or two, by the name of its step. */
const questions: Record<string, string> = {
  identity: "Enter username",
  protocol: "Choose protocol",
  serialOptions: "Set up port",
  fingerprint: "Verify host",
  authInteractive: "Enter password",
  keyboardInteractive: "Answer prompt",
  requestPassphrase: "Enter passphrase",
  requestPIN: "Enter PIN",
  requestSKPresence: "Touch key",
  requestSignature: "Confirm key",
  chooseKey: "Choose key",
  discoverableKeys: "Choose key",
  chooseKeyloomRegularPasskeys: "Choose passkey",
  chooseKeyloomSecurityPasskeys: "Choose passkey",
  multikeySunsetNotice: "Read notice",
};

/** The question that waits for the user. A terminal stays "blocked" while an answer is being worked on, too. */
export function getOpenQuestion({ connectionProcess, connectionFlow: flow }: TerminalRecord) {
  if (connectionProcess !== "blocked" || !flow?.currentStep || flow.isCurrentStepActive) return undefined;
  const stepName = flow.currentStep.name;
  const description = questions[stepName];
  return description === undefined ? undefined : { stepName, description };
}

export const getRunningCommand = ({
  activeCommand,
  connectionProcess,
}: TerminalRecord): string | undefined =>
  connectionProcess === "succeeded" && activeCommand?.isDurational && activeCommand.endTimestamp === undefined
    ? activeCommand.command
    : undefined;

export function getTerminalSubtitle(terminal: TerminalRecord): string {
  const { cwd, connectionProtocol: protocol, host } = terminal;
  if (terminal.startupContextRestorationState === "restoring") return "Restoring saved session...";
  return (
    getRunningCommand(terminal) ||
    getTerminalCwdWithTilde({ cwd, protocol }) ||
    new Host(host).description ||
    protocol ||
    "---"
  );
}
