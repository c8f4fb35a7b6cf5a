import { keyframes } from "@emotion/react";
import type { ReactNode } from "react";
import { useDispatch } from "react-redux";
import { reconnectTerminal } from "#shared/state/terminal-connection.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { ReconnectIcon, WarningCircleIcon } from "../../kit/icons/interface-icons.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { ellipsis } from "../../kit/shared-rules.ts";
import { TabControl } from "../tab-control.tsx";
import { getOpenQuestion, getRunningCommand, getTerminalSubtitle } from "./terminal-status.ts";

const pulse = keyframes({ "50%": { opacity: 0.25 } });

const useStyles = defineStyles()({
  info: { display: "flex", alignItems: "center", gap: 6, minWidth: 0, fontSize: 12, fontWeight: 450 },
  subtitle: { lineHeight: "18px", opacity: 0.6, ...ellipsis },
  splitView: { color: themeColors.foregroundColor, "@container (width < 120px)": { display: "none" } },
  focusView: { opacity: 0.8 },
  running: {
    flexShrink: 0,
    width: 6,
    height: 6,
    borderRadius: "50%",
    background: "currentcolor",
    // In steps, so that a command that runs for hours does not keep the page drawing.
    animation: `${pulse} 2s steps(1) infinite`,
  },
  status: { flexShrink: 1, marginLeft: -4, padding: "0 4px", "& svg": { width: 12, height: 12 } },
  // The drawing of this icon leaves a wide margin.
  reconnect: { "& svg": { width: 18, height: 18, margin: -3 } },
  statusText: { ...ellipsis, "@container (width < 150px)": { display: "none" } },
  connecting: { opacity: 0.6, "&:hover": { opacity: 1 } },
  pending: { color: "var(--universal-warning)" },
  failed: { color: "var(--universal-danger)" },
});

interface TerminalMetaInfoProps {
  terminal: TerminalRecord;
  variant: "splitView" | "focusView";
  /** The user wants to see the terminal's connection flow. */
  onShowFlow: () => void;
}

/** What a terminal is doing: how far its connection is, or else its directory or its running command. */
export function TerminalMetaInfo({ terminal, variant, onShowFlow }: TerminalMetaInfoProps) {
  const { classes, cx } = useStyles();
  return (
    <span className={classes.info}>
      {terminal.connectionProcess === "succeeded" ? (
        <span className={cx(classes.subtitle, classes[variant])}>{getTerminalSubtitle(terminal)}</span>
      ) : (
        <ConnectionStatusButton terminal={terminal} onShowFlow={onShowFlow} />
      )}
      {getRunningCommand(terminal) !== undefined && (
        <span role="status" aria-label="A command is running" className={classes.running} />
      )}
    </span>
  );
}

function ConnectionStatusButton({ terminal, onShowFlow }: Omit<TerminalMetaInfoProps, "variant">) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const { text, icon, look, reconnects } = describeStatus(terminal);
  const reconnect = () =>
    dispatch(reconnectTerminal({ terminalId: terminal.id, connectionOrigin: "Reconnect Button" }));
  return (
    <TabControl
      label={text}
      tooltip={text}
      className={cx(classes.status, classes[look], reconnects && classes.reconnect)}
      onClick={reconnects ? reconnect : onShowFlow}
    >
      <span className={classes.statusText}>{text}</span>
      {icon}
    </TabControl>
  );
}

interface Status {
  text: string;
  icon: ReactNode;
  look: "connecting" | "pending" | "failed";
  reconnects?: boolean;
}

function describeStatus(terminal: TerminalRecord): Status {
  if (terminal.connectionProcess === "error") {
    return terminal.connectionEstablished
      ? { text: "Reconnect", icon: <ReconnectIcon />, look: "failed", reconnects: true }
      : { text: "Connection failed", icon: <WarningCircleIcon />, look: "failed" };
  }
  const question = getOpenQuestion(terminal);
  if (!question)
    return { text: "Connecting", icon: <CircularProgress size={12} color="inherit" />, look: "connecting" };
  const { Glyph, text } = question;
  return { text, icon: <Glyph />, look: "pending" };
}
