import type { Connection } from "#shared/connecting/connection.ts";
import { FORCED_TO_CLOSE_BY_USER } from "#shared/connecting/connection-error.ts";
import type { Shell, ShellCallbacks } from "#shared/connecting/service-provider.ts";
import { failureOf } from "#shared/failure.ts";
import { buildInviteLink } from "#shared/sharing/invite-link.ts";
import { MultiplayerError, PROTOCOL_VERSION, SESSION_ENDED } from "#shared/sharing/multiplayer-error.ts";
import { renewInviteLink } from "#shared/state/multiplayer.ts";
import { addLocalSnackNotification } from "#shared/state/snacks.ts";
import { isTeamSelector, userIdSelector } from "#shared/state/user.ts";
import { MultiplayerProtocol } from "../transport/multiplayer-protocol.ts";
import { takeHostMessage } from "./host-messages.ts";
import { MultiplayerMessageSender } from "./message-sender.ts";
import { MirrorScreen } from "./mirror-screen.ts";
import type { MultiplayerShellBridge } from "./multiplayer-shell-bridge.ts";
import { registerEstablishedSession } from "./register-established-session.ts";
import { markStrangers } from "./strangers-names.ts";
import { TeamRights } from "./team-rights.ts";

const NOTICE_MS = 10_000;
const FLOODED = "The host has sent more output than can be shown.";

/** Opens the shell of a "stream" connection: somebody else's terminal. Resolves when the session is over. */
export async function joinSession(
  bridge: MultiplayerShellBridge,
  { id: connectionId, stream, delegate, signal, displayLabel: title }: Connection,
  callbacks: ShellCallbacks,
): Promise<void> {
  const { multiplayerApi: api, context, terminalApi } = bridge;
  const { lifetime, participantId } = api;
  const { peerId: hostPeerId, password, config, currentUsername = "" } = stream ?? {};
  if (!hostPeerId || !password || !config) throw new MultiplayerError(SESSION_ENDED);
  if (signal.aborted) return delegate.onDisconnect(FORCED_TO_CLOSE_BY_USER);

  const ended = new Promise((resolve) => lifetime.addEventListener("abort", resolve));
  const end = (report: () => void) => {
    if (lifetime.aborted) return;
    api.dispose();
    report();
  };
  const leave = () => end(() => delegate.onDisconnect(FORCED_TO_CLOSE_BY_USER));
  const fail = ({ message }: Error) => end(() => delegate.onError({ message, title }));
  const endByHost = () =>
    end(() => {
      // The tab closes, like that of any session that has ended.
      const message = `The shared session "${title}" has ended.`;
      const notice = { id: crypto.randomUUID(), createdAt: new Date(), timer: NOTICE_MS, message };
      context.store.dispatch(addLocalSnackNotification({ ...notice, variant: "message", type: "info" }));
      delegate.onDisconnect();
    });
  signal.addEventListener("abort", leave, { signal: lifetime });

  const linkWith = (password: string) =>
    buildInviteLink(config.address, {
      peerId: hostPeerId,
      terminalTitle: title,
      connectionId,
      version: PROTOCOL_VERSION,
      password,
    });
  const screen = new MirrorScreen(terminalApi, callbacks.onOutput, lifetime);
  let peerId = "";
  let isHostOutsider = false;
  const protocol: MultiplayerProtocol = new MultiplayerProtocol(context, {
    role: "participant",
    iceServers: config.iceServers,
    lifetime,
    onOpen({ hostUserId }) {
      const state = context.store.getState();
      isHostOutsider = isTeamSelector(state) && !new TeamRights(null, state).isOfTeam(hostUserId);
      const sender = new MultiplayerMessageSender(protocol, { participantId, peerId, hostPeerId });
      api.sender = sender;
      registerEstablishedSession(bridge, {
        inviteLink: linkWith(password),
        terminalConnectionId: connectionId,
        hostId: undefined,
        userId: userIdSelector(state),
        username: currentUsername,
      });
      callbacks.onReady(createShell(sender, leave), { status: "unknown" });
      callbacks.onShellIntegrationStatus({ type: "skipped" });
    },
    onData(message) {
      if (message.type === "terminal-output" || message.type === "terminal-init-data") {
        if (!screen.write(message.content)) fail(new MultiplayerError(FLOODED));
      } else if (message.type === "host-settings") screen.resize(message.settings.terminalSize);
      else if (message.type === "close-connection") endByHost();
      else if (message.type === "link-renewed") {
        const inviteLink = linkWith(message.password);
        context.store.dispatch(renewInviteLink({ sessionId: hostPeerId, inviteLink }));
      } else takeHostMessage(api, isHostOutsider ? markStrangers(message, participantId) : message);
    },
    untilDataIsHandled: () => screen.untilDrawn(),
    onClose: endByHost,
    onError: fail,
  });
  try {
    peerId = await protocol.register();
    // The host's team knows its teammates, and a stranger need not learn the user's address.
    protocol.connectToHost(hostPeerId, { participantId, username: "", password, takesCompressed: true });
  } catch (error) {
    fail(failureOf(error));
  }
  await ended;
}

const createShell = (sender: MultiplayerMessageSender, close: () => void): Shell => ({
  getType: async () => null,
  sendData: (text) => sender.sendInput(text),
  sendBinary: (bytes) => sender.sendInput(bytes),
  // The size is the host's.
  sendSize() {},
  close,
  setupShellIntegration: async () => false,
});
