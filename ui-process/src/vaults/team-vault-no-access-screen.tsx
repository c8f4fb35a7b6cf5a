/*
 * Tells a member without access who owns the team and that approval is pending. The owner's
 * details come from separate Redux selectors and are put together into one user object for a
 * disabled list row, with the vault itself and a spinner below it. Nothing here asks for access or
 * polls for it; the screen redraws when the selected state or the vault passed in changes. Its one
 * action switches the window to the personal vault.
 */
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { markLocal } from "#shared/relay/mark-local.ts";
import { avatarsSelector, getAvatar } from "#shared/state/avatars.ts";
import {
  teamOwnerActivitySelector,
  teamOwnerEmailSelector,
  teamOwnerFullNameSelector,
  teamOwnerIdSelector,
} from "#shared/state/user.ts";
import { selectPersonalVault } from "#shared/state/vaults.ts";
import type { VaultRecord } from "#shared/vaults/vault-record.ts";
import {
  CircularProgress,
  Divider,
  defineStyles,
  EmptyScreenWrapper,
  InlineButton,
  Typography,
  UserListItem,
} from "../kit/index.ts";
import { getLastSeenMessage } from "./get-last-seen-message.ts";
import { VaultTile } from "./vault-icons.tsx";

const useStyles = defineStyles()({
  column: {
    display: "flex",
    flexDirection: "column",
    gap: 6,
    width: 430,
    maxWidth: "90%",
    textAlign: "center",
  },
  card: {
    margin: "20px 0 16px",
    padding: "8px 20px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--entity-item-background)",
    textAlign: "left",
  },
  owner: { padding: 0 },
  divider: { margin: "4px 0" },
  vault: { display: "flex", alignItems: "center", gap: 10, minHeight: 60 },
  tile: { width: 40, height: 40, borderRadius: "30%" },
  state: { display: "flex", flexShrink: 0, alignItems: "center", gap: 8, whiteSpace: "nowrap" },
});

/** What a new member sees in place of the team's records until the owner lets them in. */
export function TeamVaultNoAccessScreen({ teamVault }: { teamVault: VaultRecord }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  // The same id serves the row and the avatar lookup, so the two can't disagree. Until the owner
  // is known, 0 takes its place.
  const user_id = useSelector(teamOwnerIdSelector) ?? 0;
  // These hooks run inside the object literal on each render. React needs them called in the same
  // order every time, so none may move behind a condition or an early return.
  const owner = {
    user_id,
    email: useSelector(teamOwnerEmailSelector) ?? "",
    full_name: useSelector(teamOwnerFullNameSelector),
    avatar: getAvatar(useSelector(avatarsSelector), user_id),
  };
  // The clock is read while rendering and no timer runs here, so the text ages only when something
  // else causes a redraw.
  const lastSeen = getLastSeenMessage(useSelector(teamOwnerActivitySelector), Date.now());

  // The selection is wrapped in markLocal, as in showVaultOf, because each window keeps its own
  // choice of vaults. The analytics action goes out unwrapped.
  const openPersonalVault = () => {
    const place = { openVaultButtonLocation: "No Access Screen", changeToVault: "Personal" };
    dispatch(analytics("openVaultButtonPressed", place));
    dispatch(markLocal(selectPersonalVault()));
  };
  // Without a message this stays falsy, so the row gets no adornment and no lone dot.
  const activity = lastSeen && (
    <Typography variant="body2" color="secondary" className={classes.state}>
      · {lastSeen}
    </Typography>
  );
  return (
    <EmptyScreenWrapper>
      <div className={classes.column}>
        <Typography component="h2" variant="h2" color="primary">
          Welcome to the team!
        </Typography>
        <Typography color="secondary">
          Team data will be available once the owner approves your access.
        </Typography>
        <div className={classes.card}>
          <UserListItem
            component="div"
            disabled
            user={owner}
            endAdornment={activity}
            className={classes.owner}
          />
          <Divider className={classes.divider} />
          <div className={classes.vault}>
            <VaultTile vault={teamVault} className={classes.tile} />
            <Typography flex ellipsis>
              {teamVault.name}
            </Typography>
            <Typography role="status" variant="body2" color="secondary" className={classes.state}>
              Waiting for data access
              <CircularProgress size={12} />
            </Typography>
          </div>
        </div>
        <Typography color="secondary">
          Meanwhile, you have access to the&nbsp;
          <InlineButton color="accent" onClick={openPersonalVault}>
            personal vault.
          </InlineButton>
        </Typography>
      </div>
    </EmptyScreenWrapper>
  );
}
