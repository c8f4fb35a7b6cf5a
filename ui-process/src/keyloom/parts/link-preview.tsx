/*
 * Shows the `curl` command for a Keyloom profile on one line, with the site taken from the store,
 * so that it can follow a name while it is typed.
 */
import { defineStyles, Typography } from "../../kit/index.ts";
import { useKeyloomSite } from "../keyloom-links.ts";

const useStyles = defineStyles()({
  box: {
    display: "flex",
    flexShrink: 0,
    maxWidth: "100%",
    padding: "10px 20px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--surface-additional-light)",
  },
  line: { color: "var(--keyloom-color-purple)", fontFamily: '"Source Code Pro", monospace' },
  example: { opacity: 0.5 },
});

/** The command that fetches the public keys of this name. */
export function KeyloomLinkWithUsernamePreview({ username = "" }: { username?: string }) {
  // Without a name the command ends at the slash and a dimmed "username" follows it; with "ada" it
  // ends in "/ada" and the dimmed part is gone.
  const { classes, cx } = useStyles();
  return (
    <div className={classes.box}>
      <Typography ellipsis highlighter="keyloom-gradient" className={classes.line}>
        <mark>{`$ curl ${useKeyloomSite()}/${username}`}</mark>
      </Typography>
      {!username && <Typography className={cx(classes.line, classes.example)}>username</Typography>}
    </div>
  );
}
