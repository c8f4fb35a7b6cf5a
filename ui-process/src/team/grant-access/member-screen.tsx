import { useState } from "react";
import { useSelector, useStore } from "react-redux";
import { avatarsSelector, getAvatar } from "#shared/state/avatars.ts";
import { membersWithAccessToVaultsSelector } from "#shared/state/grant-access.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { vaultsMembersSelector } from "#shared/state/vaults.ts";
import {
  Button,
  type ButtonProps,
  CheckIcon,
  CircularProgress,
  defineStyles,
  Typography,
  UserListItem,
} from "../../kit/index.ts";
import { Placeholder } from "../parts/placeholder.tsx";
import { WizardForm } from "../parts/wizard.tsx";
import { CopyPermissionsFrom } from "./copy-permissions-from.tsx";
import type { GrantAccessContext, GrantAccessProps } from "./grant-access-flow.ts";
import { grantAccessVaultsSelector } from "./grant-access-vaults.ts";
import { LaterButton } from "./later-button.tsx";
import { copyPermissions, defaultRoleOf } from "./vault-choices.ts";
import { VaultRows } from "./vault-rows.tsx";

const useStyles = defineStyles()({
  body: { display: "flex", flex: 1, flexDirection: "column", gap: 10, minHeight: 0, padding: "25px 30px 0" },
  member: { flexShrink: 0, padding: 0 },
  header: { display: "flex", flexShrink: 0, alignItems: "center", gap: 8, height: 36 },
  copy: { marginLeft: "auto" },
  waiting: { gap: 15, overflow: "hidden" },
});

/** One waiting member, and the role that they are to have in each vault. */
export function MemberScreen(flow: GrantAccessProps) {
  const { classes, cx } = useStyles();
  const { state, send } = flow;
  const { currentMember, currentGrantStep, totalGrantSteps, isEnterprise } = state.context;
  const avatars = useSelector(avatarsSelector);
  const { getState } = useStore<RootState>();
  // Read once, so that no row moves under the pointer, and the vaults that the grant makes do not show twice.
  const [{ vaults, rows, sources }] = useState(() => ({
    vaults: grantAccessVaultsSelector(getState()),
    rows: vaultsMembersSelector(getState()),
    sources: membersWithAccessToVaultsSelector(getState()),
  }));
  const position = totalGrantSteps > 1 && `${currentGrantStep} of ${totalGrantSteps}`;

  const copyFrom = (sourceId: number) =>
    send({
      type: "COPY_DATA_FROM_OTHER_MEMBER",
      data: copyPermissions(sourceId, defaultRoleOf(currentMember), rows, vaults),
    });

  const later = <LaterButton {...flow} />;
  const decline = (
    <DecisionButton
      state={state}
      decision="decline"
      color="destructive"
      texts={["Decline request", "Declining request", "Declined request"]}
      onClick={() => send({ type: "REJECT_MEMBER_ACCESS" })}
    />
  );
  const confirm = (
    <>
      {isEnterprise ? later : position && <Typography color="secondary">{position} members</Typography>}
      <DecisionButton
        state={state}
        decision="grant"
        color="accent"
        texts={[isEnterprise ? "Confirm access" : "Confirm", "Confirming", "Confirmed"]}
        onClick={() => send({ type: "CONFIRM_ACTION" })}
      />
    </>
  );

  return (
    <WizardForm left={isEnterprise ? decline : later} right={confirm}>
      {state.matches("transitionToNextMember") ? (
        <div className={cx(classes.body, classes.waiting)}>
          <Placeholder width={260} height={50} />
          <Placeholder width={190} height={24} />
          {[1, 2, 3, 4, 5].map((row) => (
            <Placeholder key={row} height={40} />
          ))}
        </div>
      ) : (
        <div className={classes.body}>
          <UserListItem
            component="div"
            disabled
            user={currentMember}
            avatar={getAvatar(avatars, currentMember.user_id)}
            className={classes.member}
          />
          <div className={classes.header}>
            <Typography component="h2" variant="h3" color="primary">
              Manage vault permissions
            </Typography>
            {isEnterprise && position && <Typography color="secondary">{position}</Typography>}
            {vaults.length > 1 && (
              <CopyPermissionsFrom
                state={state}
                sources={sources}
                className={classes.copy}
                onPick={copyFrom}
              />
            )}
          </div>
          <VaultRows {...flow} vaults={vaults} rows={rows} />
        </div>
      )}
    </WizardForm>
  );
}

interface DecisionButtonProps
  extends Pick<GrantAccessProps, "state">,
    Pick<ButtonProps, "color" | "onClick"> {
  decision: GrantAccessContext["decision"];
  texts: [idle: string, loading: string, success: string];
}

function DecisionButton({
  state,
  decision,
  texts: [idle, loading, success],
  ...button
}: DecisionButtonProps) {
  const isChosen = state.context.decision === decision;
  const isDone = isChosen && (state.matches("transitionToNextMember") || state.matches("completed"));
  const isLoading = isChosen && !isDone && state.hasTag("pending");
  const icon = isDone ? <CheckIcon /> : isLoading && <CircularProgress size={13} aria-hidden />;
  return (
    <Button {...button} disabled={!state.matches("mainFlow")} rightIcon={icon}>
      {isDone ? success : isLoading ? loading : idle}
    </Button>
  );
}
