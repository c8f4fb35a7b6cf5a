import type { AutoDetectTypes, SetOptions } from "@serialport/bindings-cpp";
import { SerialPort, type SerialPortOpenOptions } from "serialport";
import type { Connection } from "#shared/connecting/connection.ts";
import { FORCED_TO_CLOSE_BY_USER } from "#shared/connecting/connection-error.ts";
import { ConnectionLogger } from "#shared/connecting/connection-logger.ts";
import { onAbortSignal } from "#shared/connecting/on-abort-signal.ts";
import type { SerialOptions } from "#shared/connecting/serial-options.ts";
import type { PtyOptions, ShellCallbacks } from "#shared/connecting/service-provider.ts";
import { encodeWithCharset, isCharsetSupported } from "./charsets.ts";
import { serialBinding } from "./serial-binding.ts";
import type { SessionLogRegistry } from "./session-log/session-log-registry.ts";
import { finishShell, ShellOutput } from "./shell-output.ts";

export class SerialShellProvider {
  #sessionLogs: SessionLogRegistry;
  /** A function that closes each open line. */
  #clients = new Set<() => void>();

  constructor(sessionLogs: SessionLogRegistry) {
    this.#sessionLogs = sessionLogs;
  }

  async shell(connection: Connection, _ptyOptions: PtyOptions, callbacks: ShellCallbacks): Promise<void> {
    const { delegate, serialOptions, signal } = connection;
    const logger = new ConnectionLogger((line) => delegate.onLogMessage(line));
    if (!serialOptions) {
      logger.error("Connection can not be established: options are empty");
      delegate.onError({ message: "No serial options", title: "No options" });
      return;
    }
    const charset = serialOptions.charset || "UTF-8";
    if (!isCharsetSupported(charset)) {
      logger.error(`Connection can not be established: charset "${charset}" is not supported`);
      delegate.onError({
        message: `Charset "${charset}" is not supported`,
        title: "Charset is not supported",
      });
      return;
    }
    if (signal.aborted) {
      delegate.onDisconnect(FORCED_TO_CLOSE_BY_USER);
      return;
    }

    const { path, baudRate, dataBits, stopBits, parity, controlFlow } = serialOptions;
    const { openOptions, lineSettings } = toSerialPortOptions(serialOptions);
    logger.user(`Starting a new connection to "${path}"`);
    logger.debug(
      `Baud rate: ${baudRate}, data bits: ${dataBits}, stop bits: ${stopBits}, parity: ${parity}, flow control: ${controlFlow}`,
    );
    const options = { binding: serialBinding, path, ...openOptions, autoOpen: false };
    const port = new SerialPort(options);
    const output = new ShellOutput({
      connection,
      charset,
      sessionLogs: this.#sessionLogs,
      source: port,
      onOutput: callbacks.onOutput,
    });
    const ended = Promise.withResolvers<Error | undefined>();
    const close = () => {
      ended.resolve(undefined);
      if (port.isOpen) port.close();
    };
    this.#clients.add(close);
    const forgetAbort = onAbortSignal(signal, close);

    port.on("data", (bytes: Buffer) => output.write(bytes));
    port.on("error", (error) => {
      logger.error(`Connection closed with error: ${error.message}`);
      ended.resolve(error);
    });
    // A deliberate close has already settled `ended`.
    port.on("close", (error: Error | null) => ended.resolve(error ?? new Error("The device has gone")));
    port.open((error) => {
      if (error) {
        logger.error(`Connection can not be established: ${error.message}`);
        ended.resolve(error);
        return;
      }
      if (signal.aborted) {
        port.close();
        return;
      }
      logger.user(`Connection to "${path}" established`);
      if (lineSettings) {
        port.set(lineSettings, (error) => {
          if (error) logger.warning(`Can not set options: ${error.message}`);
        });
      }
      callbacks.onReady(
        {
          getType: async () => null,
          sendData: (text) => port.write(encodeWithCharset(text, charset)),
          sendBinary: (bytes) => port.write(Buffer.from(bytes)),
          sendSize: () => {},
          close,
          setupShellIntegration: async () => false,
        },
        { status: "unknown" },
      );
      callbacks.onShellIntegrationStatus({ type: "skipped" });
    });

    const failure = await ended.promise;
    forgetAbort();
    this.#clients.delete(close);
    if (port.isOpen) port.close();
    const reason = signal.aborted ? FORCED_TO_CLOSE_BY_USER : undefined;
    await finishShell({ connection, output, callbacks, failure, reason });
  }

  closeAllServices(): void {
    for (const close of this.#clients) close();
  }
}

type OpenOptions = Omit<SerialPortOpenOptions<AutoDetectTypes>, "path" | "autoOpen">;

export function toSerialPortOptions(options: SerialOptions): {
  openOptions: OpenOptions;
  lineSettings: SetOptions | undefined;
} {
  const { baudRate, stopBits, dataBits, parity, controlFlow } = options;
  const isXonXoff = controlFlow === "xonxoff";
  const isRtsCts = controlFlow === "rtscts";
  return {
    openOptions: {
      baudRate: baudRate || 9600,
      stopBits: stopBits || 1,
      dataBits: dataBits || 8,
      parity: parity || "none",
      rtscts: isRtsCts,
      xon: isXonXoff,
      xoff: isXonXoff,
    },
    // With RTS alone many boards are held in reset, with DTR alone a reset starts their boot loader, and others send
    // nothing without DTR. Windows opens a port with RTS off.
    lineSettings: isRtsCts ? undefined : { dsr: true, dtr: true, rts: true },
  };
}
