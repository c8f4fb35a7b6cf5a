import { once } from "node:events";
import type { AddressInfo, Socket } from "node:net";
import { ApiEndpoints, GATEWAY_PATH, SYNC_SOCKET_PATH } from "#shared/cloud/api-endpoints.ts";
import type { ServiceMessage } from "#shared/cloud/messages.ts";
import type { CloudMail as Mail } from "#shared/cloud/service-process.ts";
import { ACCOUNT_SITE_PATH } from "#shared/cloud/sign-on.ts";
import { SIGNALLING_PATH } from "#shared/cloud/signalling.ts";
import { attempt } from "#shared/result.ts";
import { INVITE_PAGE_PATH } from "#shared/sharing/invite-link.ts";
import type { Account } from "./accounts/accounts.ts";
import { KEYLOOM_PATH, servePublicProfile } from "./keyloom/public-profile.ts";
import { serveLogStore } from "./logs/log-store-server.ts";
import { LOG_STORE_PATH } from "./logs/presigned-addresses.ts";
import { MAIL_PATH, serveMailPage } from "./mail/mail-pages.ts";
import { RealtimeServer } from "./realtime/realtime-server.ts";
import { frontDoor } from "./server/front-door.ts";
import { gatewayServer } from "./server/gateway-server.ts";
import { makeHandlers } from "./server/handlers.ts";
import { HOST_SHARING_PAGE_PATH, hostSharingPage } from "./server/host-sharing-page.ts";
import { type NextAnswer, NextAnswers } from "./server/next-answers.ts";
import { requestServer } from "./server/request-server.ts";
import { serveSyncSocket } from "./server/sync-socket-server.ts";
import { openServiceParts } from "./service-parts.ts";
import { accountSite } from "./sign-on/account-site.ts";
import { invitePage } from "./signalling/invite-page.ts";
import { SignallingServer } from "./signalling/signalling-server.ts";
import { serveInvitationPage, serveTeamLinkPage } from "./teams/invitation-pages.ts";
import { INVITATION_PATH, TEAM_LINK_PATH } from "./teams/invitations.ts";
import { MANAGEMENT_PATH, serveManagementPage } from "./teams/management-page.ts";
import { sendPage } from "./web/site-page.ts";

interface CloudServiceOptions {
  /** The service's data folder. */
  folder: string;
  /** By default the system picks a free port. */
  port?: number;
  /** The address of a port on which somebody else listens, and from which they hand over each connection. */
  heldAddress?: string;
  /** Where others reach the service, when that is not its own address. */
  publicAddress?: string;
  /** For tests: shared terminals connect over the loopback address, and send nothing to any other. */
  loopbackCandidatesOnly?: boolean;
  onMail?: (mail: Mail) => void;
}

export interface CloudService {
  address: string;
  /** Serves a connection that was made to `heldAddress`. */
  accept(connection: Socket): void;
  /** The mails that it has sent, the latest first. */
  readMails(): Mail[];
  setAccount(
    email: string,
    changes: { schema?: Account["encryption_schema"]; features?: object; registeredAt?: number },
  ): void;
  /** Sends these messages to an account besides the usual ones, in place of those added before. */
  setMessages(email: string, ...messages: ServiceMessage[]): void;
  /** No device uploads these two. */
  setAvatar(email: string, picture: Uint8Array | null): void;
  setDeviceKey(deviceId: number, publicKey: string): void;
  /** Overrides the responses to the next calls of an operation. */
  answerNext(operation: string, ...answers: NextAnswer[]): void;
  /** How many of those overrides have not been used yet. */
  countWaiting(operation: string): number;
  close(): Promise<void>;
}

const CLEANING_MS = 60 * 60 * 1000;

/** Serves the accounts and records of several devices on the loopback address, from one folder. */
export async function startCloudService(options: CloudServiceOptions): Promise<CloudService> {
  const parts = openServiceParts(options.folder, options.onMail);
  const { accounts, links, invitations, teammates, notices, mailbox, database } = parts;
  const nextAnswers = new NextAnswers();
  const answer = requestServer(makeHandlers(parts), parts, nextAnswers, Boolean(options.publicAddress));
  const serveGateway = gatewayServer(parts, nextAnswers);
  const realtime = new RealtimeServer(parts);
  const signalling = new SignallingServer(parts, { loopbackOnly: options.loopbackCandidatesOnly });
  const serveAccountSite = accountSite(parts);

  parts.logParts.removeStrays();
  let isClosed = false;
  const removeDiscardedLogs = () => {
    const removal = attempt(() => isClosed || parts.logParts.removeDiscarded());
    if (!removal.ok) console.error("Files of deleted logs could not be removed:", removal.error);
  };

  const door = frontDoor(
    {
      answer(request, response, url) {
        // Many requests delete logs: with a history item, a vault or an account, or by a vault's setting.
        response.once("close", removeDiscardedLogs);
        if (url.pathname.startsWith(LOG_STORE_PATH)) return serveLogStore(parts, request, response, url);
        if (url.pathname.startsWith(MAIL_PATH)) return serveMailPage(links, request, response);
        if (url.pathname.startsWith(INVITATION_PATH))
          return serveInvitationPage(invitations, request, response);
        if (url.pathname.startsWith(TEAM_LINK_PATH)) return serveTeamLinkPage(parts, request, response);
        if (url.pathname === INVITE_PAGE_PATH) return sendPage(response, 200, invitePage);
        if (url.pathname === HOST_SHARING_PAGE_PATH) return sendPage(response, 200, hostSharingPage);
        if (`${url.pathname}/`.startsWith(`${KEYLOOM_PATH}/`))
          return servePublicProfile(parts, request, response, url);
        if (url.pathname.startsWith(MANAGEMENT_PATH)) return serveManagementPage(parts, request, response);
        return (url.pathname.startsWith(`${ACCOUNT_SITE_PATH}/`) ? serveAccountSite : answer)(
          request,
          response,
          url,
        );
      },
      socketAt(path) {
        if (path === ApiEndpoints.centrifugoWebsocket) return (client) => realtime.serve(client);
        if (path === SIGNALLING_PATH) return (client) => signalling.serve(client);
        if (path === SYNC_SOCKET_PATH) return (client) => serveSyncSocket(client, parts, nextAnswers);
        if (!path.startsWith(GATEWAY_PATH)) return undefined;
        return (client) => serveGateway(client, path.slice(GATEWAY_PATH.length));
      },
    },
    options.publicAddress,
  );
  const { server } = door;
  // Only with this event does the server keep track of its connections and their time limits.
  if (options.heldAddress) server.emit("listening");
  else await once(server.listen(options.port ?? 0, "127.0.0.1"), "listening");
  const address = options.heldAddress ?? `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  links.address = (options.publicAddress ?? address).replace(/\/+$/, "");
  parts.presignedAddresses.address = links.address;
  parts.messages.asksForSurvey = !options.heldAddress;
  const removeExpired = () => {
    parts.deletions.removeDue();
    parts.logs.removeUnfinished();
    removeDiscardedLogs();
  };
  removeExpired();
  const cleaning = setInterval(removeExpired, CLEANING_MS).unref();

  return {
    address,
    accept: (connection) => void server.emit("connection", connection),
    readMails: () => mailbox.read(),
    setAccount(email, { schema, features, registeredAt }) {
      accounts.change(accounts.find(email)!.id, {
        ...(schema && { encryption_schema: schema }),
        ...(registeredAt && { registered_at: registeredAt }),
        ...(features && { features: JSON.stringify(features) }),
      });
    },
    setMessages(email, ...messages) {
      const account = accounts.find(email)!;
      parts.messages.setAdded(account, messages);
      notices.tell([account.id], "account");
    },
    setAvatar(email, picture) {
      const account = accounts.find(email)!;
      teammates.setAvatar(account, picture);
      notices.tellTeamOf(account.id);
    },
    setDeviceKey: (deviceId, publicKey) => teammates.setDeviceKey(deviceId, publicKey),
    answerNext: (operation, ...answers) => nextAnswers.set(operation, ...answers),
    countWaiting: (operation) => nextAnswers.count(operation),
    async close() {
      isClosed = true;
      clearInterval(cleaning);
      door.close();
      await once(server, "close");
      database.close();
    },
  };
}
