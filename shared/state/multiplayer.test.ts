/*
 * Runs action sequences through the real reducer and checks the state that results. The first test
 * covers the order of participants and the life of control requests, the second how the widget,
 * the overlay and the closing of a window affect one another.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Action } from "../actions/create-action.ts";
import { windowDestroyed } from "../actions/windows.ts";
import {
  addControlRequest,
  addParticipant,
  connectionEstablished,
  multiplayer,
  removeParticipant,
  setCurrentControlOwner,
  setMultiplayerTerminalMenuState,
  setMultiplayerWidgetState,
  toggleMultiplayerWidgetOpened,
} from "./multiplayer.ts";

/**
 * The id "host" alone makes a person both the host and the first control owner.
 */
const person = (participantId: string, userId?: number) => ({
  participantId,
  userId,
  peerId: participantId,
  username: participantId,
  isHost: participantId === "host",
  isControlOwner: participantId === "host",
});
/**
 * One string serves as session, terminal and terminal connection id, so the records of a session
 * can all be looked up by the same key. The second action creates the tab widget, which
 * establishing a connection does not do.
 */
const start = (id: string, windowId = 3) => [
  connectionEstablished({
    sessionId: id,
    terminalId: id,
    terminalConnectionId: id,
    hostId: undefined,
    inviteLink: "",
    windowId,
    participant: person("host", 5),
  }),
  setMultiplayerWidgetState({ terminalId: id }),
];
/**
 * Reducing `undefined` with an unknown type yields the initial state, from which each sequence
 * starts.
 */
const after = (...actions: Action[]) => actions.reduce(multiplayer, multiplayer(undefined, { type: "" }));
const sessionId = "a";

test("participants stand in the order of their accounts, and each has one request at most", () => {
  // "late" joins twice and must be listed once.
  const joins = [
    person("guest"),
    person("late", 9),
    person("early", 2),
    person("other guest"),
    person("late", 9),
  ];
  const ask = (participantId: string, requestId: string) =>
    addControlRequest({ sessionId, participantId, requestId, seenByHost: false });
  const actions = [
    ...start(sessionId),
    ...joins.map((participant) => addParticipant({ sessionId, participant })),
    ask("late", "first"),
    ask("late", "second"),
    ask("guest", "gone"),
    removeParticipant({ sessionId, participantId: "guest" }),
  ];
  // Accounts 2, 5 and 9 come in that order, and "other guest" has none and so stands last. The
  // second request of "late" is dropped, and that of "guest" leaves with its sender.
  const { participants, controlRequests } = after(...actions).connections.a!;
  assert.deepEqual(
    participants.map(({ username }) => username),
    ["early", "host", "late", "other guest"],
  );
  assert.deepEqual(
    controlRequests.map(({ id }) => id),
    ["first"],
  );

  const granted = after(...actions, setCurrentControlOwner({ sessionId, participantId: "early" })).connections
    .a!;
  assert.deepEqual(
    granted.participants.filter(({ isControlOwner }) => isControlOwner),
    [granted.currentControlOwner],
  );
  assert.deepEqual([granted.currentControlOwner?.username, granted.controlRequests], ["early", []]);
});

test("a widget and an overlay close each other, and a window's sessions go with it", () => {
  const showOverlay = setMultiplayerTerminalMenuState({
    sessionId,
    state: "full",
    type: "start-typing-expanded",
  });
  // Opening the widget of "b" and then that of "a" must leave only "a" open.
  const toggles = ["b", "a"].map((sessionId) => toggleMultiplayerWidgetOpened({ sessionId }));
  const actions = [...start("a"), ...start("b", 4), showOverlay, ...toggles];
  const { tabWidget, connections } = after(...actions);
  assert.deepEqual([tabWidget.a?.isOpened, tabWidget.b?.isOpened], [true, false]);
  assert.equal(connections.a?.multiplayerTerminalMenuType, "hidden");
  assert.equal(after(...actions, showOverlay).tabWidget.a?.isOpened, false);

  // The overlay action comes after its session has ended and must not bring anything back.
  const left = after(...actions, windowDestroyed(3), showOverlay);
  assert.deepEqual([Object.keys(left.connections), Object.keys(left.tabWidget)], [["b"], ["b"]]);
});
