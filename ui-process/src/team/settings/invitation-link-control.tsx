/*
 * Offers to copy the team's invitation link and shows in the same line how that went.
 * `useHandledClick` wraps the click and yields a status; the status picks the icon, the text and
 * the colour, so the component keeps no state of its own.
 */
import { useWorkflows } from "../../base/window/common-providers.tsx";
import {
  CheckIcon,
  CircularProgress,
  defineStyles,
  InlineButton,
  useHandledClick,
  WarningCircleIcon,
} from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { copyInvitationLink } from "../invites/copy-invitation-link.ts";
import { InvitationLinkIcon } from "../team-icons.ts";

const useStyles = defineStyles()({
  line: {
    display: "flex",
    alignItems: "center",
    gap: 8,
    height: 24,
    fontSize: 14,
    fontWeight: 500,
    animation: "kit-fade-in 500ms",
  },
  default: { color: "var(--button-accent)" },
  loading: { color: "var(--text-secondary)" },
  success: { color: "var(--text-success)" },
  error: { color: "var(--text-error)" },
});

/**
 * Keyed by the statuses other than `default`. Loading repeats the button's wording, so the line
 * seems to change only its icon and colour, but the text can no longer be clicked.
 */
const outcomes = {
  loading: { icon: <CircularProgress size={14} aria-hidden />, text: "Copy invitation link" },
  success: { icon: <CheckIcon />, text: "Invitation link copied!" },
  error: { icon: <WarningCircleIcon width={14} height={14} />, text: "Something went wrong!" },
};

export function InvitationLinkControl() {
  const { classes, cx } = useStyles();
  const runner = useWorkflows();
  const report = useReport();
  const { status, handleClick } = useHandledClick({
    onClick() {
      report("copyInvitationLinkButtonPressed", { inviteLinkLocation: "Team Screen" });
      return copyInvitationLink(runner);
    },
  });
  // A right click copies too, through the same handler.
  const button = (
    <InlineButton color="accent" onClick={handleClick} onContextMenu={handleClick}>
      Copy invitation link
    </InlineButton>
  );
  const { icon, text } =
    status === "default" ? { icon: <InvitationLinkIcon />, text: button } : outcomes[status];
  // A new key per status makes React mount the line afresh, which restarts the fade-in; with a
  // stable key the animation would run only on the first showing.
  return (
    <div key={status} className={cx(classes.line, classes[status])}>
      {icon}
      {text}
    </div>
  );
}
