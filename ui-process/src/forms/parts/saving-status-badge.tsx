/*
 * Shows the saving state of a form as a small icon button whose tooltip and accessible name share
 * one title.
 */
import {
  CheckIcon,
  CircularProgress,
  defineStyles,
  IconButton,
  PencilIcon,
  Tooltip,
} from "../../kit/index.ts";
import type { SavingStatus } from "../saving/form-saver.ts";

const useStyles = defineStyles()({
  editing: { display: "flex", alignItems: "flex-end", fontSize: 12, lineHeight: "11px", letterSpacing: -0.5 },
  saved: { color: "var(--text-success)" },
});

const titles = { editing: "Editing in progress", saving: "Saving in progress", saved: "All changes saved" };

interface SavingStatusBadgeProps {
  status?: SavingStatus;
  className?: string;
  onClick?: () => void;
}

/**
 * Without onClick the button only informs: it gets tabIndex -1, so Tab passes over it, while the
 * tooltip still explains the icon.
 */
export function SavingStatusBadge({ status, className, onClick }: SavingStatusBadgeProps) {
  const { classes } = useStyles();
  // A missing status gets the title of "saved", but no icon, because each icon below asks for its
  // exact status.
  const title = titles[status ?? "saved"];
  return (
    <Tooltip title={title}>
      <IconButton
        size="small"
        color="regularLight"
        aria-label={title}
        tabIndex={onClick ? 0 : -1}
        disableRipple
        disableHover
        className={className}
        onClick={onClick}
      >
        {status === "editing" && (
          <span className={classes.editing}>
            ...
            <PencilIcon width={12} height={12} />
          </span>
        )}
        {status === "saving" && <CircularProgress size={18} />}
        {status === "saved" && <CheckIcon className={classes.saved} />}
      </IconButton>
    </Tooltip>
  );
}
