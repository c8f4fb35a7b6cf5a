/*
 * Takes the user from picking records through the bulk move to a success or an error screen. One
 * state value names the current screen, and the picker has two ways out, moving now or postponing.
 * The flow can be embedded in a longer team setup, or run in a dialog of its own through the
 * wrapper at the end.
 */
import { useState } from "react";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { logErrorToCrashReporting } from "../../base/window/log-error-to-crash-reporting.ts";
import { useFadeIn } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { OopsErrorScreen } from "../parts/oops-error-screen.tsx";
import { DoneScreen, LoadingScreen, Screens, WizardFrame } from "../parts/wizard.tsx";
import { moveToTeamVault } from "./move-to-team-vault.ts";
import type { CandidateKind } from "./share-candidates.ts";
import { ShareEntitiesPicker } from "./share-entities-picker.tsx";

/** So that the spinner of a quick move does not just flash. */
const SUCCESS_DELAY_MS = 1000;

/**
 * Also names kinds that the picker doesn't offer, such as known hosts, for which countsOf gives no
 * entry.
 */
const nothingShared = {
  numberOfHosts: 0,
  numberOfGroups: 0,
  numberOfSnippets: 0,
  numberOfPackages: 0,
  numberOfKnownHosts: 0,
  numberOfSshKeys: 0,
  numberOfIdentities: 0,
};

/**
 * Two groups and five hosts give numberOfGroups: 2 and numberOfHosts: 5, and a kind with nothing
 * selected gives 0.
 */
const countsOf = (selection: CandidateKind[]) =>
  Object.fromEntries(selection.map(({ countName, candidates }) => [countName, candidates.length]));

interface ShareEntitiesFlowProps {
  onClose(): void;
  /** Given where this is the last step of setting a team up, which "Do it later" then completes as well. */
  onTeamConfigured?(): void;
}

export function ShareEntitiesFlow({ onClose, onTeamConfigured }: ShareEntitiesFlowProps) {
  const runner = useWorkflows();
  const report = useReport();
  const [content, setContent] = useState<"sharing" | "loading" | "successSharing" | "errorSharing">(
    "sharing",
  );
  // Shared by a finished move and a postponed one, so the parent hears of the configured team in
  // both cases.
  const succeed = () => {
    setContent("successSharing");
    onTeamConfigured?.();
  };

  async function move(selection: CandidateKind[], mode: CredentialsMode): Promise<void> {
    setContent("loading");
    try {
      // The kinds matter only for the report; the move takes one flat list of records.
      const records = selection.flatMap(({ candidates }) => candidates.map(({ record }) => record));
      await moveToTeamVault(runner, records, mode);
      report("Bulk Sharing Completed", countsOf(selection));
      // The records have been moved by now. The loading screen stays for another second, and
      // onTeamConfigured waits with it.
      setTimeout(succeed, SUCCESS_DELAY_MS);
    } catch (error) {
      // From the error screen the user can go back to the picker.
      setContent("errorSharing");
      logErrorToCrashReporting(error, "Sharing entities failed");
    }
  }
  function postpone(selection: CandidateKind[]): void {
    report("Bulk Sharing Completed", onTeamConfigured ? nothingShared : countsOf(selection));
    // Within a team setup postponing leads to the success screen; in the dialog of its own it
    // closes at once.
    if (onTeamConfigured) succeed();
    else onClose();
  }

  return (
    <Screens
      current={content}
      screens={{
        sharing: <ShareEntitiesPicker onMove={move} onLater={postpone} />,
        loading: <LoadingScreen />,
        successSharing: <DoneScreen title="Your team has been configured!" onDone={onClose} />,
        errorSharing: <OopsErrorScreen onBack={() => setContent("sharing")} />,
      }}
    />
  );
}

/** Moves the user's own records into the team's default vault in bulk. */
export function ShareEntities(dialog: DialogProps) {
  // No onTeamConfigured is passed, which makes "Do it later" simply close this dialog.
  return (
    <WizardFrame label="Share data" style={useFadeIn(dialog)}>
      <ShareEntitiesFlow onClose={() => dialog.closeDialog()} />
    </WizardFrame>
  );
}
