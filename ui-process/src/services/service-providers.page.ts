/*
 * Puts functions on the global object of a browser page, through which a Node test drives a
 * window's service providers. openProviders must be called first, because the other functions use
 * the providers it stores. Links to service hosts are web sockets, whose address ends in an id
 * that the test supplies. Results go back as strings, since callbacks and connections stay in the
 * page.
 */
import { Connection } from "#shared/connecting/connection.ts";
import { inertDelegate } from "#shared/connecting/connection-delegates.ts";
import { Link } from "#shared/link/link.ts";
import { webSocketChannel } from "#shared/link/web-socket-channel.ts";
import type { HostFields } from "#shared/records/host.ts";
import { createServiceProviders } from "./service-providers.ts";

declare global {
  /** Gives the id of a service host; the test provides it. */
  var requestServiceProcess: () => Promise<string>;
  var openProviders: (hosts: HostFields[]) => void;
  /** Runs a line in a shell that exits after it; returns the output, the questions and the reports. */
  var runInShell: (protocol: "local" | "ssh", host: HostFields | null, line: string) => Promise<string[]>;
  var listFiles: (host: HostFields, path: string) => Promise<string[]>;
  var listSerialPorts: () => Promise<string[]>;
}

let providers: ReturnType<typeof createServiceProviders>;

globalThis.openProviders = (hosts) => {
  providers = createServiceProviders({
    borrow: async () =>
      new Link(webSocketChannel(new WebSocket(`/ipc/${await globalThis.requestServiceProcess()}`))),
    decisions: { wait: () => new Promise(() => {}), forget() {} },
    getHosts: () => hosts,
  });
};

globalThis.listSerialPorts = () => providers.listSerialPorts();

/**
 * The delegate goes on adding to the returned array while the session runs, so it is complete only
 * when the work is over.
 */
function connect(protocol: "local" | "ssh", host: HostFields | null) {
  const events: string[] = [];
  const connection = new Connection({
    protocol,
    host,
    shellPath: "/bin/bash",
    delegate: {
      ...inertDelegate,
      hostVerifier(server, result, _hash, _key, _type, answer) {
        // The result is noted before the key is accepted, so the test sees what was asked although
        // nothing is refused.
        events.push(`${server.host}:${server.port} ${result}`);
        answer(true);
      },
      handleHostChainConnection: ({ host, port }) => void events.push(`on to ${host.address}:${port}`),
      onError: ({ message }) => events.push(`error: ${message}`),
      onDisconnect: () => events.push("disconnected"),
    },
  });
  return { connection, events };
}

globalThis.runInShell = async (protocol, host, line) => {
  const { connection, events } = connect(protocol, host);
  let output = "";
  // A local shell gets a borrowed host, an SSH one the window's own.
  await providers.select(connection).shell(
    connection,
    { rows: 24, columns: 80, term: "xterm", reportSecret: "" },
    {
      // The exit goes along with the line, so that the shell ends by itself and the await returns.
      onReady: (shell) => shell.sendData(`${line}; exit\r`),
      onShellIntegrationStatus() {},
      onOutput(text) {
        output += text;
      },
      onExit() {},
      onFinished: () => events.push("finished"),
    },
  );
  // The output comes last, so that the test can split it from the events with slice(0, -1) and
  // at(-1).
  return [...events, output];
};

globalThis.listFiles = async (host, path) => {
  const files = await providers.getFiles();
  const session = await files.connect(connect("ssh", host).connection, providers.inProcess);
  const entries = await session.changeDirectory(path);
  session.close();
  return entries.map(({ filename }) => filename);
};
