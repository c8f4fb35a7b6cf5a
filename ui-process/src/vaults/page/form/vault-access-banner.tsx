/*
 * Explains in one short box who can see a vault, or why its data is not there. VaultAccessBanner
 * picks the text by testing the kind of the vault, and may show nothing. OwnerAccessBanner has a
 * fixed text and reads the owner's address from the store. Both draw through Banner, which sets
 * the layout and the icon.
 */
import type { ReactNode } from "react";
import { useSelector } from "react-redux";
import { isTeamOwnerSelector, teamOwnerEmailSelector } from "#shared/state/user.ts";
import {
  isOtherVault,
  isPersonalVault,
  isTeamVaultWithoutAccess,
  type VaultRecord,
} from "#shared/vaults/vault-record.ts";
import { useWorkflows } from "../../../base/window/common-providers.tsx";
import {
  CrownIcon,
  defineStyles,
  ExternalLinkIcon,
  EyeOffIcon,
  type Icon,
  InlineButton,
  Typography,
} from "../../../kit/index.ts";
import { ellipsis } from "../../../kit/shared-rules.ts";
import { redirectToManageTeam } from "../../redirect-to-manage-team.ts";
import { EveryoneIcon, PendingAccessIcon, PersonalVaultIcon } from "../../vault-icons.tsx";

/**
 * The svg rule reaches direct children alone, so the 16px size applies to the sign and not to the
 * smaller link icon inside the text. The text's minWidth of 0 lets it shrink within the flex row,
 * without which a long address would widen the box instead of ending in an ellipsis.
 */
const useStyles = defineStyles()({
  banner: {
    display: "flex",
    gap: 8,
    padding: 10,
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--surface-additional-light)",
    "& > svg": { flexShrink: 0, width: 16, height: 16, marginTop: 1 },
  },
  text: { minWidth: 0 },
  email: { display: "block", color: "var(--text-primary)", ...ellipsis },
  external: { width: 10, height: 10, marginLeft: 3 },
});

/**
 * The prop is renamed because JSX takes a lower-case tag for a plain DOM element.
 */
function Banner({ icon: Sign, children }: { icon: Icon; children: ReactNode }) {
  const { classes } = useStyles();
  return (
    <Typography variant="body2" color="secondary" className={classes.banner}>
      <Sign />
      <span className={classes.text}>{children}</span>
    </Typography>
  );
}

/** Says who has a vault where its list of members does not. */
export function VaultAccessBanner({ vault }: { vault: VaultRecord }) {
  const { classes } = useStyles();
  const runner = useWorkflows();
  const isOwner = useSelector(isTeamOwnerSelector);
  // The first test that holds decides, so the order matters: a default vault that the user has no
  // access to yet gets the waiting message, not the one about new members.
  if (isPersonalVault(vault))
    return <Banner icon={PersonalVaultIcon}>Only you can see the data in this vault.</Banner>;
  if (isTeamVaultWithoutAccess(vault)) {
    return (
      <Banner icon={PendingAccessIcon}>
        Team data will be available once the owner approves your access.
      </Banner>
    );
  }
  if (isOtherVault(vault)) {
    return (
      <Banner icon={EyeOffIcon}>
        You manage this vault as the team owner. Add yourself to see its data.
      </Banner>
    );
  }
  // Other vaults need no explanation, as their list of members says enough.
  if (!vault.isDefault) return null;
  return (
    <Banner icon={EveryoneIcon}>
      New members will be automatically added to this vault and will see all data inside.{" "}
      {isOwner && (
        <InlineButton color="accent" onClick={() => redirectToManageTeam(runner)}>
          Invite members
          <ExternalLinkIcon className={classes.external} />
        </InlineButton>
      )}
    </Banner>
  );
}

/** For a vault whose members do not include the team's owner. */
export function OwnerAccessBanner() {
  const { classes } = useStyles();
  return (
    <Banner icon={CrownIcon}>
      The team owner can manage this vault and join it at any time.
      <span className={classes.email}>{useSelector(teamOwnerEmailSelector)}</span>
    </Banner>
  );
}
