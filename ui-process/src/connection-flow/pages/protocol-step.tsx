import { type ReactNode, useEffect, useRef } from "react";
import { useSelector, useStore } from "react-redux";
import { saveHostLatestActivity } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { setupSessionLog } from "#shared/connecting/session-log-data.ts";
import { logger } from "#shared/logger/logger.ts";
import type { Host } from "#shared/records/host.ts";
import { SshConfig } from "#shared/records/ssh-config.ts";
import { TelnetConfig } from "#shared/records/telnet-config.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { sessionLogRulesSelector } from "#shared/state/vaults.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { InputField } from "../../kit/forms/input-field.tsx";
import { chosenFrame } from "../../kit/shared-rules.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { useContinueKey } from "../controls/use-continue-key.ts";
import { useFlowKeys } from "../controls/use-flow-keys.ts";
import type { ConnectionStepValues } from "../flow-steps-state.ts";
import type { FlowPageProps } from "../page-props.ts";
import { useStepValues } from "../use-step-values.ts";
import { ActionBar, CloseButton, FlowButton, FlowPageLayout } from "./page-layout.tsx";

type Values = NonNullable<ConnectionStepValues["protocol"]>;
type Protocol = NonNullable<Values["selectedProtocol"]>;
const protocols: Protocol[] = ["ssh", "mosh", "telnet"];

const useStyles = defineStyles()({
  list: { display: "flex", flexDirection: "column", gap: 10 },
  row: {
    display: "flex",
    flexWrap: "wrap",
    alignItems: "center",
    gap: 10,
    padding: "12px 15px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--cf-list-item-background)",
    boxShadow: "inset 0 0 0 2px transparent",
    outline: "none",
    transition: "box-shadow 0.1s",
  },
  selected: chosenFrame,
  texts: { flex: 1, minWidth: 120 },
  port: { width: 110 },
});

/** Parses a valid port number; an empty field gives an empty string. */
function parsePort(text: string): number | "" | undefined {
  if (text === "") return "";
  const port = /^\d{1,5}$/.test(text) ? Number(text) : 0;
  return port >= 1 && port <= 65_535 ? port : undefined;
}

/** Asks how to connect to a host whose settings leave that open. */
export function ProtocolStep({ connection, setConnection, isTabActive, onClose, onSubmit }: FlowPageProps) {
  const { classes } = useStyles();
  const { host } = connection;
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const hasSettings = Boolean(host.ssh_config || host.telnet_config);
  const latestProtocol = useSelector(
    (state: RootState) =>
      state.entities.hostLatestActivities.find((activity) => activity.host?.local_id === host.local_id)
        ?.latest_used_protocol,
  );
  const [stored, update] = useStepValues(connection.id, "protocol");
  const suggested = !hasSettings && protocols.find((protocol) => protocol === latestProtocol);
  const values = {
    selectedProtocol: suggested || "ssh",
    sshPort: host.ssh_config?.port ?? "",
    sshPortForMosh: host.ssh_config?.port ?? "",
    telnetPort: host.telnet_config?.port ?? "",
    moshCommand: host.ssh_config?.mosh_server_command ?? "",
    ...stored,
  } satisfies Values;
  const { selectedProtocol } = values;

  const submit = () => {
    if (!hasSettings) {
      const activity = { host, latest_used_protocol: selectedProtocol };
      dispatchRequest(runner, saveHostLatestActivity, activity).catch((error) =>
        logger.exception("The last used protocol could not be saved", error),
      );
    }
    const next = connection.clone({ host: withProtocolSettings(host, values), protocol: selectedProtocol });
    setupSessionLog(next, sessionLogRulesSelector(store.getState()));
    setConnection(next);
    onSubmit(next);
  };
  useContinueKey(isTabActive, submit);

  useFlowKeys(isTabActive, (event) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const index = protocols.indexOf(selectedProtocol) + step;
    update({ selectedProtocol: protocols.at(index % protocols.length) });
  });

  const ssh = host.getMergedSshConfig();
  const telnet = host.getMergedTelnetConfig();
  const rowProps = (protocol: Protocol) => ({
    protocol,
    address: host.address,
    isSelected: protocol === selectedProtocol,
    onSelect: () => update({ selectedProtocol: protocol }),
  });
  const changePort = (name: "sshPort" | "sshPortForMosh" | "telnetPort") => (port: number | "") =>
    update({ [name]: port });
  return (
    <FlowPageLayout title="Choose protocol">
      <div className={classes.list} role="radiogroup" aria-label="Protocol">
        <ProtocolRow
          {...rowProps("ssh")}
          title="SSH"
          port={values.sshPort}
          placeholder={ssh.port}
          onChangePort={changePort("sshPort")}
        />
        <ProtocolRow
          {...rowProps("mosh")}
          title="Mosh"
          port={values.sshPortForMosh}
          placeholder={ssh.port}
          onChangePort={changePort("sshPortForMosh")}
        >
          <InputField
            fullWidth
            placeholder={ssh.mosh_server_command || "mosh --server=/path/server host"}
            value={values.moshCommand}
            slotProps={{ htmlInput: { "aria-label": "Mosh server command" } }}
            onChange={({ target }) => update({ moshCommand: target.value })}
          />
        </ProtocolRow>
        <ProtocolRow
          {...rowProps("telnet")}
          title="Telnet"
          port={values.telnetPort}
          placeholder={telnet.port ?? 23}
          onChangePort={changePort("telnetPort")}
        />
      </div>
      <ActionBar
        left={<CloseButton onClose={onClose} />}
        right={
          <FlowButton color="accent" onClick={submit}>
            Continue
          </FlowButton>
        }
      />
    </FlowPageLayout>
  );
}

function withProtocolSettings(host: Host, values: Required<Values>): Host {
  const ssh = host.getMergedSshConfig();
  switch (values.selectedProtocol) {
    case "telnet": {
      const port = values.telnetPort || host.getMergedTelnetConfig().port || 23;
      return host.clone({ telnet_config: new TelnetConfig({ ...host.telnet_config, port }) });
    }
    case "mosh": {
      const port = values.sshPortForMosh || ssh.port;
      const mosh_server_command = values.moshCommand || ssh.mosh_server_command;
      return host.clone({
        ssh_config: new SshConfig({ ...host.ssh_config, use_mosh: true, port, mosh_server_command }),
      });
    }
    default:
      return host.clone({
        ssh_config: new SshConfig({ ...host.ssh_config, port: values.sshPort || ssh.port }),
      });
  }
}

interface ProtocolRowProps {
  protocol: Protocol;
  title: string;
  address: string;
  isSelected: boolean;
  onSelect: () => void;
  port: number | "";
  placeholder: number;
  onChangePort: (port: number | "") => void;
  children?: ReactNode;
}

function ProtocolRow({
  protocol,
  title,
  address,
  isSelected,
  onSelect,
  children,
  ...portProps
}: ProtocolRowProps) {
  const { classes, cx } = useStyles();
  const { port, placeholder, onChangePort } = portProps;
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (isSelected) field.current?.focus();
  }, [isSelected]);
  return (
    // biome-ignore lint/a11y/useSemanticElements: the row holds fields of its own
    <div
      role="radio"
      aria-checked={isSelected}
      aria-label={title}
      tabIndex={-1}
      className={cx(classes.row, isSelected && classes.selected)}
      onFocus={() => !isSelected && onSelect()}
    >
      <div className={classes.texts}>
        <Typography bold color="primary">
          {title}
        </Typography>
        <Typography ellipsis variant="body2" color="secondary">
          {`${protocol} ${address}`}
        </Typography>
      </div>
      <InputField
        label="port:"
        className={classes.port}
        inputRef={field}
        value={port}
        placeholder={String(placeholder)}
        slotProps={{ inputLabel: { shrink: true }, htmlInput: { inputMode: "numeric" } }}
        onChange={({ target }) => {
          const parsed = parsePort(target.value);
          if (parsed !== undefined) onChangePort(parsed);
        }}
      />
      {children}
    </div>
  );
}
