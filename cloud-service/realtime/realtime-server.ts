import { randomUUID } from "node:crypto";
import type { WebSocket } from "ws";
import {
  type ClientInfo,
  type CommandName,
  commandFrame,
  commands,
  type ParamsOf,
  type ResultOf,
  type ServiceFrame,
} from "#shared/cloud/realtime.ts";
import { attempt } from "#shared/result.ts";
import type { Session } from "../accounts/sessions.ts";
import { forbidden } from "../rights.ts";
import type { ServiceParts } from "../service-parts.ts";
import type { ClientSocket } from "../web/client-socket.ts";
import { Refused, toRefusal } from "../web/refused.ts";
import { channelsOf } from "./channel-rights.ts";
import type { Notice } from "./notices.ts";

/** A client that leaves so much unread is dropped: it asks for all news when it connects again. */
const MAX_UNSENT_BYTES = 4 * 1024 * 1024;
/** So long a socket may take to say who it is. */
const GREETING_MS = 30_000;

interface Connection {
  socket: WebSocket;
  info: ClientInfo;
  token: string;
  channels: Set<string>;
}

type Commands = {
  [Name in Exclude<CommandName, "connect">]: (
    params: ParamsOf<Name>,
    connection: Connection,
    session: Session,
  ) => ResultOf<Name>;
};

/** Connections by a key; a key that has none takes no room. */
class Groups<Key> {
  readonly #groups = new Map<Key, Set<Connection>>();

  get(key: Key): Connection[] {
    return [...(this.#groups.get(key) ?? [])];
  }

  add(key: Key, connection: Connection): void {
    this.#groups.set(key, (this.#groups.get(key) ?? new Set<Connection>()).add(connection));
  }

  delete(key: Key, connection: Connection): void {
    const group = this.#groups.get(key);
    if (group?.delete(connection) && group.size === 0) this.#groups.delete(key);
  }
}

/** Passes notices, presence and the teams' sealed messages on to those who are connected. It stores none of them. */
export class RealtimeServer {
  readonly #parts: ServiceParts;
  readonly #byAccount = new Groups<number>();
  readonly #byChannel = new Groups<string>();

  constructor(parts: ServiceParts) {
    this.#parts = parts;
    parts.notices.on("notice", (notice) => this.#passOn(notice));
  }

  serve(client: ClientSocket): void {
    const { socket } = client;
    let connection: Connection | undefined;
    let expiry = setTimeout(() => socket.terminate(), GREETING_MS);
    const run = (method: CommandName, params: unknown): object => {
      if (method === "connect" && !connection) {
        connection = this.#connect(socket, params as ParamsOf<"connect">);
        client.admit();
        return { info: connection.info, expiresInMs: this.#lifetimeOf(connection) };
      }
      if (method === "connect" || !connection) throw new Refused(400, "A socket connects first, and once.");
      const { session } = this.#parts.realtimeTokens.check(connection.token);
      return this.#commands[method](params as never, connection, session);
    };
    client.onFrame(
      (frame) => {
        const { id, method, params } = commandFrame.parse(frame);
        const outcome = attempt(() => run(method, commands[method].params.parse(params)));
        if (!outcome.ok) return send(socket, { id, status: toRefusal(outcome.error).status });
        if ("expiresInMs" in outcome.value) {
          clearTimeout(expiry);
          expiry = setTimeout(() => socket.terminate(), Number(outcome.value.expiresInMs));
        }
        send(socket, { id, result: { ...outcome.value } });
      },
      // What is no command has no id to be answered under.
      () => socket.terminate(),
    );
    socket.on("close", () => {
      clearTimeout(expiry);
      if (connection) this.#drop(connection);
    });
  }

  readonly #commands: Commands = {
    refresh: ({ token }, connection) => {
      this.#checkToken(connection, token);
      connection.token = token;
      return { expiresInMs: this.#lifetimeOf(connection) };
    },
    subscribe: ({ channel, token }, connection, { account }) => {
      this.#checkToken(connection, token, channel);
      if (!channelsOf(this.#parts.rights, account).has(channel)) throw forbidden();
      if (connection.channels.has(channel)) return {};
      this.#broadcast(this.#byChannel.get(channel), { event: "join", channel, info: connection.info });
      connection.channels.add(channel);
      this.#byChannel.add(channel, connection);
      return {};
    },
    unsubscribe: ({ channel }, connection) => {
      this.#leave(connection, channel);
      return {};
    },
    publish: ({ channel, data, vaultId }, { channels, info }, { account }) => {
      const { rights } = this.#parts;
      if (!channels.has(channel) || !channelsOf(rights, account).get(channel)?.canPublish) throw forbidden();
      const readers = vaultId === undefined ? undefined : rights.readersOf(vaultId);
      const mayRead = ({ userId }: ClientInfo) => readers?.includes(userId) ?? true;
      if (!mayRead(info)) throw forbidden();
      const receivers = this.#byChannel.get(channel).filter((each) => mayRead(each.info));
      this.#broadcast(receivers, { event: "publication", channel, data, vaultId, info });
      return {};
    },
    presence: ({ channel }, { channels }) => {
      if (!channels.has(channel)) throw forbidden();
      return {
        clients: Object.fromEntries(this.#byChannel.get(channel).map(({ info }) => [info.clientId, info])),
      };
    },
  };

  #connect(socket: WebSocket, { token }: ParamsOf<"connect">): Connection {
    const { account, deviceId } = this.#parts.realtimeTokens.check(token).session;
    const info = { userId: account.id, deviceId, clientId: randomUUID() };
    const connection = { socket, info, token, channels: new Set<string>() };
    this.#byAccount.add(account.id, connection);
    return connection;
  }

  #checkToken({ info }: Connection, token: string, channel?: string): void {
    const { session } = this.#parts.realtimeTokens.check(token, channel);
    if (session.deviceId !== info.deviceId) throw forbidden();
  }

  #lifetimeOf({ token }: Connection): number {
    return this.#parts.realtimeTokens.check(token).expiresAt - Date.now();
  }

  #passOn({ accountId, kind, exceptDeviceId }: Notice): void {
    if (kind === "account")
      for (const connection of this.#byAccount.get(accountId)) this.#checkAgain(connection);
    const receivers = this.#byAccount.get(accountId).filter(({ info }) => info.deviceId !== exceptDeviceId);
    this.#broadcast(receivers, { event: "notice", kind });
  }

  #checkAgain(connection: Connection): void {
    const checked = attempt(() => this.#parts.realtimeTokens.check(connection.token));
    if (!checked.ok) {
      this.#drop(connection);
      return void connection.socket.terminate();
    }
    const allowed = channelsOf(this.#parts.rights, checked.value.session.account);
    for (const channel of [...connection.channels].filter((each) => !allowed.has(each))) {
      this.#leave(connection, channel);
      send(connection.socket, { event: "unsubscribed", channel });
    }
  }

  #drop(connection: Connection): void {
    for (const channel of [...connection.channels]) this.#leave(connection, channel);
    this.#byAccount.delete(connection.info.userId, connection);
  }

  #leave(connection: Connection, channel: string): void {
    if (!connection.channels.delete(channel)) return;
    this.#byChannel.delete(channel, connection);
    this.#broadcast(this.#byChannel.get(channel), { event: "leave", channel, info: connection.info });
  }

  #broadcast(receivers: readonly Connection[], frame: ServiceFrame): void {
    const text = JSON.stringify(frame);
    for (const { socket } of receivers) sendText(socket, text);
  }
}

const send = (socket: WebSocket, frame: ServiceFrame) => sendText(socket, JSON.stringify(frame));

function sendText(socket: WebSocket, text: string): void {
  if (socket.bufferedAmount > MAX_UNSENT_BYTES) socket.terminate();
  else socket.send(text);
}
