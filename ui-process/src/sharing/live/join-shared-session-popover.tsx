/*
 * Lists live terminals in a menu, and for each one offers to jump to it or to join it. The popover
 * orders the previews and passes them to items, which look up the owner, the avatars and any
 * matching terminal in the store. A click closes the menu and then dispatches either a jump to the
 * terminal that is already here or a request to its owner to start sharing.
 */
import { useDispatch, useSelector } from "react-redux";
import { avatarsSelector } from "#shared/state/avatars.ts";
import {
  type ConnectionPreview,
  jumpToTerminal,
  sendStartSharingRequest,
} from "#shared/state/multiplayer.ts";
import { teamPresenceEffectSelector } from "#shared/state/presence.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { getTerminalByConnectionIdSelector } from "#shared/state/terminals-selectors.ts";
import { userIdSelector } from "#shared/state/user.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { defineStyles, Menu, MenuItem, MenuSeparator, PresenceEffectIconWithEmail } from "../../kit/index.ts";
import { ellipsis } from "../../kit/shared-rules.ts";
import { pluralize } from "../../kit/text/format-counts.ts";
import { getIconProps } from "../../presence/get-icon-props.ts";

const useStyles = defineStyles()({
  menu: { width: 300, marginTop: 8 },
  item: { height: 50 },
  entry: { display: "flex", alignItems: "center", gap: 10 },
  texts: { display: "flex", flexDirection: "column", minWidth: 0, lineHeight: "18px" },
  name: ellipsis,
  count: { color: "var(--text-secondary)", fontSize: 12 },
  action: {
    padding: "4px 10px",
    borderRadius: "var(--corner-radius-small)",
    background: "var(--button-accent)",
    color: "var(--white)",
    fontSize: 12,
    fontWeight: 500,
    whiteSpace: "nowrap",
  },
});

interface JoinSharedSessionPopoverProps {
  previews: readonly ConnectionPreview[];
  anchor: HTMLElement;
  onClose(): void;
}

/** The live terminals on one host, the user's own last. */
export function JoinSharedSessionPopover({ previews, anchor, onClose }: JoinSharedSessionPopoverProps) {
  const { classes } = useStyles();
  const ownId = useSelector(userIdSelector);
  // The comparison gives 0 for a teammate's terminal and 1 for the user's own. For own, A, B the
  // result is A, B, own: the sort is stable, so the teammates keep their order, and `toSorted`
  // leaves the array from the props untouched.
  const ordered = previews.toSorted(
    (one, other) => Number(one.userId === ownId) - Number(other.userId === ownId),
  );
  return (
    <Menu open anchorEl={anchor} position="right" className={classes.menu} onClose={onClose}>
      {ordered.map((preview, index) => (
        <SharedSessionPreviewItem
          key={preview.connectionId}
          preview={preview}
          hasDivider={index > 0 && index === ordered.length - 1}
          onClose={onClose}
        />
      ))}
    </Menu>
  );
}

interface SharedSessionPreviewItemProps {
  preview: ConnectionPreview;
  hasDivider: boolean;
  onClose(): void;
}

function SharedSessionPreviewItem({ preview, hasDivider, onClose }: SharedSessionPreviewItemProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const { userId, connectionId, participantAmount } = preview;
  // The preview carries only a user id, so the name and the icon come from the team's presence
  // list.
  const owner = useSelector(teamPresenceEffectSelector).find(({ id }) => id === userId);
  const avatars = useSelector(avatarsSelector);
  // The user's own terminal, or one that they have joined. A join that has failed is worth another try.
  const terminalId = useSelector((state: RootState) => {
    // An undefined id stands both for no terminal and for one in the "error" state. It decides the
    // label and the click alike, so "Join" sends a request and "Jump to" goes to the existing
    // terminal.
    const terminal = getTerminalByConnectionIdSelector(state, connectionId);
    return terminal?.connectionProcess === "error" ? undefined : terminal?.id;
  });
  // An owner who is not in the presence list has no name to show, so the entry is left out. This
  // return has to stay below the hooks, which must run in the same order on each render.
  if (!owner) return null;

  return (
    <>
      {hasDivider && <MenuSeparator />}
      <MenuItem
        className={classes.item}
        endAdornment={<span className={classes.action}>{terminalId ? "Jump to" : "Join"}</span>}
        onClick={() => {
          // The menu closes without waiting for the outcome of the jump or the request.
          onClose();
          dispatch(
            terminalId
              ? jumpToTerminal(terminalId)
              : sendStartSharingRequest({ preview, windowId: windowId() }),
          );
        }}
      >
        <span className={classes.entry}>
          <PresenceEffectIconWithEmail {...getIconProps(owner, avatars, true)} />
          <span className={classes.texts}>
            <span className={classes.name}>{owner.userFullName || owner.username}</span>
            <span className={classes.count}>
              {participantAmount} {pluralize("participant", participantAmount)}
            </span>
          </span>
        </span>
      </MenuItem>
    </>
  );
}
