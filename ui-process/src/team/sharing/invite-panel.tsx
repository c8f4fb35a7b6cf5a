/*
 * Lets the user collect the people to invite, and draws them both as an editable list and as a
 * short row of avatars. The caller owns the list: adding and removing hand a new array to
 * `onChange` and leave the given one as it was, while only the address being typed is kept here.
 * Sending the invitations is left to the caller.
 */
import { useState } from "react";
import { useSelector } from "react-redux";
import type { Invite } from "#shared/actions/team.ts";
import { userIdSelector, usernameSelector } from "#shared/state/user.ts";
import {
  Button,
  CloseIcon,
  defineStyles,
  getUserColor,
  IconButton,
  PresenceEffectIconAction,
  PresenceEffectIconWithEmail,
  Typography,
} from "../../kit/index.ts";
import { scrollingArea } from "../../kit/shared-rules.ts";
import { InviteMemberInput } from "../invites/invite-member-input.tsx";
import { inviteOf } from "../invites/send-invites.ts";

const SUMMARY_INVITEES = 2;

/**
 * The third argument gives the generated name of `remove`, so that `person` can reveal the button
 * when its row is hovered or the button has keyboard focus. The focus rule matters because a
 * button at opacity 0 can still be reached by Tab.
 */
const useStyles = defineStyles<void, "remove">()((_theme, _parameters, classes) => ({
  panel: { display: "flex", flexDirection: "column", gap: 10, minHeight: 0, paddingTop: 6 },
  entry: { display: "flex", alignItems: "center", gap: 10 },
  heading: { flexShrink: 0 },
  people: { minHeight: 38, ...scrollingArea },
  person: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    height: 38,
    [`&:hover .${classes.remove}, & .${classes.remove}:focus-visible`]: { opacity: 1 },
  },
  remove: { opacity: 0 },
  summary: { display: "flex" },
}));

function OwnAvatar() {
  const email = useSelector(usernameSelector);
  const color = getUserColor(email, useSelector(userIdSelector) ?? 0);
  return <PresenceEffectIconWithEmail isActive email={email} color={color} />;
}

/**
 * The place in the list goes where the user's own avatar passes the user id. The summary cuts from
 * the front of the list, so a person has the same position there as in the panel.
 */
function InviteeAvatar({ email, position }: { email: string; position: number }) {
  return <PresenceEffectIconWithEmail email={email} color={getUserColor(email, position)} />;
}

export function InvitePanel({ invites, onChange }: { invites: Invite[]; onChange(invites: Invite[]): void }) {
  const { classes } = useStyles();
  const username = useSelector(usernameSelector);
  const [email, setEmail] = useState("");
  const add = () => {
    // The addresses serve as React keys below, so a double must not get in; the user's own is
    // refused because it already heads the list.
    const isListed = email === username || invites.some((invite) => invite.email === email);
    // A blank address would count as an invitee, and nobody would be invited.
    if (email.trim() && !isListed) onChange([...invites, inviteOf(email)]);
    // Clears the input even when the address was not added.
    setEmail("");
  };
  return (
    <div className={classes.panel}>
      <div className={classes.entry}>
        <InviteMemberInput
          autoFocus
          email={email}
          onChange={setEmail}
          onKeyDown={(event) => {
            if (event.key !== "Enter") return;
            // Keeps Enter from submitting a form around the panel, as a wizard screen is; here the
            // key only adds the address.
            event.preventDefault();
            add();
          }}
        />
        <Button onClick={add}>Add</Button>
      </div>
      <Typography variant="body2" color="secondary" className={classes.heading}>
        People with access to the team vault
      </Typography>
      <ul aria-label="People with access" className={classes.people}>
        <li className={classes.person}>
          <OwnAvatar />
          <Typography ellipsis color="primary">
            {username}
          </Typography>
        </li>
        {invites.map(({ email }, position) => (
          <li key={email} className={classes.person}>
            <InviteeAvatar email={email} position={position} />
            <Typography ellipsis flex color="primary">
              {email}
            </Typography>
            <IconButton
              size="small"
              aria-label={`Remove ${email}`}
              className={classes.remove}
              onClick={() => onChange(invites.toSpliced(position, 1))}
            >
              <CloseIcon width={12} height={12} />
            </IconButton>
          </li>
        ))}
      </ul>
    </div>
  );
}

/** The user and the first invitees; the badge counts all of them. */
export function InviteesAvatarSummary({ invites }: { invites: Invite[] }) {
  // The badge counts the user too: with 3 invitees the row holds the user, two invitees and a
  // badge given 4, while with 2 invitees there is no badge.
  return (
    <span className={useStyles().classes.summary}>
      <OwnAvatar />
      {invites.slice(0, SUMMARY_INVITEES).map(({ email }, position) => (
        <InviteeAvatar key={email} email={email} position={position} />
      ))}
      {invites.length > SUMMARY_INVITEES && (
        <PresenceEffectIconAction teamMembersCount={invites.length + 1} />
      )}
    </span>
  );
}
