/*
 * Renders a short text followed by a vault icon and the name of the kind of vault that holds the
 * credentials. The mode picks the words, and the variant only changes the layout.
 */
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import { defineStyles, Typography } from "../../kit/index.ts";
import { VaultIcon } from "../vault-icons.tsx";

interface CredentialsExplanationProps {
  mode: CredentialsMode;
  variant: "shareEntitiesDialog" | "shareAndInviteDialog";
}

const useStyles = defineStyles()({
  row: { display: "flex", flexWrap: "wrap", alignItems: "center", gap: "2px 6px" },
  stacked: { flexDirection: "column", alignItems: "flex-start" },
  vault: {
    display: "inline-flex",
    alignItems: "center",
    gap: 4,
    color: "var(--text-primary)",
    fontWeight: 700,
  },
});

/** Says in one sentence where a credentials mode stores passwords and keys. */
export function CredentialsExplanation({ mode, variant }: CredentialsExplanationProps) {
  const { classes, cx } = useStyles();
  // Only credentials sharing names the Team vault. Every other mode, multikey included, gets the
  // wording about personal vaults.
  const [text, vault] =
    mode === "credentials_sharing"
      ? ["Username, passwords and keys will be shared in the", "Team vault"]
      : ["Credentials are not shared and stored in", "Personal vaults"];
  // In shareEntitiesDialog the vault name goes below the text. In the other variant both share a
  // row, which wraps when it is too narrow.
  return (
    <Typography
      variant="body2"
      color="secondary"
      className={cx(classes.row, variant === "shareEntitiesDialog" && classes.stacked)}
    >
      <span>{text}</span>
      <span className={classes.vault}>
        <VaultIcon />
        {vault}
      </span>
    </Typography>
  );
}
