import { useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { confirmEmail } from "#shared/actions/account.ts";
import { instantCloudsSync } from "#shared/actions/clouds.ts";
import { type DialogName, type DialogRequest, showDialogImpl } from "#shared/actions/dialogs.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { CloudStatus } from "#shared/cloud/operations.ts";
import { createDateTimeFormatter } from "#shared/date-time-format.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { failureOf, hasStatus } from "#shared/failure.ts";
import {
  getLastSyncDate,
  getSyncKeysAndIdentities,
  isSharingPossible,
  type SyncFailure,
  sequentialSync,
  shouldSyncBlockUi,
  sync,
  toggleSyncKeysAndIdentities,
} from "#shared/state/sync.ts";
import {
  isTeamMemberSelector,
  isTeamOwnerSelector,
  isTeamSelector,
  teamNameSelector,
  userSelector,
} from "#shared/state/user.ts";
import {
  SettingsControls,
  SettingsRow,
  SettingsSection,
  SettingsSwitch,
  SettingsTabContent,
  SettingsText,
  SettingsTitle,
} from "../../base/settings/settings-layout.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { windowId } from "../../base/window/window-identity.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { InlineButton } from "../../kit/buttons/inline-button.tsx";
import { ExternalLinkIcon } from "../../kit/icons/interface-icons.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { capitalize, ENCRYPTION_PASSWORD_DISPLAY as term } from "../../sign-in/encryption-password.ts";
import { OTPTokenDialog } from "../../sign-in/one-time-code/otp-token-dialog.tsx";
import { useReport } from "../../sign-in/use-report.ts";
import { redirectToManageTeam } from "../../vaults/redirect-to-manage-team.ts";
import {
  ChangeEmailDialog,
  ChangePasswordDialog,
  DeleteAccountDialog,
  type RetryWithCode,
} from "./account-change-dialogs.tsx";
import { showCheckInbox, showSuccess, showSyncServerProblem } from "./account-notices.tsx";

export function SignedInView() {
  const isTeam = useSelector(isTeamSelector);
  const canShare = useSelector(isSharingPossible);
  return (
    <SettingsTabContent>
      <AccountSection />
      <SynchronizationSection />
      {isTeam && !canShare && <GroupSharingSection />}
    </SettingsTabContent>
  );
}

/** Opens a dialog in this window, without waiting for its answer. */
function useOpenDialog() {
  const dispatch = useDispatch();
  return (dialog: DialogName, request?: Pick<DialogRequest, "props" | "options">) =>
    void dispatch(
      showDialogImpl.request({ dialog, target: windowId(), options: { closeOnEscape: true }, ...request }),
    );
}

function AccountSection() {
  const runner = useWorkflows();
  const report = useReport();
  const openDialog = useOpenDialog();
  const { account, username } = useSelector(userSelector);
  const teamName = useSelector(teamNameSelector);
  const isConfirmed = Boolean(account.is_email_confirmed);

  const change = async (dialog: Promise<RetryWithCode | undefined>, announce: () => Promise<unknown>) => {
    try {
      const retry = await dialog;
      if (retry) {
        report("verificationCodeScreenOpened");
        await OTPTokenDialog({ submitCallback: retry });
      }
      await announce();
    } catch (error) {
      UserCancelDialogueError.swallow(error);
    }
  };
  const verify = () =>
    dispatchRequest(runner, confirmEmail, undefined).then(
      () => showSuccess("The mail has been sent successfully"),
      () => showSyncServerProblem("Error during confirm email"),
    );

  const email = (
    <>
      {account.email ?? username}{" "}
      <Typography component="span" color={isConfirmed ? "secondary" : "warning"}>
        ({isConfirmed ? "Verified" : "Not verified"})
      </Typography>
    </>
  );
  return (
    <SettingsSection>
      <SettingsTitle>Account</SettingsTitle>
      <SettingsSwitch
        label="Enable 2FA"
        checked={Boolean(account.two_factor_auth)}
        onChange={(isOn) => {
          report("twoFactorSwitchPressed", { state: isOn ? "On" : "Off" });
          openDialog("OTPFlowDialog", { props: { action: isOn ? "enable" : "disable" } });
        }}
      />
      <SettingsRow label={email}>
        {!isConfirmed && (
          <InlineButton color="accent" onClick={verify}>
            Verify
          </InlineButton>
        )}
        <InlineButton
          color="accent"
          onClick={() =>
            change(ChangeEmailDialog({}), () => showSuccess("Username has been changed successfully"))
          }
        >
          Change
        </InlineButton>
      </SettingsRow>
      {/* An owner has a page for the team. */}
      {useSelector(isTeamMemberSelector) && (
        <SettingsRow label={teamName ? `Team: ${teamName}` : "Team"}>
          <InlineButton color="accent" onClick={() => redirectToManageTeam(runner)}>
            Manage <ExternalLinkIcon width={14} height={14} style={{ verticalAlign: -2 }} />
          </InlineButton>
        </SettingsRow>
      )}
      <SettingsControls>
        <Button
          onClick={() => {
            report("logoutButtonPressed");
            openDialog("LogOut");
          }}
        >
          Log out
        </Button>
        <Button
          onClick={() =>
            change(ChangePasswordDialog({}), () =>
              showSuccess(`${capitalize(term)} has been changed successfully`),
            )
          }
        >
          Change {term}
        </Button>
        <Button
          variant="ghost"
          color="destructive"
          onClick={() => change(DeleteAccountDialog({}), showCheckInbox)}
        >
          Delete account
        </Button>
      </SettingsControls>
    </SettingsSection>
  );
}

/** These failures of a sync open dialogs of their own. */
const explainedStatuses = [401, 403, CloudStatus.accessBlocked];

function SynchronizationSection() {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const report = useReport();
  const openDialog = useOpenDialog();
  const lastSync = useSelector(getLastSyncDate);

  const syncKeys = (isOn: boolean) =>
    dispatchRequest(runner, toggleSyncKeysAndIdentities, isOn).then(
      () => dispatch(sync.request("does-not-block-ui")),
      () => {},
    );
  const [isPullingClouds, setPullingClouds] = useState(false);
  const syncNow = async () => {
    report("syncNowButtonPressed");
    try {
      setPullingClouds(true);
      await dispatchRequest(runner, instantCloudsSync, undefined).finally(() => setPullingClouds(false));
      await dispatchRequest(runner, sync, "blocks-ui").catch((failure) => {
        // The outcome is that of the sync which has taken its place.
        if (!failureOf<SyncFailure>(failure).wasCancelled) throw failure;
        return dispatchRequest(runner, sequentialSync, "blocks-ui");
      });
    } catch (failure) {
      const isExplained =
        failureOf<SyncFailure>(failure).wasCancelled || hasStatus(failure, ...explainedStatuses);
      if (!isExplained) void showSyncServerProblem("Error during synchronization");
    }
  };
  const formatter = createDateTimeFormatter({ dateStyle: "medium", timeStyle: "medium" });
  return (
    <SettingsSection>
      <SettingsTitle>Synchronization</SettingsTitle>
      <SettingsSwitch
        label="Sync keys and identities"
        checked={useSelector(getSyncKeysAndIdentities)}
        onChange={syncKeys}
      />
      <SettingsText>
        {lastSync
          ? `Last synchronization on ${formatter.format(lastSync)}`
          : "Data has not been synchronized yet"}
      </SettingsText>
      <SettingsControls>
        <Button color="accent" progress={useSelector(shouldSyncBlockUi) || isPullingClouds} onClick={syncNow}>
          Sync now
        </Button>
        <Button onClick={() => openDialog("AddSecondDeviceDialog")}>Add the second device</Button>
      </SettingsControls>
    </SettingsSection>
  );
}

function GroupSharingSection() {
  const openDialog = useOpenDialog();
  return (
    <SettingsSection>
      <SettingsTitle>Vellmar for Teams</SettingsTitle>
      <SettingsText>
        {useSelector(isTeamOwnerSelector)
          ? "Enable group sharing to share groups and hosts with your team"
          : "Enable group sharing to access the groups and hosts shared with your team"}
      </SettingsText>
      <SettingsControls>
        <Button
          color="accent"
          onClick={() => openDialog("EnableSharingDialog", { options: { backdrop: false } })}
        >
          Enable group sharing
        </Button>
      </SettingsControls>
    </SettingsSection>
  );
}
