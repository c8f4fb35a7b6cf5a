/*
 * Shows the team's vaults as cards beside the panel in which one of them is edited. The list and
 * the panel receive the same controller, so a click on a card, the draft in the form and the
 * highlighted card stay in step without state of their own here. The list is split in two, with
 * the vaults for which isOtherVault holds in a section below.
 */
import { useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { isAccessGrantedToUserSelector, teamRoleSelector } from "#shared/state/user.ts";
import type { VaultWithMembers } from "#shared/vaults/permissions.ts";
import { isNewVaultWithMembers, isOtherVault } from "#shared/vaults/vault-record.ts";
import { SettingsTabContent, SettingsTitle } from "../../base/settings/settings-layout.tsx";
import { Button, Collapse, Divider, defineStyles, PlusIcon } from "../../kit/index.ts";
import { useVaultsList, type VaultsController } from "./use-vaults-list.ts";
import { VaultCard } from "./vault-card.tsx";
import { VaultEditPanel } from "./vault-edit-panel.tsx";

/**
 * Without minWidth: 0 the flex item would not shrink below its content's width when the panel
 * takes its share.
 */
const useStyles = defineStyles()({
  page: { position: "absolute", inset: 0, display: "flex" },
  side: { position: "relative", flex: 1, minWidth: 0 },
  section: { display: "flex", flexDirection: "column", gap: 10, width: "100%", maxWidth: 700 },
  list: { display: "flex", flexDirection: "column", gap: 10 },
  divider: { margin: "5px 0 0", background: "var(--border-basic)" },
  add: { alignSelf: "flex-start" },
});

/** The page of the settings on which a team's vaults are created, edited and deleted. */
export function Vaults() {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const page = useVaultsList();
  // An effect may return only a clean-up function, so void drops what dispatch returns. The empty
  // list limits the report to the mount.
  useEffect(() => void dispatch(analytics("vaultsScreenOpened")), []);
  return (
    <div className={classes.page}>
      <div className={classes.side}>
        <VaultList page={page} />
      </div>
      <VaultEditPanel page={page} />
    </div>
  );
}

function VaultList({ page }: { page: VaultsController }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const eventTeamRole = useSelector(teamRoleSelector);
  const canAdd = useSelector(isAccessGrantedToUserSelector);
  // Object.groupBy creates no key for an empty group. The first list therefore needs a default,
  // while a missing "other" hides its whole section.
  const { own = [], other } = Object.groupBy(page.presentedVaults, (vault) =>
    isOtherVault(vault) ? "other" : "own",
  );

  const addVault = () => {
    // Only the report depends on the role; the form opens either way.
    if (eventTeamRole)
      dispatch(analytics("newVaultButtonPressed", { newVaultSource: "Vaults Screen", eventTeamRole }));
    page.openNewVault();
  };
  const entryOf = (vault: VaultWithMembers) => {
    // A new vault's card unfolds as it appears, the others are there at once. Its draft is already
    // open, so a click on it puts the focus into the name field and does not open it again.
    const isNew = isNewVaultWithMembers(vault);
    return (
      <Collapse key={vault.id} component="li" in appear={isNew} timeout={200}>
        <VaultCard
          vault={vault}
          selected={page.sliderOpen && vault.id === page.draft?.id}
          onClick={() => (isNew ? page.vaultNameInputRef.current?.focus() : page.handleVaultClick(vault))}
        />
      </Collapse>
    );
  };
  return (
    <SettingsTabContent>
      <section className={classes.section}>
        <SettingsTitle>Vaults</SettingsTitle>
        <ul aria-label="Vaults" className={classes.list}>
          {own.map(entryOf)}
        </ul>
        {canAdd && (
          <>
            <Divider className={classes.divider} />
            <Button
              data-opens-vault
              variant="ghost"
              color="accent"
              leftIcon={<PlusIcon />}
              className={classes.add}
              onClick={addVault}
            >
              Add vault
            </Button>
          </>
        )}
      </section>
      {other && (
        <section className={classes.section}>
          <SettingsTitle>Other vaults</SettingsTitle>
          <ul aria-label="Other vaults" className={classes.list}>
            {other.map(entryOf)}
          </ul>
        </section>
      )}
    </SettingsTabContent>
  );
}
