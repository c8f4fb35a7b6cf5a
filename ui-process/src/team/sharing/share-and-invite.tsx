/*
 * Runs the dialog that sets up a team and moves the given records into its vault. An imported
 * state machine decides which screen is due; this component supplies its asynchronous work and
 * side effects, and turns clicks into events for it. The machine's state value picks the screen,
 * and its context feeds the screens with the setup so far, the refused invites or the failure.
 * Closing goes through the machine too, which calls back into the dialog.
 */
import { useMachine } from "@xstate/react";
import { useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import { fromPromise } from "xstate";
import { analytics } from "#shared/actions/analytics.ts";
import { closeAllDialogsByName } from "#shared/actions/dialogs.ts";
import { isTeamSelector, isUserAuthorizedSelector } from "#shared/state/user.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { TeamEmblem } from "../../kit/icons/emblems.tsx";
import { Button, CloseAndBackDialogSection, pluralize, useFadeIn } from "../../kit/index.ts";
import { SuccessStep } from "../../sign-in/create-account/wizard-steps.tsx";
import { AuthorizationForm } from "../../sign-in/form/authorization-form.tsx";
import { RefusedInvitesScreen } from "../invites/refused-invites-screen.tsx";
import { inviteToNewTeam } from "../invites/send-invites.ts";
import { OopsErrorScreen } from "../parts/oops-error-screen.tsx";
import { DoneScreen, LoadingScreen, Screens, WizardFrame, WizardScreen } from "../parts/wizard.tsx";
import { SHARE_AND_INVITE_DIALOG, type ShareWish } from "../use-collaborate-item.tsx";
import { moveToTeamVault } from "./move-to-team-vault.ts";
import { shareAndInviteFlow } from "./share-and-invite-flow.ts";
import { ShareAndInviteScreen } from "./share-and-invite-screen.tsx";

/** Sets a team up for the records that the user wants to share. */
export function ShareAndInvite({
  entitiesToShare,
  hasSharingSelector = true,
  entryPointForAnalytics: openedFrom,
  ...dialog
}: DialogProps & ShareWish) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const fade = useFadeIn(dialog);
  // The wish holds its records in several arrays. Arrays of 2 and 1 records become one list of 3,
  // which serves both the move and the item count in the texts.
  const entities = Object.values(entitiesToShare).flat();
  const [state, send] = useMachine(
    shareAndInviteFlow.provide({
      actors: {
        createTeamAndShareData: fromPromise(async ({ input: { invites, credentialsMode } }) => {
          // The order matters on failure: if this call rejects, no record has been moved, while a
          // failing move comes after the invites were handled. Refused invites don't reject. They
          // are returned as the actor's output, and the move goes ahead despite them.
          const refused = await inviteToNewTeam(runner, invites);
          await moveToTeamVault(runner, entities, credentialsMode);
          return refused;
        }),
      },
      actions: {
        // The entry point is added here, so each reported step also tells where the dialog was
        // opened from.
        reportStep: (_, createTeamWizardStep) =>
          void dispatch(analytics("createTeamWizardViewOpened", { createTeamWizardStep, openedFrom })),
        onDismiss: () => dialog.closeDialog(),
        // This closes dialogs by name, whereas onDismiss closes just this one.
        onCloseAllRelatedDialogs: () => void dispatch(closeAllDialogsByName(SHARE_AND_INVITE_DIALOG)),
      },
    }),
    { input: { flowType: useSelector(isUserAuthorizedSelector) ? "authorized" : "signUp" } },
  );
  const close = () => send({ type: "CLOSE_DIALOG" });
  // Meanwhile the user may have signed in elsewhere, to an account that has a team.
  const isOvertaken =
    useSelector(isTeamSelector) && (state.value === "introScreen" || state.value === "authorizationFlow");
  // An event must not be sent while rendering, hence the effect. It depends on the boolean alone,
  // so it acts when that turns true and not on each render. A team that appears in a later state,
  // such as submittingData, leaves the dialog open.
  useEffect(() => {
    if (isOvertaken) close();
  }, [isOvertaken]);
  const closeAll = () => send({ type: "CLOSE_ALL_RELATED_DIALOGS" });
  // Serves both a finished sign-up and the way back from an error. The setup screen reads its
  // initial values when it mounts, so it starts from the setup in the machine's context.
  const toMainScreen = () => send({ type: "GO_TO_SHARE_AND_INVITE_FLOW" });
  const items = `${entities.length} ${pluralize("item", entities.length)}`;

  // This return has to stay below the hooks, since React needs the same hooks to run on each
  // render. The step is drawn without the wizard frame and its fade.
  if (state.value === "authorizationSuccessScreen") {
    return <SuccessStep type="sign-up" variant="shareAndInvite" onComplete={closeAll} />;
  }
  // The keys of the screens are state names of the machine, so a new state needs an entry here.
  // Submitting sends the entered setup along, while a retry sends the same event without data.
  // Signing up leads on to the setup screen, but logging in closes the related dialogs.
  return (
    <WizardFrame label="Set up your team" style={fade}>
      <Screens
        current={state.value}
        screens={{
          introScreen: (
            <IntroScreen onClose={close} onContinue={() => send({ type: "HANDLE_CONTINUE_BUTTON_CLICK" })} />
          ),
          authorizationFlow: (
            <AuthorizationForm
              flowVariant="shareAndInvite"
              defaultAuthorizationType="signup-welcome"
              from="Team Setup"
              actionDescription="Don't have account yet?"
              actionButtonText="Sign up"
              createAccountScreenType="Create Team"
              teamWizardEntryType={openedFrom}
              onBackButtonClick={() => send({ type: "GO_TO_INTRO_SCREEN" })}
              onSignedUp={toMainScreen}
              onLoggedIn={closeAll}
            />
          ),
          shareAndInvite: (
            <ShareAndInviteScreen
              title={`Move ${items} to the Team Vault`}
              initial={state.context}
              hasSharingSelector={hasSharingSelector}
              onCancel={close}
              onSubmit={(data) => send({ type: "SUBMIT_DATA", data })}
            />
          ),
          submittingData: <LoadingScreen />,
          refusedInvitesScreen: (
            <RefusedInvitesScreen
              refused={state.context.refused}
              onContinue={() => send({ type: "HANDLE_CONTINUE_BUTTON_CLICK" })}
            />
          ),
          errorScreen: (
            <OopsErrorScreen
              error={state.context.failure}
              onBack={toMainScreen}
              onRetry={() => send({ type: "SUBMIT_DATA" })}
            />
          ),
          sharingSuccessScreen: (
            <DoneScreen
              title="Team vault has been configured"
              description={`${items} ${entities.length === 1 ? "has" : "have"} been moved to the team vault successfully.`}
              onDone={closeAll}
            />
          ),
        }}
      />
    </WizardFrame>
  );
}

/**
 * The focused button lets the user continue with the Enter key at once. The close section gets no
 * back handler, as this is the first screen.
 */
function IntroScreen({ onClose, onContinue }: { onClose(): void; onContinue(): void }) {
  return (
    <>
      <WizardScreen
        picture={<TeamEmblem />}
        title="Work together in a team vault"
        description="Move hosts, snippets and keys to an encrypted vault that your team shares. Your teammates connect with one click and see every change within a moment."
        right={
          <Button color="accent" autoFocus onClick={() => onContinue()}>
            Continue
          </Button>
        }
      />
      <CloseAndBackDialogSection onClose={onClose} />
    </>
  );
}
