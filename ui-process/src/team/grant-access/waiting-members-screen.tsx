/*
 * Lists the team members who still wait for access and leads into setting their permissions,
 * either for the member clicked in the list or, through the main button, for the one the flow is
 * about. Both ways send the same GO_TO_MAIN_FLOW event with the chosen member as its data. The
 * wording and the place of the later button depend on isEnterprise in the flow's context.
 */
import ButtonBase from "@mui/material/ButtonBase";
import { useSelector } from "react-redux";
import { avatarsSelector, getAvatar } from "#shared/state/avatars.ts";
import { TeamEmblem } from "../../kit/icons/emblems.tsx";
import { Button, defineStyles, pluralize, UserListItem } from "../../kit/index.ts";
import { innerFocusRing } from "../../kit/shared-rules.ts";
import { WizardScreen } from "../parts/wizard.tsx";
import { ChevronRightIcon } from "../team-icons.ts";
import type { GrantAccessProps, WaitingMember } from "./grant-access-flow.ts";
import { LaterButton } from "./later-button.tsx";

const useStyles = defineStyles()({
  member: { width: "100%", cursor: "default", textAlign: "left", "&:focus-visible": innerFocusRing },
});

export function WaitingMembersScreen({
  members,
  ...flow
}: GrantAccessProps & { members: readonly WaitingMember[] }) {
  const { classes } = useStyles();
  const avatars = useSelector(avatarsSelector);
  const { isEnterprise, currentMember } = flow.state.context;
  // The verb follows the count: 1 gives "has" or "is", while 2, and also 0, give "have" or "are".
  const isOne = members.length === 1;
  const noun = pluralize("member", members.length);
  const texts = isEnterprise
    ? {
        title: `New ${noun} ${isOne ? "has" : "have"} requested access`,
        description: `Please review and confirm vault permissions for your new team ${noun}.`,
      }
    : {
        title: `New ${noun} ${isOne ? "is" : "are"} waiting for access`,
        description: `The following ${noun} cannot access shared vault until you’ve set their permissions.`,
      };
  // The data is optional because reviewFirst has nobody to pass when the list is empty: find gives
  // undefined then, and so does members[0].
  const review = (data?: WaitingMember) => flow.send({ type: "GO_TO_MAIN_FLOW", data });
  // The member with whom the dialog opened may have left, or been let in on another device.
  const reviewFirst = () =>
    review(members.find(({ user_id }) => user_id === currentMember.user_id) ?? members[0]);
  // Stands alone on the left for a team, but beside the main button on the right for an
  // enterprise.
  const later = <LaterButton {...flow} />;

  // No button takes the focus: the dialog opens by itself, maybe while the user types.
  return (
    <WizardScreen
      {...texts}
      picture={<TeamEmblem />}
      left={!isEnterprise && later}
      right={
        <>
          {isEnterprise && later}
          <Button color="accent" onClick={reviewFirst}>
            Review permissions
          </Button>
        </>
      }
    >
      <div>
        {members.map((member) => (
          <UserListItem
            key={member.user_id}
            component={ButtonBase}
            user={member}
            avatar={getAvatar(avatars, member.user_id)}
            endAdornment={<ChevronRightIcon />}
            className={classes.member}
            onClick={() => review(member)}
          />
        ))}
      </div>
    </WizardScreen>
  );
}
