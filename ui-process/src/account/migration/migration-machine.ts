/*
 * Describes the paths between the wizard's steps as an XState machine that makes no requests
 * itself. The steps do the work and then send an event; the machine moves on, keeps the lists of
 * outdated devices and members, and runs the actions that its host supplies. The two end states
 * accept nothing but CLOSE_SUCCESS, so there is no way back from them.
 */
import { assign, setup } from "xstate";

interface OutdatedDevice {
  id: number;
  name: string;
  /**
   * UpdateDevices sorts by this as text, so newest first holds for formats whose text order is
   * also time order, such as ISO 8601.
   */
  latest_activity: string;
}

interface OutdatedMember {
  email: string;
  user_id: number;
  full_name: string;
}

export interface MigrationContext {
  outdatedDevices: OutdatedDevice[];
  outdatedMembers: OutdatedMember[];
  /**
   * Set on entering updateDevices. It makes BACK from enterPassword return there; while it is
   * false, BACK leads to setup.
   */
  hasUpdateDevicesStep: boolean;
}

export type MigrationEvent =
  | {
      type:
        | "CONTINUE"
        | "BACK"
        | "CLOSE"
        | "CLOSE_SUCCESS"
        | "FORGOT_PASSWORD"
        | "ALREADY_MIGRATED"
        | "MIGRATION_SUCCESS";
    }
  | { type: "CONTINUE_WITH_DEVICES"; devices: OutdatedDevice[]; members: OutdatedMember[] };

/**
 * `as const` keeps "reportStep" a literal type, which the typed setup needs to match it to a
 * declared action. The argument is the name that gets reported, which can differ from the state's
 * name: setup reports "Landing".
 */
const opened = (step: string) => ({ type: "reportStep", params: { step } }) as const;

/** The steps of the wizard. Its screen provides the three actions. */
export const migrationToNewCryptoSystem = setup({
  types: {} as { context: MigrationContext; events: MigrationEvent },
  actions: { reportStep(_, _step: { step: string }) {}, onClose() {}, onCloseSuccess() {} },
}).createMachine({
  id: "migrationToNewCryptoSystem",
  context: { outdatedDevices: [], outdatedMembers: [], hasUpdateDevicesStep: false },
  initial: "setup",
  states: {
    setup: {
      entry: opened("Landing"),
      on: {
        CONTINUE: "enterPassword",
        CONTINUE_WITH_DEVICES: {
          target: "updateDevices",
          actions: assign(({ event }) => ({
            outdatedDevices: event.devices,
            outdatedMembers: event.members,
          })),
        },
        ALREADY_MIGRATED: "alreadyMigrated",
        CLOSE: { actions: "onClose" },
      },
    },
    updateDevices: {
      entry: [assign({ hasUpdateDevicesStep: true }), opened("BeforeYouProceed")],
      on: { CONTINUE: "enterPassword", BACK: "setup" },
    },
    enterPassword: {
      entry: opened("EnterPassword"),
      on: {
        FORGOT_PASSWORD: "forgotPassword",
        ALREADY_MIGRATED: "alreadyMigrated",
        MIGRATION_SUCCESS: "success",
        BACK: [
          { guard: ({ context }) => context.hasUpdateDevicesStep, target: "updateDevices" },
          { target: "setup" },
        ],
      },
    },
    forgotPassword: {
      entry: opened("ForgotPassword"),
      on: { MIGRATION_SUCCESS: "success", ALREADY_MIGRATED: "alreadyMigrated", BACK: "enterPassword" },
    },
    alreadyMigrated: { on: { CLOSE_SUCCESS: { actions: "onCloseSuccess" } } },
    success: { entry: opened("Success"), on: { CLOSE_SUCCESS: { actions: "onCloseSuccess" } } },
  },
});
