/*
 * Draws the title row of a connection: an icon, two lines of text and one button at the end. The
 * exported component hands the connection and the chain numbers to a function that picks the
 * texts, and spreads its result into the title block. It keeps no state of its own, so whether
 * logs are open and what the buttons do is decided by the parent.
 */
import { memo, type ReactNode } from "react";
import type { Connection } from "#shared/connecting/connection.ts";
import { InlineButton } from "../kit/buttons/inline-button.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { VellmarEntityIcon } from "../kit/icons/vellmar-entity-icon.tsx";
import { Typography } from "../kit/text/typography.tsx";

interface TitleBlockProps {
  /** The name of one of the entity icons. */
  icon: string;
  title: string;
  subtitle: string;
  endAdornment?: ReactNode;
  className?: string;
}

const useStyles = defineStyles()({
  block: { display: "flex", alignItems: "center", gap: 12, minHeight: 63 },
  texts: { flex: 1, minWidth: 0 },
  end: { flexShrink: 0, fontSize: 12 },
});

function TitleBlock({ icon, title, subtitle, endAdornment, className }: TitleBlockProps) {
  const { classes, cx } = useStyles();
  return (
    <header className={cx(classes.block, className)}>
      <VellmarEntityIcon icon={icon} />
      <div className={classes.texts}>
        <Typography bold ellipsis color="primary" title={title}>
          {title}
        </Typography>
        <Typography variant="body2" ellipsis color="secondary" title={subtitle}>
          {subtitle}
        </Typography>
      </div>
      {endAdornment && <div className={classes.end}>{endAdornment}</div>}
    </header>
  );
}

const protocolNames: Record<string, string> = {
  ssh: "SSH",
  mosh: "Mosh",
  telnet: "Telnet",
  serial: "Serial",
};

interface HeaderProps {
  connection: Connection;
  /**
   * Counts the hosts before the target, not the target itself, which is why the title adds 1 to
   * it.
   */
  hostChainCount: number;
  /** The number of the host that the connection has reached, from 1; 0 before the first. */
  currentChainIndex: number;
  isLogsSwitchVisible: boolean;
  isShowLogs: boolean;
  isConnectionError: boolean;
  onToggleShowLogs: () => void;
  onCopyLogs: () => void;
}

/** What the header says of a connection. */
function describeConnection(
  { protocol, host, serialOptions, displayLabel }: Connection,
  hostChainCount: number,
  currentChainIndex: number,
) {
  if (protocol === "serial") {
    return { icon: "serial", title: "Serial", subtitle: serialOptions?.path ?? "" };
  }
  // These return before the host is read: the label comes from the connection itself and there is
  // no address to show.
  if (protocol === "local" || protocol === "stream")
    return { icon: protocol, title: displayLabel, subtitle: "" };
  const isChain = protocol === "ssh" && hostChainCount > 0;
  // Until the first hop is announced, the first chain host is shown, to agree with the "1" that
  // the title falls back to. With a count of 2 and index 0 the title is "Chain 1 of 3" with that
  // host's label; at index 3 it is "Chain 3 of 3" with the label of the connection's own host.
  const shown = (isChain && currentChainIndex === 0 && host.firstChain) || host;
  // Without a protocol no config is looked up. A missing or zero port also drops the colon from
  // the subtitle.
  const port = protocol && shown.getMergedConfigFor(protocol)?.port;
  const name = protocolNames[protocol ?? ""] ?? "";
  const label = shown.displayLabel;
  return {
    icon: shown.icon || shown.os_name || "host",
    title: isChain ? `Chain ${currentChainIndex || 1} of ${hostChainCount + 1}: ${label}` : label,
    subtitle: `${name} ${shown.address}${port ? `:${port}` : ""}`.trim(),
  };
}

export const ConnectionFlowHeader = memo(function ConnectionFlowHeader({
  connection,
  hostChainCount,
  currentChainIndex,
  isLogsSwitchVisible,
  isShowLogs,
  isConnectionError,
  onToggleShowLogs,
  onCopyLogs,
}: HeaderProps) {
  // This is false when the switch is hidden, and the title block then leaves out the wrapper at
  // the end too. On an error the copy button takes this place, whether or not the switch is
  // visible.
  const logsSwitch = isLogsSwitchVisible && (
    <InlineButton color="accent" onClick={onToggleShowLogs}>
      {isShowLogs ? "Hide logs" : "Show logs"}
    </InlineButton>
  );
  const copyButton = (
    <InlineButton color="accent" onClick={onCopyLogs}>
      Copy logs
    </InlineButton>
  );
  return (
    <TitleBlock
      {...describeConnection(connection, hostChainCount, currentChainIndex)}
      endAdornment={isConnectionError ? copyButton : logsSwitch}
    />
  );
});
