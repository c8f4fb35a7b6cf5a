import { call, put, select } from "typed-redux-saga";
import { z } from "zod";
import type { openMultiplayerTerminal } from "#shared/actions/deep-links.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { openConnectionsInExistedWindow } from "#shared/actions/windows.ts";
import { Connection } from "#shared/connecting/connection.ts";
import { attemptAsync } from "#shared/result.ts";
import { PROTOCOL_VERSION, SERVICE_UNREACHABLE, SESSION_ENDED } from "#shared/sharing/multiplayer-error.ts";
import { dialogsByNameSelector } from "#shared/state/dialogs.ts";
import { updateProcessingConnection } from "#shared/state/multiplayer.ts";
import {
  getConnectionByHostPeerId,
  getConnectionByTerminalConnectionId,
} from "#shared/state/multiplayer-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { addSnackNotification } from "#shared/state/snacks.ts";
import { userDisplayedNameSelector } from "#shared/state/user.ts";
import { MULTIPLAYER_TITLE } from "#shared/terminal/multiplayer.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { getSignalingConfiguration } from "./serve-signalling.ts";

const NOTICE_MS = 10_000;
const blockingDialogs = ["SignInScreen", "BlockAccess"] as const;

const joinable = z.object({
  peerId: z.guid(),
  connectionId: z.guid(),
  version: z.literal(PROTOCOL_VERSION),
  password: z.string().max(200),
});

export const joinFailure = (message: string) =>
  addSnackNotification({
    id: crypto.randomUUID(),
    createdAt: new Date(),
    timer: NOTICE_MS,
    variant: "alert",
    title: "Could not join the terminal",
    message,
  });

/** Has the window that asked open an invitation in a tab. */
export function* openJoinedSession(
  facade: ApiFacade,
  { windowId, connectionOrigin, ...link }: ReturnType<typeof openMultiplayerTerminal.request>["payload"],
): Workflow {
  const state: RootState = yield* select();
  if (blockingDialogs.some((name) => dialogsByNameSelector(state, name).length > 0)) return;
  if (!joinable.safeParse(link).success) return void (yield* put(joinFailure(SESSION_ENDED)));
  const { connectionId: id, peerId } = link;
  if (getConnectionByTerminalConnectionId(state, id) || getConnectionByHostPeerId(state, peerId)) return;

  yield* put(updateProcessingConnection({ terminalConnectionId: id, isProcessing: true }));
  const config = yield* call(() => attemptAsync(() => getSignalingConfiguration(facade)));
  // From here on the tab shows how the join is going.
  yield* put(updateProcessingConnection({ terminalConnectionId: id, isProcessing: false }));
  if (!config.ok) return void (yield* put(joinFailure(SERVICE_UNREACHABLE)));

  const stream = {
    ...link,
    terminalTitle: link.terminalTitle || MULTIPLAYER_TITLE,
    currentUsername: userDisplayedNameSelector(state) ?? "",
    config: config.value,
  };
  const connection = new Connection({ id, protocol: "stream", stream }).toTransferableObject();
  const connections = [{ connection, connectionOrigin, acquisitionChannel: "Live Terminal" }];
  yield* put(openConnectionsInExistedWindow({ windowId, connections }));
}
