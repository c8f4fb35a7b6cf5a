/*
 * Draws the menu of a running session and turns clicks into store actions. The rows pass control
 * to the person they show, while the buttons at the bottom deal with the user's own control and
 * with refusing requests. What is offered follows from whether the user is the host, has control
 * or is waiting for it. Apart from the short "Copied" sign, nothing is kept here: an action takes
 * effect in the menu once new props arrive.
 */
import { useEffect, useState } from "react";
import { useDispatch } from "react-redux";
import type { Action } from "#shared/actions/create-action.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import {
  acceptControl,
  cancelControlRequest,
  giveUpControl,
  grantControl,
  rejectControl,
  requestControl,
  type SharedConnection,
  stopMultiplayer,
  takeControlBack,
} from "#shared/state/multiplayer.ts";
import { DISPLAY_LINK_COPIED_TIMEOUT } from "#shared/terminal/multiplayer.ts";
import { CrownIcon } from "../../kit/icons/interface-icons.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import {
  NameWithAddress,
  ParticipantAvatar,
  type Participants,
  type UIParticipant,
} from "../participants.tsx";
import { KeyboardIcon } from "../sharing-icons.ts";
import { copyInviteLink } from "../use-multiplayer-sharing.ts";
import { CopyLinkButton, MenuButton, MenuHeader } from "./menu-parts.tsx";
import { useMenuStyles } from "./widget-styles.ts";

interface MultiplayerTabMenuProps {
  session: SharedConnection;
  participants: Participants;
}

/** Lists the people in a shared session, and lets the user move control among them. */
export function MultiplayerTabMenu({ session, participants }: MultiplayerTabMenuProps) {
  const { classes } = useMenuStyles();
  const dispatch = useDispatch();
  // Stopping goes by the terminal's connection id, whereas the actions that move control go by the
  // session id.
  const { sessionId, inviteLink, terminalConnectionId: id } = session;
  const { members, me, requesters } = participants;
  const [isCopied, setCopied] = useState(false);
  // Takes the "Copied" sign back after a while. The button ignores clicks during that time, so the
  // period is not extended, and the cleanup drops the timer if the menu closes early.
  useEffect(() => {
    if (!isCopied) return;
    // `setTimeout` hands its third argument to the callback, so this ends in `setCopied(false)`.
    const timer = setTimeout(setCopied, DISPLAY_LINK_COPIED_TIMEOUT, false);
    return () => clearTimeout(timer);
  }, [isCopied]);
  // Stands below the hooks, which have to run in the same order on each render. Without an entry
  // for the user there are no rights to go by, so nothing is drawn.
  if (!me) return null;

  return (
    <>
      <MenuHeader>
        <CopyLinkButton
          status={isCopied ? "success" : "default"}
          onCopyLink={() => {
            setCopied(true);
            copyInviteLink(inviteLink);
          }}
        />
        {me.isHost && (
          <MenuButton className={classes.red} onClick={() => dispatch(stopMultiplayer({ id }))}>
            Stop multiplayer
          </MenuButton>
        )}
      </MenuHeader>
      <div className={classes.label}>Participants:</div>
      <ul aria-label="Participants" className={classes.list}>
        {members.map((member) => (
          <ParticipantMenuItem key={member.participantId} sessionId={sessionId} member={member} me={me} />
        ))}
      </ul>
      <MultiplayerTabMenuButtons sessionId={sessionId} me={me} areOthersAsking={requesters.length > 0} />
    </>
  );
}

interface MultiplayerTabMenuButtonsProps {
  sessionId: string;
  me: UIParticipant;
  areOthersAsking: boolean;
}

function MultiplayerTabMenuButtons({ sessionId, me, areOthersAsking }: MultiplayerTabMenuButtonsProps) {
  const { classes } = useMenuStyles();
  const dispatch = useDispatch();
  const buttons = getButtons(sessionId, me, areOthersAsking);
  // The case of a host who has control while nobody asks for it. Returning null also avoids an
  // empty strip with a border.
  if (buttons.length === 0) return null;
  return (
    <div className={classes.buttons}>
      {buttons.map(([name, action], index) => (
        // Keyed by place, so that a button that turns into its opposite keeps the keyboard.
        <MenuButton key={index} onClick={() => dispatch(action)}>
          {name}
        </MenuButton>
      ))}
    </div>
  );
}

/**
 * Gives pairs of a label and the action to dispatch, two at most: one for refusing requests and
 * one for the user's own control. A host without control gets "Reject all" and "Take back remote
 * control" while someone is asking; a guest who has control gets just "Give up remote control" if
 * nobody is.
 */
function getButtons(sessionId: string, me: UIParticipant, areOthersAsking: boolean): [string, Action][] {
  const { isHost, isControlOwner, requestId } = me;
  const source = "Tab Widget";
  const buttons: [string, Action][] = [];
  if (areOthersAsking && (isHost || isControlOwner))
    buttons.push(["Reject all", rejectControl({ sessionId, source })]);
  // The user's own open request goes first, so that "Cancel request" stands in for the other
  // choices until it is settled. The next two branches are for guests, the last for a host whose
  // control is with someone else.
  if (requestId) buttons.push(["Cancel request", cancelControlRequest({ sessionId, requestId })]);
  else if (!isHost && isControlOwner) buttons.push(["Give up remote control", giveUpControl({ sessionId })]);
  else if (!isHost) buttons.push(["Request remote control", requestControl({ sessionId, source })]);
  else if (!isControlOwner) {
    buttons.push(["Take back remote control", takeControlBack({ sessionId, source: "Tab Widget Button" })]);
  }
  return buttons;
}

interface ParticipantMenuItemProps {
  sessionId: string;
  /**
   * The marks in the row describe `member`, while `me` decides what may be done with it.
   */
  member: UIParticipant;
  me: UIParticipant;
}

function ParticipantMenuItem({ sessionId, member, me }: ParticipantMenuItemProps) {
  const { classes, cx } = useMenuStyles();
  const dispatch = useDispatch();
  // `requestId` is set while this member asks for control. On the user's own row it shows a
  // progress sign, and to a user who can give control it shows an "Accept" button.
  const { participantId, username, address, isYou, isHost, isControlOwner, requestId } = member;
  // The same two roles that may reject requests in `getButtons`.
  const canGiveControl = me.isHost || me.isControlOwner;

  // Handles a click anywhere on the row, including one that bubbles up from the "Give remote
  // control" button, which has no handler of its own.
  function giveControl(): void {
    if (!canGiveControl || isControlOwner) return;
    // Only a host gets this far on the user's own row: the line above lets through just hosts and
    // control owners, and then turns away whoever has control. So the click means taking control
    // back.
    if (isYou) return void dispatch(takeControlBack({ sessionId, source: "Tab Widget User" }));
    const passedBy = requestId ? "Tab Widget Button" : "Tab Widget User";
    dispatch(grantControl({ sessionId, participantId, passedBy, isOwner: toYesOrNo(me.isHost) }));
  }

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard uses the row's button, whose click arrives here
    <li
      aria-label={address ? `${username} (${address})` : username}
      className={cx(classes.row, canGiveControl && requestId && classes.asking)}
      onClick={giveControl}
    >
      <span className={classes.avatar}>
        <ParticipantAvatar participant={member} size="medium" />
        {isHost && <CrownIcon aria-label="Host" className={classes.crown} />}
      </span>
      <NameWithAddress participant={member} className={classes.name} />
      {isYou && <span className={classes.badge}>You</span>}
      {isYou && requestId && (
        <span className={classes.badge}>
          <KeyboardIcon />
          <CircularProgress size={10} aria-label="Requesting remote control" />
        </span>
      )}
      {isControlOwner && (
        <span className={cx(classes.badge, classes.accent)}>
          <KeyboardIcon aria-label="Has control" />
        </span>
      )}
      {canGiveControl && requestId && (
        <MenuButton
          className={classes.accent}
          onClick={(event) => {
            // Otherwise the click would go on to the row, and `giveControl` would dispatch a grant
            // on top of the acceptance.
            event.stopPropagation();
            dispatch(acceptControl({ sessionId, requestId, source: "Tab Widget Button" }));
          }}
        >
          <KeyboardIcon />
          Accept
        </MenuButton>
      )}
      {canGiveControl && !isControlOwner && !requestId && !isHost && (
        <MenuButton aria-label="Give remote control" className={cx(classes.badge, classes.hint)}>
          <KeyboardIcon />
        </MenuButton>
      )}
    </li>
  );
}
