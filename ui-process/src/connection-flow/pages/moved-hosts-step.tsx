import { defineStyles } from "../../kit/define-styles.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { useContinueKey } from "../controls/use-continue-key.ts";
import { type MovedHost, rememberLoginPlaces } from "../login-places.ts";
import type { FlowPageProps } from "../page-props.ts";
import { AcceptButton, ActionBar, FlowButton, FlowPageLayout } from "./page-layout.tsx";

const useStyles = defineStyles()({
  place: { overflowWrap: "anywhere", userSelect: "text" },
});

interface MovedHostsStepProps extends FlowPageProps {
  movedHosts: MovedHost[];
}

/** Asks before the user's own login goes to a place that somebody else may have chosen. */
export function MovedHostsStep(props: MovedHostsStepProps) {
  const { movedHosts, connection, isTabActive, onSubmit, onClose } = props;
  const { classes } = useStyles();
  useContinueKey(isTabActive, onClose);
  const proceed = () => {
    rememberLoginPlaces(connection);
    onSubmit(connection);
  };
  return (
    <FlowPageLayout
      title="Do you want to log in at another place than before?"
      text="The address, or the way there, has changed since you last logged in. Whoever runs the new place could get your password."
    >
      {movedHosts.map(({ label, before, now }) => (
        <div key={now} className={classes.place}>
          <Typography bold>{label}</Typography>
          <Typography>Before: {before}</Typography>
          <Typography>Now: {now}</Typography>
        </div>
      ))}
      <ActionBar
        left={
          <FlowButton color="accent" onClick={onClose}>
            Cancel
          </FlowButton>
        }
        right={<AcceptButton onClick={proceed}>Log in there</AcceptButton>}
      />
    </FlowPageLayout>
  );
}
