import { TelnetClient } from "#native/libvellmar/telnet-client.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { FORCED_TO_CLOSE_BY_USER } from "#shared/connecting/connection-error.ts";
import { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import { onAbortSignal } from "#shared/connecting/on-abort-signal.ts";
import type { PtyOptions, ShellCallbacks } from "#shared/connecting/service-provider.ts";
import { encodeWithCharset, isCharsetSupported } from "./charsets.ts";
import type { SessionLogRegistry } from "./session-log/session-log-registry.ts";
import { endedUnasked, finishShell, ShellOutput } from "./shell-output.ts";
import { TypedInput } from "./typed-input.ts";

export class TelnetShellProvider {
  #sessionLogs: SessionLogRegistry;
  #clients = new Set<TelnetClient>();

  constructor(sessionLogs: SessionLogRegistry) {
    this.#sessionLogs = sessionLogs;
  }

  async shell(connection: Connection, ptyOptions: PtyOptions, callbacks: ShellCallbacks): Promise<void> {
    const { delegate, displayLabel: title, host, signal } = connection;
    const { identity, port, charset } = host.getMergedTelnetConfig();
    if (!isCharsetSupported(charset)) {
      delegate.onError({ message: `Charset "${charset}" is not supported`, title });
      return;
    }
    if (signal.aborted) {
      delegate.onDisconnect(FORCED_TO_CLOSE_BY_USER);
      return;
    }

    const typed = new TypedInput();
    const ended = Promise.withResolvers<Error | undefined>();
    const client = new TelnetClient({
      host: host.address.trim(),
      port,
      addressType: host.ip_version,
      username: identity.username.trim(),
      password: identity.password,
      ptyOptions,
      logger: new ConnectionLogger((line) => delegate.onLogMessage(line)),
      connectCallback: () => {
        delegate.onAnswersJudged("logged in");
        callbacks.onReady(
          {
            getType: async () => null,
            sendData(text) {
              typed.add(text);
              client.send(encodeWithCharset(text, charset));
            },
            sendBinary: (bytes) => client.send(bytes),
            sendSize: (columns, rows) => client.resize(columns, rows),
            close: () => client.close(),
            setupShellIntegration: async () => false,
          },
          { status: "unknown" },
        );
        callbacks.onShellIntegrationStatus({ type: "skipped" });
      },
      dataCallback: (bytes) => output.write(bytes),
      errorCallback: ended.resolve,
      disconnectCallback: (isServersDoing) =>
        ended.resolve(isServersDoing && !typed.hasAskedForEnd ? endedUnasked() : undefined),
    });
    this.#clients.add(client);
    const output = new ShellOutput({
      connection,
      charset,
      sessionLogs: this.#sessionLogs,
      source: client,
      onOutput: callbacks.onOutput,
    });
    output.watch({ next: (text) => typed.addOutput(text) });
    const forgetAbort = onAbortSignal(signal, () => client.close());

    const failure = await ended.promise;
    forgetAbort();
    this.#clients.delete(client);
    const reason = signal.aborted ? FORCED_TO_CLOSE_BY_USER : undefined;
    await finishShell({ connection, output, callbacks, failure, reason });
  }

  closeAllServices(): void {
    for (const client of this.#clients) client.close();
  }
}
