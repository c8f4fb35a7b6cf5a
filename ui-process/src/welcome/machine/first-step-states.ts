/*
 * Defines the states a user passes through after signing up, from team details through vaults,
 * invitations, import, other devices and email settings to the success screen. On entry each step
 * runs `show`, which sets the screen, its dot and its image; events then write answers into
 * `context.onboardingData` by copying, never by changing the old object. `completingFlow` is built
 * apart, since the machine puts it beside the group of screens and not inside it. It reads the
 * gathered answers and runs the entries of `finalRequests` by index, with `finishedRequests` as
 * the cursor. A failure leads back to the last step with that cursor kept, so the order of
 * `finalRequests` matters.
 */
import { assign } from "xstate";
import { finalRequests } from "./final-requests.ts";
import {
  findRefusal,
  newInvite,
  noTeamInfo,
  type OnboardingData,
  type WelcomeContext,
} from "./welcome-context.ts";
import { failTo, goTo, show, showImage, type WelcomeSetup } from "./welcome-setup.ts";

/**
 * The merge is shallow: a nested object among the changes replaces the old one whole. Changes to a
 * single field of `teamInfo` or `emailUpdates` therefore go through the two helpers below, which
 * copy the other fields first.
 */
const answer = ({ onboardingData }: WelcomeContext, changes: Partial<OnboardingData>) => ({
  onboardingData: { ...onboardingData, ...changes },
});

const nameTeam = (context: WelcomeContext, changes: Partial<OnboardingData["teamInfo"]>) =>
  answer(context, { teamInfo: { ...context.onboardingData.teamInfo, ...changes } });

const subscribe = (context: WelcomeContext, changes: Partial<OnboardingData["emailUpdates"]>) =>
  answer(context, { emailUpdates: { ...context.onboardingData.emailUpdates, ...changes } });

/**
 * The prefix of the event type picks the operation, so an event name that starts with neither ADD_
 * nor REMOVE_ counts as a change. Rows are matched by id alone; two rows with equal text stay
 * distinct.
 */
function changeRows<Row extends { id: string }>(
  rows: Row[],
  { type, data: row }: { type: string; data: Row },
): Row[] {
  if (type.startsWith("ADD_")) return [...rows, row];
  // An id that is not in the list leaves the rows as they were; the same holds for a change below.
  if (type.startsWith("REMOVE_")) return rows.filter(({ id }) => id !== row.id);
  // The incoming row takes the old one's place, so the order on screen holds. With ids a, b, c, a
  // change of b gives a, new b, c.
  return rows.map((each) => (each.id === row.id ? row : each));
}

/**
 * Ties the row type to the list's name, so that a vault row cannot be passed to the invites or the
 * other way round.
 */
type RowEvent<List extends "vaults" | "invites"> = { type: string; data: OnboardingData[List][number] };

const changeVaults = ({ context, event }: { context: WelcomeContext; event: RowEvent<"vaults"> }) =>
  answer(context, { vaults: changeRows(context.onboardingData.vaults, event) });

const changeInvites = ({ context, event }: { context: WelcomeContext; event: RowEvent<"invites"> }) =>
  answer(context, { invites: changeRows(context.onboardingData.invites, event) });

/** The steps of a user who has just signed up. */
export function firstSteps({ createStateConfig: state }: WelcomeSetup) {
  // Sibling steps are targeted by plain name, but a state nested in `importData` or outside the
  // screens needs the "#id" form, so those ids must stay. The data of CONTINUE may be absent, and
  // spreading undefined then keeps the earlier `collaborationMode`. That mode also decides where
  // BACK leads from the import: to the invitations for a team, to the vaults for an individual.
  // Importing has inner states but a single `show`, so moving among them changes neither screen
  // nor dot.
  return {
    getPersonal: state({
      id: "getPersonal",
      entry: show("getPersonal"),
      on: {
        CHANGE_TEAM_NAME: {
          actions: assign(({ context, event }) => nameTeam(context, { teamName: event.data })),
        },
        CHANGE_OWNER_FIRST_NAME: {
          actions: assign(({ context, event }) => nameTeam(context, { ownerFirstName: event.data })),
        },
        CHANGE_OWNER_LAST_NAME: {
          actions: assign(({ context, event }) => nameTeam(context, { ownerLastName: event.data })),
        },
        CONTINUE: "vaultsStructure",
        SKIP_GET_PERSONAL_STEP: {
          target: "vaultsStructure",
          actions: assign(({ context }) => nameTeam(context, noTeamInfo)),
        },
      },
    }),
    vaultsStructure: state({
      id: "vaultsStructure",
      entry: show("vaultsStructure"),
      on: {
        CHANGE_VAULTS_STRUCTURE: {
          actions: assign(({ context, event }) => answer(context, { vaultsStructure: event.data })),
        },
        SET_VAULTS: { actions: assign(({ context, event }) => answer(context, { vaults: event.data })) },
        SET_SINGLE_VAULT_IMAGE: { actions: showImage("singleVault") },
        SET_MANY_VAULTS_IMAGE: { actions: showImage("manyVaults") },
        ADD_VAULT: { actions: assign(changeVaults) },
        CHANGE_VAULT: { actions: assign(changeVaults) },
        REMOVE_VAULT: { actions: assign(changeVaults) },
        CONTINUE: {
          target: "inviteMembers",
          actions: assign(({ context, event }) => answer(context, { ...event.data })),
        },
        WORK_ON_MY_OWN: {
          target: "importData",
          actions: assign(({ context }) => answer(context, { collaborationMode: "individual" })),
        },
        BACK: "getPersonal",
      },
    }),
    inviteMembers: state({
      id: "inviteMembers",
      entry: show("inviteMembers"),
      exit: "clearError",
      on: {
        ADD_INVITE: { actions: assign(changeInvites) },
        CHANGE_INVITE: { actions: ["clearError", assign(changeInvites)] },
        REMOVE_INVITE: { actions: assign(changeInvites) },
        CONTINUE: [
          {
            // A blank address is no refusal, so empty rows do not hold the user up. With "bob" and
            // "" the first row alone blocks the step.
            guard: ({ context }) => context.onboardingData.invites.some(findRefusal),
            actions: assign({
              // Keeps the first refusal in row order; the passing rows map to undefined and are
              // skipped. This branch has no target, so the step is not left and its exit action
              // cannot clear the error just set.
              error: ({ context }) => context.onboardingData.invites.map(findRefusal).find(Boolean),
            }),
          },
          { target: "importData" },
        ],
        SKIP_INVITATIONS_STEP: {
          target: "importData",
          actions: assign(({ context }) => answer(context, { invites: [newInvite()] })),
        },
        BACK: "vaultsStructure",
      },
    }),
    importData: state({
      entry: show("importFlow"),
      initial: "idle",
      states: {
        idle: {
          on: {
            GO_TO_MAIN_IMPORT_FLOW: "choosing",
            BACK: [{ guard: "isInTeam", target: "#inviteMembers" }, { target: "#vaultsStructure" }],
          },
        },
        choosing: { on: { START_IMPORT: "saving", BACK: "idle" } },
        // There is no way back from here: a second import of the same selection would double it.
        saving: { on: { STOP_IMPORT: "choosing" } },
      },
      on: { SKIP_IMPORT: "otherPlatforms", GO_TO_OTHER_PLATFORMS_SCREEN: "otherPlatforms" },
    }),
    otherPlatforms: state({
      entry: show("otherPlatforms"),
      invoke: { src: "pollMobileDevices" },
      on: {
        USER_MOBILE_DEVICES_FETCHED: {
          actions: assign(({ context, event: { data } }) => ({
            mobileDevices: data,
            uiState: {
              ...context.uiState,
              authorizationImage: data.length > 0 ? "otherPlatformsActive" : "otherPlatforms",
            },
          })),
        },
        CONTINUE: "emailUpdates",
        BACK: "importData",
      },
    }),
    emailUpdates: state({
      id: "emailUpdates",
      entry: show("emailUpdates"),
      on: {
        CHANGE_NEWSLETTER_UPDATES: {
          actions: assign(({ context, event }) => subscribe(context, { monthlyNewsletter: event.data })),
        },
        CHANGE_ACADEMY_UPDATES: {
          actions: assign(({ context, event }) => subscribe(context, { vellmarAcademy: event.data })),
        },
        CHANGE_VAULTS_UPDATES: {
          actions: assign(({ context, event }) => subscribe(context, { vaultsUpdate: event.data })),
        },
        CONTINUE: goTo("#completingFlow"),
        BACK: { target: "otherPlatforms", actions: ["clearOutcome", assign({ finishedRequests: 0 })] },
      },
    }),
    success: state({ id: "success", entry: show("success") }),
  };
}

/** Sends the final requests one after the other. */
export const completingFlow = ({ createStateConfig: state }: WelcomeSetup) =>
  state({
    id: "completingFlow",
    invoke: {
      src: "finalRequest",
      // The input is worked out at each entry, which is why `onDone` re-enters the state: the next
      // run then sees the raised count. The guard there compares before the count is raised. With
      // four requests, success at count 2 raises it to 3 and runs the last one, and success at 3
      // ends the flow.
      input: ({ context }) => context,
      onDone: [
        { guard: ({ context }) => context.finishedRequests === finalRequests.length - 1, target: "#success" },
        {
          target: "#completingFlow",
          reenter: true,
          actions: assign({ finishedRequests: ({ context }) => context.finishedRequests + 1 }),
        },
      ],
      onError: failTo("#emailUpdates"),
    },
  });
