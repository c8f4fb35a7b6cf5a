/*
 * Runs the encryption migration wizard as a full-window dialog that can be open in several windows
 * at once. A state machine decides which step is current, and the steps receive its context, its
 * `send` and the request helpers through one props object. The windows share `submittingWindowId`
 * through the dialog's props in the store: a window that starts work writes its own id there,
 * which locks its own controls and covers the other windows until null is written again.
 */
import { useActor } from "@xstate/react";
import { useEffect } from "react";
import { useDispatch } from "react-redux";
import { refreshUserProfile } from "#shared/actions/account.ts";
import { updateDialogsByName } from "#shared/actions/dialogs.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import {
  type InAppMessage,
  MIGRATION_DIALOG,
  markAsSeen,
  removeInAppMessages,
} from "#shared/state/in-app-messages.ts";
import { accountFeatureToggles } from "#shared/state/user.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { windowId } from "../../base/window/window-identity.ts";
import { BackButton } from "../../kit/buttons/back-button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { useFadeIn } from "../../kit/layout/movements.tsx";
import { StepLayer } from "../../sign-in/parts/step.tsx";
import { useReport } from "../../sign-in/use-report.ts";
import { FullWindow } from "../full-window.tsx";
import { ForgotPassword } from "./forgot-password-step.tsx";
import { migrationToNewCryptoSystem } from "./migration-machine.ts";
import { AlreadyMigrated, EnterPassword, Setup, Success, UpdateDevices } from "./migration-steps.tsx";
import type { StepProps } from "./step-props.ts";

/**
 * The keys must equal the state names of the machine, because the render compares them with
 * `state.value`. A state without a key here would leave the window empty.
 */
const steps = {
  setup: Setup,
  updateDevices: UpdateDevices,
  enterPassword: EnterPassword,
  forgotPassword: ForgotPassword,
  alreadyMigrated: AlreadyMigrated,
  success: Success,
};

const useStyles = defineStyles()({
  back: { position: "absolute", top: 20, left: 20 },
  cover: {
    position: "absolute",
    inset: 0,
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    background: "color-mix(in srgb, var(--card-a) 80%, transparent)",
  },
});

interface ScreenProps extends DialogProps<void> {
  inAppMessage: InAppMessage;
  /** The window that is working, shared by all copies of the dialog. */
  submittingWindowId?: number | null;
}

/** Moves the account from the older encryption to the newer one. */
export function MigrateToNewCryptoSystemScreen({
  inAppMessage,
  submittingWindowId = null,
  ...props
}: ScreenProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const report = useReport();
  const [state, send] = useActor(
    migrationToNewCryptoSystem.provide({
      actions: {
        reportStep: (_, properties) => report("encryptionMigrationWizardViewOpened", properties),
        // Putting the wizard off marks the message as seen but keeps it, so the wizard can still
        // be opened from the notifications.
        onClose() {
          dispatch(markAsSeen.request(inAppMessage.id));
          props.closeDialog();
        },
        // Here the message is removed altogether, so the notifications stop offering a migration
        // that is already done.
        onCloseSuccess() {
          dispatch(removeInAppMessages.request([inAppMessage.id]));
          props.closeDialog();
        },
      },
    }),
  );
  const setSubmitting = (id: number | null) =>
    void dispatch(updateDialogsByName({ name: MIGRATION_DIALOG, props: { submittingWindowId: id } }));
  // After a reload of this page, nothing waits for its work any more.
  useEffect(() => {
    // Only this window's own id is cleared. Another window's id may stand for work that is still
    // going on, and clearing it would lift the covers too early.
    if (submittingWindowId === windowId()) setSubmitting(null);
  }, []);

  const isSubmitting = submittingWindowId !== null;
  // With id 1 submitting, window 1 has `isSubmitting` true and `isCovered` false, while in window
  // 2 both are true.
  const isCovered = isSubmitting && submittingWindowId !== windowId();
  const step: StepProps = {
    context: state.context,
    send,
    isSubmitting,
    ask: (family, payload) => dispatchRequest(runner, family, payload),
    // The id is written before the first request, so the other windows are covered during the
    // profile check too. A failure of the check or of the work passes on to the calling step,
    // which has to show it; the finally block uncovers the windows in either case.
    async unlessMigrated(work) {
      setSubmitting(windowId());
      try {
        const profile = await dispatchRequest(runner, refreshUserProfile, undefined);
        // The decision needs the profile just fetched, since the account may have been migrated on
        // another device in the meantime.
        if (accountFeatureToggles(profile).encryption_schema === "v5") send({ type: "ALREADY_MIGRATED" });
        else await work();
      } finally {
        setSubmitting(null);
      }
    },
  };
  // The back button follows the machine: it appears in states that have a BACK transition, so a
  // new step needs no change here. `inert` keeps both keyboard and pointer out of the covered
  // steps.
  return (
    <FullWindow label="Enable new encryption" style={useFadeIn(props)}>
      <div inert={isCovered}>
        {Object.entries(steps).map(([name, Step]) => (
          <StepLayer key={name} in={state.value === name}>
            <Step {...step} />
          </StepLayer>
        ))}
        {state.can({ type: "BACK" }) && (
          <BackButton
            hasLabel={false}
            size="large"
            color="regular"
            disabled={isSubmitting}
            className={classes.back}
            onClick={() => send({ type: "BACK" })}
          />
        )}
      </div>
      {isCovered && (
        <div className={classes.cover}>
          <CircularProgress size={32} aria-label="Another window is enabling the new encryption" />
        </div>
      )}
    </FullWindow>
  );
}
