/*
 * Lists who is in the team and who is still invited, and lets an invitation be sent again. On
 * mounting, the list asks for fresh invitations and members; the rows are drawn from the store, so
 * what is known already shows while the requests run. Each invitation row has its own button with
 * its own small cycle of states, independent of the list and of the other rows.
 */
import { useEffect, useState } from "react";
import { useSelector } from "react-redux";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { getTeamInvitesList, getTeamMembersList, resendTeamInvite } from "#shared/actions/team.ts";
import { attemptAsync } from "#shared/result.ts";
import { avatarsSelector, getAvatar } from "#shared/state/avatars.ts";
import { teamInvitesListSelector, teamMembersListSelector, userAccountSelector } from "#shared/state/user.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import {
  CircularProgress,
  CrownIcon,
  defineStyles,
  InlineButton,
  Typography,
  UserListItem,
} from "../../kit/index.ts";

const OUTCOME_SHOWN_MS = 2000;

const useStyles = defineStyles()({
  bar: {
    display: "flex",
    alignItems: "center",
    gap: 8,
    height: 32,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--surface-additional-light)",
    color: "var(--text-secondary)",
    fontSize: 12,
    "& > :last-child": { marginLeft: "auto" },
  },
  list: { maxHeight: 390, overflowY: "auto", scrollbarWidth: "none" },
  row: { "&:hover": { background: "none" } },
  waiting: { color: "var(--text-secondary)" },
  you: { color: "var(--text-secondary)", fontSize: 10, fontWeight: 700 },
  resend: { fontSize: 14, fontWeight: 500 },
  changed: { animation: "kit-fade-in 300ms" },
  failed: { color: "var(--text-error)" },
});

/** The owner, the members and the invitations that nobody has accepted yet. */
export function TeamMembersList() {
  const { classes, cx } = useStyles();
  const runner = useWorkflows();
  const account = useSelector(userAccountSelector);
  const members = useSelector(teamMembersListSelector);
  const invites = useSelector(teamInvitesListSelector);
  const avatars = useSelector(avatarsSelector);
  const [isLoading, setLoading] = useState(true);
  // Both requests start together and neither result is used here, since the rows read from the
  // store. `Promise.all` rejects at the first failure, so the spinner can go while the other
  // request is still under way.
  useEffect(() => {
    // After a failure the lists show what is known.
    void attemptAsync(() =>
      Promise.all([
        dispatchRequest(runner, getTeamInvitesList, undefined),
        dispatchRequest(runner, getTeamMembersList, undefined),
      ]),
    ).then(() => setLoading(false));
  }, [runner]);

  // The signed-in user is put first, as the owner. The fallbacks keep the row drawable when the
  // account lacks an id or an email; -1 then serves as the React key. The badges find this row by
  // object identity, so the list must hold this very object and not a copy.
  const owner = {
    user_id: account.user_id ?? -1,
    email: account.email ?? "",
    full_name: account.full_name,
    is_access_granted: true,
  };
  const badges = (
    <>
      <CrownIcon aria-label="Owner" />
      <span className={classes.you}>YOU</span>
    </>
  );
  return (
    <div>
      <div className={classes.bar}>
        <span>Member</span>
        {isLoading && <CircularProgress size={15} aria-label="Loading members" />}
        <span>Status</span>
      </div>
      <ul aria-label="Team members" className={classes.list}>
        {[owner, ...members].map((member) => (
          <UserListItem
            key={member.user_id}
            user={member}
            avatar={getAvatar(avatars, member.user_id)}
            className={classes.row}
            titleClassName={cx(!member.is_access_granted && classes.waiting)}
            inlineIcons={member === owner && badges}
            endAdornment={
              <Typography color={member.is_access_granted ? "primary" : "secondary"}>
                {member.is_access_granted ? "Active" : "Pending access"}
              </Typography>
            }
          />
        ))}
        {invites.map((invite) => (
          <UserListItem
            key={`invite ${invite.id}`}
            user={invite}
            className={classes.row}
            titleClassName={classes.waiting}
            endAdornment={<ResendInviteButton id={invite.id} />}
          />
        ))}
      </ul>
    </div>
  );
}

const resendLabels = {
  idle: "Resend invite",
  sending: "Sending...",
  sent: "Invitation sent",
  failed: "Send failed",
};

function ResendInviteButton({ id }: { id: number }) {
  const { classes, cx } = useStyles();
  const runner = useWorkflows();
  // Stays undefined until the first click, which keeps the label from fading in when the row
  // appears. Afterwards it holds a name even when idle, so the return to "Resend invite" fades in
  // as well.
  const [changedTo, setStatus] = useState<keyof typeof resendLabels>();
  const status = changedTo ?? "idle";
  // Only an outcome starts the timer. After 2000 ms `setTimeout` calls `setStatus` with "idle";
  // the cleanup cancels it if the row goes away first.
  useEffect(() => {
    if (status !== "sent" && status !== "failed") return;
    const timer = setTimeout(setStatus, OUTCOME_SHOWN_MS, "idle");
    return () => clearTimeout(timer);
  }, [status]);

  async function resend(): Promise<void> {
    setStatus("sending");
    const { ok } = await attemptAsync(() => dispatchRequest(runner, resendTeamInvite, { id }));
    setStatus(ok ? "sent" : "failed");
  }
  // The button is disabled outside idle, so a further request has to wait until the last outcome
  // has been shown. The key on the label restarts the fade at each change.
  return (
    <InlineButton color="accent" disabled={status !== "idle"} className={classes.resend} onClick={resend}>
      <span key={status} className={cx(changedTo && classes.changed, status === "failed" && classes.failed)}>
        {resendLabels[status]}
      </span>
    </InlineButton>
  );
}
