import { Host } from "#shared/records/host.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { getTerminalCwdWithTilde } from "#shared/workspaces/terminal-cwd.ts";
import { lookOfQuestion } from "../../connection-flow/questions.tsx";
import { splitOneCommand } from "../../terminal/one-command.ts";

/** How to show the question that waits for the user, if one does. */
export function getOpenQuestion({ connectionFlow }: TerminalRecord) {
  const look = lookOfQuestion(connectionFlow?.question ?? "");
  return look?.text === undefined ? undefined : { Glyph: look.icon, text: look.text };
}

export const getRunningCommand = ({
  activeCommand,
  connectionProcess,
}: TerminalRecord): string | undefined =>
  connectionProcess === "succeeded" && activeCommand?.isDurational && activeCommand.endTimestamp === undefined
    ? splitOneCommand(activeCommand.command)
    : undefined;

export function getTerminalSubtitle(terminal: TerminalRecord): string {
  const { cwd, homeDirectory, connectionProtocol: protocol, host } = terminal;
  if (terminal.startupContextRestorationState === "restoring") return "Restoring saved session...";
  return (
    getRunningCommand(terminal) ||
    getTerminalCwdWithTilde({ cwd, homeDirectory, protocol }) ||
    new Host(host).description ||
    protocol ||
    "---"
  );
}
