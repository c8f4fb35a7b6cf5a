import { assign, fromPromise, type SnapshotFrom, setup } from "xstate";
import type { AnalyticsProperties } from "#shared/actions/analytics.ts";
import type { AccessAnswer, MemberRole, TeamMemberRecord } from "#shared/cloud/team.ts";
import type { Failure } from "#shared/failure.ts";
import { err, type Result } from "#shared/result.ts";
import type { CopiedPermission, NewVaultRequest, VaultRequest } from "./vault-choices.ts";

export type WaitingMember = Pick<TeamMemberRecord, "user_id" | "email" | "full_name" | "role">;
type AccessOutcome = Result<AccessAnswer, Failure>;

interface GrantAccessInput {
  firstUserId: number | undefined;
  members: readonly WaitingMember[];
  isEnterprise: boolean;
}

export interface GrantAccessContext {
  skipIntroScreen: boolean;
  isEnterprise: boolean;
  /** Their role is the one chosen for the default vault. */
  currentMember: WaitingMember;
  currentGrantStep: number;
  totalGrantSteps: number;
  updateVaultRequests: VaultRequest[];
  newVaultRequests: NewVaultRequest[];
  nextMembers: WaitingMember[];
  /** What the owner has last answered to the current member. */
  decision: "grant" | "decline" | undefined;
}

type GrantAccessEvent =
  | { type: "GO_TO_MAIN_FLOW"; data?: WaitingMember }
  | { type: "UPDATE_DEFAULT_VAULT_ROLE"; data: MemberRole }
  | { type: "UPDATE_CUSTOM_VAULT_MEMBERS_REQUESTS"; data: VaultRequest[] }
  | { type: "UPDATE_NEW_VAULT_REQUESTS"; data: NewVaultRequest[] }
  | { type: "COPY_DATA_FROM_OTHER_MEMBER"; data: CopiedPermission[] }
  | { type: "CONFIRM_ACTION" | "REJECT_MEMBER_ACCESS" | "BACK" | "CLOSE_DIALOG" };

const NOBODY: WaitingMember = { user_id: 0, email: "", full_name: "", role: "Editor" };

const notProvided = fromPromise<AccessOutcome, GrantAccessContext>(async () => err(new Error()));

type Done = { event: { output: AccessOutcome } };
const isNetworkErrorResult = ({ event: { output } }: Done) =>
  !output.ok && output.error.message.startsWith("Network error");
const isErrorResult = ({ event }: Done) => !event.output.ok;
const stillWaiting = ({ event: { output } }: Done) =>
  output.ok ? output.value.members_with_pending_grant_access : [];
const toNextMember = {
  guard: (done: Done) => stillWaiting(done).length > 0,
  target: "transitionToNextMember",
  actions: { type: "setNextMembers", params: stillWaiting },
} as const;

const report = (name: string, propertiesOf: (context: GrantAccessContext) => AnalyticsProperties) =>
  ({
    type: "report",
    params: ({ context }: { context: GrantAccessContext }) => ({ name, properties: propertiesOf(context) }),
  }) as const;

export const describeMember = (context: GrantAccessContext) => ({
  teamJoinedMembers: context.totalGrantSteps,
  memberPosition: context.currentGrantStep,
  teamMemberID: context.currentMember.email,
});
const describeRun = ({ totalGrantSteps }: GrantAccessContext) => ({ teamJoinedMembers: totalGrantSteps });
const describeChoices = (context: GrantAccessContext) => ({
  teamMemberID: context.currentMember.email,
  numberOfAccessibleVaults: context.updateVaultRequests.length + context.newVaultRequests.length + 1,
});

/** Leads a team's owner through the members who wait for the vaults' keys, one after the other. */
export const grantAccessFlow = setup({
  types: { input: {} as GrantAccessInput, context: {} as GrantAccessContext, events: {} as GrantAccessEvent },
  actors: { grantAccessToMember: notProvided, rejectMemberAccess: notProvided },
  actions: {
    report: (_, _event: { name: string; properties: AnalyticsProperties }) => {},
    onDismiss: () => {},
    onSuccess: () => {},
    setNextMembers: assign((_, nextMembers: WaitingMember[]) => ({ nextMembers })),
  },
  delays: {
    copyingPermissionsFromTimer: 500,
    transitionToNextMemberTimer: 1000,
    successTransitionTimer: 3000,
  },
}).createMachine({
  context: ({ input: { firstUserId, members, isEnterprise } }) => ({
    // With nobody waiting there is no member to show; the empty list closes the dialog.
    skipIntroScreen: firstUserId !== undefined && members.length > 0,
    isEnterprise,
    currentMember: members.find(({ user_id }) => user_id === firstUserId) ?? members[0] ?? NOBODY,
    currentGrantStep: 1,
    totalGrantSteps: members.length,
    updateVaultRequests: [],
    newVaultRequests: [],
    nextMembers: [],
    decision: undefined,
  }),
  initial: "startFlow",
  on: {
    UPDATE_CUSTOM_VAULT_MEMBERS_REQUESTS: {
      actions: assign({ updateVaultRequests: ({ event }) => event.data }),
    },
  },
  states: {
    startFlow: {
      always: [
        {
          guard: ({ context }) => context.skipIntroScreen,
          target: "mainFlow",
          actions: report("grantVaultPermissionsScreenOpened", describeMember),
        },
        { target: "introScreen", actions: report("groupGrantVaultPermissionsScreenOpened", describeRun) },
      ],
    },
    introScreen: {
      on: {
        CLOSE_DIALOG: { actions: "onDismiss" },
        GO_TO_MAIN_FLOW: {
          target: "mainFlow",
          actions: [
            assign({ currentMember: ({ context, event }) => event.data ?? context.currentMember }),
            report("grantVaultPermissionsScreenOpened", describeMember),
          ],
        },
      },
    },
    mainFlow: {
      on: {
        UPDATE_DEFAULT_VAULT_ROLE: {
          actions: assign({
            currentMember: ({ context, event }) => ({ ...context.currentMember, role: event.data }),
          }),
        },
        UPDATE_NEW_VAULT_REQUESTS: { actions: assign({ newVaultRequests: ({ event }) => event.data }) },
        COPY_DATA_FROM_OTHER_MEMBER: {
          target: "copyingPermissionsFromOtherMember",
          actions: assign(({ context: { currentMember }, event: { data } }) => ({
            currentMember: {
              ...currentMember,
              role: data.find(({ isDefault }) => isDefault)?.role ?? currentMember.role,
            },
            updateVaultRequests: data
              .filter(({ isDefault }) => !isDefault)
              .map(({ vaultId, role }) => ({ id: vaultId, role })),
          })),
        },
        CONFIRM_ACTION: "grantingAccess",
        REJECT_MEMBER_ACCESS: "rejectingMember",
        CLOSE_DIALOG: { actions: "onDismiss" },
      },
    },
    copyingPermissionsFromOtherMember: { after: { copyingPermissionsFromTimer: "mainFlow" } },
    grantingAccess: {
      tags: "pending",
      entry: [
        assign({ decision: "grant" }),
        report("confirmAccessButtonPressed", ({ currentMember }) => ({
          confirmAccessButtonLocation: "Grant Vault Permissions Screen",
          teamMemberID: currentMember.email,
        })),
      ],
      invoke: {
        src: "grantAccessToMember",
        input: ({ context }) => context,
        onDone: [
          { guard: isNetworkErrorResult, target: "networkErrorWhenGranting" },
          { guard: isErrorResult, target: "genericError" },
          { ...toNextMember, actions: [toNextMember.actions, report("accessGranted", describeChoices)] },
          {
            guard: ({ context }) => !context.isEnterprise,
            target: "successScreen",
            actions: report("accessGranted", describeChoices),
          },
          { target: "completed", actions: report("accessGranted", describeChoices) },
        ],
        onError: "genericError",
      },
    },
    rejectingMember: {
      tags: "pending",
      entry: [assign({ decision: "decline" }), report("declineAccessButtonPressed", describeChoices)],
      invoke: {
        src: "rejectMemberAccess",
        input: ({ context }) => context,
        onDone: [
          { guard: isNetworkErrorResult, target: "networkErrorWhenRejecting" },
          { guard: isErrorResult, target: "genericError" },
          toNextMember,
          { target: "completed" },
        ],
        onError: "genericError",
      },
    },
    transitionToNextMember: {
      tags: "pending",
      after: {
        transitionToNextMemberTimer: {
          target: "mainFlow",
          actions: [
            assign(({ context: { nextMembers, currentGrantStep } }) => ({
              currentMember: nextMembers[0],
              currentGrantStep: currentGrantStep + 1,
              totalGrantSteps: currentGrantStep + nextMembers.length,
              updateVaultRequests: [],
              newVaultRequests: [],
              decision: undefined,
            })),
            report("grantVaultPermissionsScreenOpened", describeMember),
          ],
        },
      },
    },
    networkErrorWhenGranting: {
      tags: "errorNotification",
      on: { BACK: "mainFlow", CONFIRM_ACTION: "grantingAccess" },
    },
    networkErrorWhenRejecting: {
      tags: "errorNotification",
      on: { BACK: "mainFlow", CONFIRM_ACTION: "rejectingMember" },
    },
    genericError: { tags: "errorNotification", on: { CLOSE_DIALOG: "failed" } },
    successScreen: {
      entry: report("vaultPermissionsSuccessScreenOpened", describeRun),
      after: { successTransitionTimer: "completed" },
      on: { CLOSE_DIALOG: "completed" },
    },
    failed: { type: "final", entry: "onDismiss" },
    completed: { type: "final", entry: "onSuccess" },
  },
});

/** What every screen of the flow gets. */
export interface GrantAccessProps {
  state: SnapshotFrom<typeof grantAccessFlow>;
  send(event: GrantAccessEvent): void;
}
