/*
 * Drives the wizard that leads from an introduction, through signing up if needed, to inviting
 * people and creating the team. The machine decides the order of the screens and keeps what was
 * entered; the creating, the reports and the closing are for whoever runs it to provide, and
 * without a provided actor a submission ends on the error screen. `flowType` steers the path
 * twice, on leaving the introduction and on choosing the success screen.
 */
import { assign, fromPromise, setup } from "xstate";
import type { Invite, RefusedInvite } from "#shared/actions/team.ts";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";

export interface TeamSetup {
  credentialsMode: CredentialsMode | null;
  invites: Invite[];
}

/** Whether the user was signed in when the wizard opened; a sign-up inside it does not change that. */
type FlowInput = { flowType: "authorized" | "signUp" };

type FlowEvent =
  | { type: "SUBMIT_DATA"; data?: TeamSetup }
  | {
      /**
       * `CLOSE_DIALOG` is handled at the root and so works in each state, while
       * `CLOSE_ALL_RELATED_DIALOGS` is heard only during authorization and on the success screens.
       * Neither changes the state; they only run an action.
       */
      type:
        | "HANDLE_CONTINUE_BUTTON_CLICK"
        | "GO_TO_INTRO_SCREEN"
        | "GO_TO_SHARE_AND_INVITE_FLOW"
        | "CLOSE_ALL_RELATED_DIALOGS"
        | "CLOSE_DIALOG";
    };

const reportStep = (step: string) => ({ type: "reportStep", params: step }) as const;
const closeAll = { CLOSE_ALL_RELATED_DIALOGS: { actions: "onCloseAllRelatedDialogs" } } as const;

/**
 * Tried in order, so the guarded entry must come first: the second has no guard and would be taken
 * every time. Serves both a submission without refusals and the way on from the refused invites.
 */
const toSuccess = [
  { guard: "isUnauthorizedFlow", target: "authorizationSuccessScreen" },
  { target: "sharingSuccessScreen" },
] as const;

/** Takes a user without a team, and maybe without an account, to a team whose vault holds the chosen records. */
export const shareAndInviteFlow = setup({
  types: {
    input: {} as FlowInput,
    context: {} as FlowInput & TeamSetup & { failure?: unknown; refused: RefusedInvite[] },
    events: {} as FlowEvent,
  },
  actors: {
    createTeamAndShareData: fromPromise<RefusedInvite[], TeamSetup>(() =>
      Promise.reject(new Error("Not provided")),
    ),
  },
  actions: { reportStep: (_, _step: string) => {}, onDismiss: () => {}, onCloseAllRelatedDialogs: () => {} },
  guards: { isUnauthorizedFlow: ({ context }) => context.flowType === "signUp" },
}).createMachine({
  context: ({ input }) => ({ ...input, credentialsMode: null, invites: [], refused: [] }),
  initial: "introScreen",
  on: { CLOSE_DIALOG: { actions: "onDismiss" } },
  states: {
    introScreen: {
      on: {
        HANDLE_CONTINUE_BUTTON_CLICK: [
          { guard: "isUnauthorizedFlow", target: "authorizationFlow" },
          { target: "shareAndInvite" },
        ],
      },
    },
    authorizationFlow: {
      entry: reportStep("Create Account"),
      on: { ...closeAll, GO_TO_INTRO_SCREEN: "introScreen", GO_TO_SHARE_AND_INVITE_FLOW: "shareAndInvite" },
    },
    shareAndInvite: {
      entry: reportStep("Invite Members"),
      on: { SUBMIT_DATA: { target: "submittingData", actions: assign(({ event }) => event.data ?? {}) } },
    },
    submittingData: {
      invoke: {
        src: "createTeamAndShareData",
        // The whole context goes in, with the data stored by `SUBMIT_DATA`. From the error screen
        // the same event leads here without an `assign`, so a retry sends the stored data again
        // and ignores any data in the event.
        input: ({ context }) => context,
        onDone: [
          {
            // Refused invites do not make the submission fail: with 2 refused the machine stops at
            // their screen first, with none it goes straight on to a success screen.
            guard: ({ event }) => event.output.length > 0,
            target: "refusedInvitesScreen",
            actions: assign({ refused: ({ event }) => event.output }),
          },
          ...toSuccess,
        ],
        onError: { target: "errorScreen", actions: assign({ failure: ({ event }) => event.error }) },
      },
    },
    refusedInvitesScreen: { on: { HANDLE_CONTINUE_BUTTON_CLICK: toSuccess } },
    errorScreen: { on: { GO_TO_SHARE_AND_INVITE_FLOW: "shareAndInvite", SUBMIT_DATA: "submittingData" } },
    authorizationSuccessScreen: { entry: reportStep("Success"), on: closeAll },
    sharingSuccessScreen: { entry: reportStep("Success"), on: closeAll },
  },
});
