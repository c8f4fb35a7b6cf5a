/*
 * Offers the credentials modes as radio cards and hands the chosen one to onSubmit. The choice
 * lives in local state until then, so leaving the screen drops it, while each change is reported
 * to analytics at once. The same screen serves moves, copies and imports, which differ in their
 * wording and in how the user gets back. The vault being filled supplies the heading, one of the
 * cards and part of the descriptions.
 */
import { useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { credentialsModeToAnalyticsMap } from "#shared/analytics/credentials.ts";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import { PERSONAL_VAULT } from "#shared/records/vault.ts";
import { isMultikeyAvailableSelector } from "#shared/state/vaults.ts";
import { getVaultName, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { Button, defineStyles, VellmarEntityIcon } from "../../kit/index.ts";
import { ellipsis } from "../../kit/shared-rules.ts";
import { VaultTile } from "../vault-icons.tsx";
import { VaultTeammates } from "../vault-members-data.tsx";
import { type RadioOption, RadioOptionsList } from "./radio-options-list.tsx";
import { QuestionScreen } from "./wizard-screen.tsx";

interface CredentialsScreenProps {
  vault: VaultRecord;
  wizardID: string;
  /**
   * The word itself is printed in the question, as in "the items you import to", so a new value
   * must read well there.
   */
  operation: "move" | "copy" | "import";
  /** For an import, this leads back to its previous step. */
  onCancel(): void;
  onSubmit(mode: CredentialsMode): void;
}

/**
 * These complete the submit button after its verb: a copy with credentials_sharing reads "Copy
 * with credentials". An import shows "Done" and uses none of them.
 */
const submitEndings: Record<CredentialsMode, string> = {
  no_credentials_sharing: "without credentials",
  credentials_sharing: "with credentials",
  multikey: "and use MultiKey",
};

const useStyles = defineStyles()({
  target: { display: "block", color: "var(--text-primary)", fontWeight: 700, ...ellipsis },
  name: { maxWidth: 400, ...ellipsis },
});

const multikeyOption: RadioOption<CredentialsMode> = {
  value: "multikey",
  label: "MultiKey",
  icon: <VellmarEntityIcon icon="sep_key" />,
  description: "Vault members connect with personal unextractable passkeys generated on each device.",
  isSeparated: true,
};

/** Asks where the credentials of hosts and groups that enter a team's vault are stored. */
export function CredentialsScreen({
  vault,
  wizardID,
  operation,
  onCancel,
  onSubmit,
}: CredentialsScreenProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const isMultikeyAvailable = useSelector(isMultikeyAvailableSelector);
  // Starts with the mode that shares nothing, so submitting at once does not share credentials.
  // This starting value is not reported to analytics, since only a change goes through choose.
  const [mode, setMode] = useState<CredentialsMode>("no_credentials_sharing");

  const choose = (chosen: CredentialsMode) => {
    setMode(chosen);
    const credentialsSharingMode = credentialsModeToAnalyticsMap[chosen];
    dispatch(analytics("credentialsSharingOptionChosen", { credentialsSharingMode, wizardID }));
  };
  // Builds the icon and label of a card from the vault that would hold the credentials. Both
  // storage cards use it, so the personal and the target vault look alike and each shows its own
  // teammates.
  const storedIn = (place: VaultRecord) => ({
    icon: <VaultTile vault={place} />,
    label: (
      <>
        <span className={classes.name}>
          {getVaultName(place, { excludeSuffixForPredefinedVaults: true })}
        </span>
        <VaultTeammates vault={place} variant="selectCredentialsDialog" />
      </>
    ),
  });
  // The order here is the order on screen. MultiKey comes last and is present only when the
  // selector allows it, so the list has two or three cards.
  const options: RadioOption<CredentialsMode>[] = [
    {
      value: "no_credentials_sharing",
      ...storedIn(PERSONAL_VAULT),
      description:
        "Your credentials are not shared. Vault members connect with credentials from their personal vaults.",
    },
    {
      value: "credentials_sharing",
      ...storedIn(vault),
      description: vault.isDefault
        ? "Your credentials are shared. The entire team can connect with credentials from the Team vault."
        : "Your credentials are shared. Vault members connect with credentials you move to this vault.",
    },
    ...(isMultikeyAvailable ? [multikeyOption] : []),
  ];

  // An import gives the question screen no cancel callback and shows a Back button instead. Both
  // ways end in the same onCancel prop, whose meaning the caller decides.
  const isImport = operation === "import";
  return (
    <QuestionScreen
      title="Choose where to store credentials"
      text={
        <>
          Select how your teammates will access the items you {operation} to{" "}
          <span className={classes.target}>{getVaultName(vault)}.</span>
        </>
      }
      onCancel={isImport ? undefined : onCancel}
      onSubmit={() => onSubmit(mode)}
      actions={
        <>
          {isImport && <Button onClick={() => onCancel()}>Back</Button>}
          <Button type="submit" color="accent">
            {isImport ? "Done" : `${operation === "move" ? "Move" : "Copy"} ${submitEndings[mode]}`}
          </Button>
        </>
      }
    >
      <RadioOptionsList
        autoFocus
        aria-label="Credentials mode"
        options={options}
        value={mode}
        onChange={choose}
      />
    </QuestionScreen>
  );
}
