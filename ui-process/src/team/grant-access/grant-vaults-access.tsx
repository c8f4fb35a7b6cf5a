import { useMachine } from "@xstate/react";
import { useEffect } from "react";
import { useSelector, useStore } from "react-redux";
import { fromPromise } from "xstate";
import { analytics } from "#shared/actions/analytics.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { grantAccessToVaults, rejectAccessToVaults } from "#shared/actions/team.ts";
import {
  closeAllGrantAccessDialogs,
  forgetMembersSetAside,
  hideGrantAccessDialog,
  membersWithoutAccessSelector,
} from "#shared/state/grant-access.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isEnterprisePlanSelector, isTeamOwnerSelector } from "#shared/state/user.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useFadeIn } from "../../kit/index.ts";
import { GenericError, NetworkError } from "../../sign-in/flow-errors.tsx";
import { DoneScreen, Screens, useKeptOpen, WizardFrame } from "../parts/wizard.tsx";
import { grantAccessFlow } from "./grant-access-flow.ts";
import { grantAccessVaultsSelector } from "./grant-access-vaults.ts";
import { MemberScreen } from "./member-screen.tsx";
import { buildGrant } from "./vault-choices.ts";
import { WaitingMembersScreen } from "./waiting-members-screen.tsx";

/** Where the owner hands the vaults' keys to new members; with `firstUserId` it begins at that member. */
export function GrantVaultsAccess({ firstUserId, ...dialog }: DialogProps & { firstUserId?: number }) {
  const { dispatch, getState } = useStore<RootState>();
  const runner = useWorkflows();
  const members = useSelector(membersWithoutAccessSelector);
  const isEnterprise = useSelector(isEnterprisePlanSelector);
  const isOwner = useSelector(isTeamOwnerSelector);

  const [state, send] = useMachine(
    grantAccessFlow.provide({
      actors: {
        grantAccessToMember: fromPromise(({ input }) =>
          dispatchRequest(
            runner,
            grantAccessToVaults,
            buildGrant(input, grantAccessVaultsSelector(getState())),
          ),
        ),
        rejectMemberAccess: fromPromise(({ input: { currentMember } }) =>
          dispatchRequest(runner, rejectAccessToVaults, { user_id: currentMember.user_id }),
        ),
      },
      actions: {
        report: (_, { name, properties }) => void dispatch(analytics(name, properties)),
        onDismiss() {
          // The waiting members are set aside after a failure, too, or the dialog would come back at once.
          dispatch(hideGrantAccessDialog(membersWithoutAccessSelector(getState())));
          dialog.closeDialog();
        },
        onSuccess() {
          dispatch(closeAllGrantAccessDialogs());
          dispatch(forgetMembersSetAside());
        },
      },
    }),
    { input: { firstUserId, members, isEnterprise } },
  );

  useKeptOpen(state.hasTag("pending"));

  const isPointless = !isOwner || (state.matches("introScreen") && members.length === 0);
  useEffect(() => {
    if (isPointless) dialog.closeDialog();
  }, [isPointless]);

  const close = () => send({ type: "CLOSE_DIALOG" });
  const screens = {
    members: <WaitingMembersScreen {...{ state, send, members }} />,
    member: <MemberScreen key={state.context.currentMember.user_id} {...{ state, send }} />,
    genericError: <GenericError onClose={close} />,
    networkError: (
      <NetworkError
        onTryAgain={() => send({ type: "CONFIRM_ACTION" })}
        onBack={() => send({ type: "BACK" })}
      />
    ),
    success: (
      <DoneScreen
        title="Access granted"
        description="Your team members can now connect with just one click."
        onDone={close}
      />
    ),
  };
  const currentScreen = (): keyof typeof screens => {
    if (state.matches("introScreen")) return "members";
    if (state.matches("genericError") || state.matches("failed")) return "genericError";
    if (state.hasTag("errorNotification")) return "networkError";
    const hasSucceeded = state.matches("successScreen") || (state.matches("completed") && !isEnterprise);
    return hasSucceeded ? "success" : "member";
  };
  return (
    <WizardFrame label="Grant vault access" style={useFadeIn(dialog)}>
      <Screens current={currentScreen()} screens={screens} />
    </WizardFrame>
  );
}
