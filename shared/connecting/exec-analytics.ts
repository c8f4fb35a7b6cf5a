import { EXEC_ANALYTICS_CHANNEL } from "../channels.ts";

/** Reports to the main process when a server refuses to open a channel for a command. */
export class ExecAnalytics {
  #transport: { send(channel: string, message: unknown): void };

  constructor(transport: { send(channel: string, message: unknown): void }) {
    this.#transport = transport;
  }

  execChannelOpenFailed({ softwareVersion, comment }: { softwareVersion: string; comment: string }): void {
    this.#transport.send(EXEC_ANALYTICS_CHANNEL, {
      type: "EXEC_CHANNEL_OPEN_FAILED",
      softwareVersion,
      comment,
    });
  }
}
