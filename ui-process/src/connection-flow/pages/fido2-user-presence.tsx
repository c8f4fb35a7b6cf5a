/*
 * Draws the prompt for touching a security key: the caller's intro, a picture and a waiting line
 * with a spinner. It holds no state and takes no input, so the props alone decide whether it
 * appears and whether it names another connection. The waiting line has the role of a status, so
 * that screen readers can announce it.
 */
import { defineStyles } from "../../kit/define-styles.ts";
import { createIcon } from "../../kit/icons/create-icon.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { Typography } from "../../kit/text/typography.tsx";

interface UserPresenceProps {
  intro: string;
  isTouchRequired: boolean;
  /** The connection that uses the security key now, if it is another one. */
  name?: string | null;
  /**
   * Counts only together with a name; without one there is no connection to point to.
   */
  isBlocked?: boolean;
}

/**
 * The colours are CSS variables, so the picture follows the theme that sets them.
 */
const SecurityKeyPicture = createIcon(
  "SecurityKeyPicture",
  { width: 148, height: 64 },
  <>
    <rect x="4" y="17" width="36" height="30" rx="4" fill="var(--border-strong)" />
    <path
      d="M10 24h18M10 29.3h14M10 34.7h14M10 40h18"
      stroke="var(--yellow)"
      strokeWidth="3"
      strokeLinecap="round"
    />
    <rect x="34" y="8" width="110" height="48" rx="12" fill="var(--dark-blue-solid)" />
    <circle cx="129" cy="32" r="5" fill="var(--card-a)" />
    <circle cx="82" cy="32" r="18" fill="var(--yellow)" opacity="0.3" />
    <circle cx="82" cy="32" r="12" fill="var(--yellow)" />
  </>,
);

const useStyles = defineStyles()({
  presence: { display: "flex", flexDirection: "column", gap: 20 },
  picture: { alignSelf: "center", flexShrink: 0 },
  waiting: {
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    gap: 10,
    color: "var(--text-secondary)",
  },
  spinner: { flexShrink: 0 },
});

/** Asks for a touch of the security key, or says whose touch comes first. */
export function FIDO2UserPresence({ intro, isTouchRequired, name, isBlocked }: UserPresenceProps) {
  const { classes } = useStyles();
  // A required touch is enough to show the prompt. Otherwise it takes both a block and a name:
  // isBlocked with name "web" shows it, isBlocked with name null shows nothing.
  if (!isTouchRequired && !(isBlocked && name)) return null;
  return (
    <div className={classes.presence}>
      <Typography color="primary">{intro}</Typography>
      <SecurityKeyPicture className={classes.picture} />
      <div className={classes.waiting} role="status">
        <CircularProgress size={14} className={classes.spinner} />
        <Typography variant="body2" color="secondary">
          Waiting for user presence confirmation
          {name && (
            <>
              {" "}
              for the <b>{name}</b> connection
            </>
          )}
        </Typography>
      </div>
    </div>
  );
}
