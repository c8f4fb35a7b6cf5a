/*
 * Lists the addresses that got no invitation, each with its reason, and offers Continue as the way
 * on. InviteFlow shows it when at least one invitation was refused. The sending is over by then,
 * so onContinue only leaves the flow and sends nothing.
 */
import type { RefusedInvite } from "#shared/actions/team.ts";
import { ErrorEmblem } from "../../kit/icons/emblems.tsx";
import { Button, defineStyles, Typography } from "../../kit/index.ts";
import { WizardScreen } from "../parts/wizard.tsx";

/**
 * A long address has no spaces to break at, so overflowWrap lets it break anywhere instead of
 * running out of the list.
 */
const useStyles = defineStyles()({
  list: { display: "flex", flexDirection: "column", gap: 10, margin: 0, padding: 0, listStyle: "none" },
  email: { fontWeight: 500, overflowWrap: "anywhere" },
});

interface RefusedInvitesScreenProps {
  refused: readonly RefusedInvite[];
  /**
   * Its button takes the focus when the screen appears, so the keyboard can continue at once.
   */
  onContinue(): void;
}

/** Names those who got no invitation, while others did. */
export function RefusedInvitesScreen({ refused, onContinue }: RefusedInvitesScreenProps) {
  const { classes } = useStyles();
  return (
    <WizardScreen
      picture={<ErrorEmblem />}
      title="Not everybody was invited"
      description="These people got no invitation. You can invite them again later."
      right={
        <Button color="accent" autoFocus onClick={() => onContinue()}>
          Continue
        </Button>
      }
    >
      <ul className={classes.list} aria-label="Not invited">
        {refused.map(({ email, reason }) => (
          <li key={email}>
            <Typography color="primary" className={classes.email}>
              {email}
            </Typography>
            <Typography color="secondary">{reason}</Typography>
          </li>
        ))}
      </ul>
    </WizardScreen>
  );
}
