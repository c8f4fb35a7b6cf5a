/*
 * Takes a request to join a shared terminal from the first checks to an open tab. The link is
 * validated, the user is asked where consent is needed, the signalling configuration is fetched,
 * and a stream connection goes to the window that asked. A bad link or an unreachable service ends
 * in a notification, while a blocked, declined or repeated request ends without one.
 */
import { call, put, select } from "typed-redux-saga";
import { z } from "zod";
import type { openMultiplayerTerminal } from "#shared/actions/deep-links.ts";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import { attemptRequest, type Workflow } from "#shared/actions/requests.ts";
import { openConnectionsInExistedWindow } from "#shared/actions/windows.ts";
import { Connection } from "#shared/connecting/connection.ts";
import type { LiveTerminalLink } from "#shared/links/deeplink.ts";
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

/** The `connectionOrigin` of a join for which the user has asked within the program. */
export const JOINED_FROM_CARD = "Collaboration Context Menu";
const NOTICE_MS = 10_000;
/** The last is the question about another link. */
const blockingDialogs = ["SignInScreen", "BlockAccess", "JoinSharedTerminal"] as const;

/**
 * A link can come from outside the program, so its fields are checked at run time. A version other
 * than `PROTOCOL_VERSION` or a password of 201 characters fails. The parsed copy is not used, so
 * fields that are not listed here, such as the title, stay in `link`.
 */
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

const isBlocked = (state: RootState): boolean =>
  blockingDialogs.some((name) => dialogsByNameSelector(state, name).length > 0);

/**
 * A match on either id is enough.
 */
const isJoined = (state: RootState, { connectionId, peerId }: LiveTerminalLink): boolean =>
  Boolean(
    getConnectionByTerminalConnectionId(state, connectionId) ?? getConnectionByHostPeerId(state, peerId),
  );

/** Has the window that asked open an invitation in a tab. */
export function* openJoinedSession(
  facade: ApiFacade,
  { windowId, connectionOrigin, ...link }: ReturnType<typeof openMultiplayerTerminal.request>["payload"],
): Workflow {
  // A link that arrives while the question about another one is open is dropped, not queued.
  if (yield* select(isBlocked)) return;
  if (!joinable.safeParse(link).success) return void (yield* put(joinFailure(SESSION_ENDED)));
  const terminalTitle = link.terminalTitle || MULTIPLAYER_TITLE;
  // Any website can open a link. A teammate's terminal is joined from its host's card.
  if (connectionOrigin !== JOINED_FROM_CARD && !(yield* select(isJoined, link))) {
    const question = { dialog: "JoinSharedTerminal", target: windowId, props: { terminalTitle } } as const;
    const answer = yield* attemptRequest(showDialogImpl, question);
    if (!answer.ok) return;
  }
  // Checked again because the user may have joined by another way while the question was open. A
  // link that was already joined skips the question and ends here.
  if (yield* select(isJoined, link)) return;

  const { connectionId: id } = link;
  // `attemptAsync` turns a failure into a value, so the mark set here is cleared below whether or
  // not the configuration arrives.
  yield* put(updateProcessingConnection({ terminalConnectionId: id, isProcessing: true }));
  const config = yield* call(() => attemptAsync(() => getSignalingConfiguration(facade)));
  // From here on the tab shows how the join is going.
  yield* put(updateProcessingConnection({ terminalConnectionId: id, isProcessing: false }));
  if (!config.ok) return void (yield* put(joinFailure(SERVICE_UNREACHABLE)));

  // The title comes after the spread, so that the fallback replaces an empty title from the link.
  const stream = {
    ...link,
    terminalTitle,
    currentUsername: (yield* select(userDisplayedNameSelector)) ?? "",
    config: config.value,
  };
  // The connection takes over the link's connection id, the same id that carried the processing
  // mark.
  const connection = new Connection({ id, protocol: "stream", stream }).toTransferableObject();
  const connections = [{ connection, connectionOrigin, acquisitionChannel: "Live Terminal" }];
  yield* put(openConnectionsInExistedWindow({ windowId, connections }));
}
