/*
 * Holds the screens that the set-up dialogs show one at a time. They keep no state of their own:
 * devices, set-up progress and username come from the store, while the buttons call back to the
 * dialog, which owns the steps and the requests. The last screen does a little more, as it also
 * reports the click and opens the public profile.
 */
import { useSelector } from "react-redux";
import { keyloomUsernameSelector } from "#shared/state/keyloom.ts";
import { combinedKeyloomDataSelector, keyloomDevicesSelector } from "#shared/state/keyloom-devices.ts";
import { getKeyloomProfileLink } from "#shared/state/vault-keyloom-profiles.ts";
import { Button, CircularProgress } from "../../kit/index.ts";
import { WarnAboutKeyloomDeviceCount } from "../devices/device-count-warning.tsx";
import { KeyloomDeviceList } from "../devices/device-list.tsx";
import { openKeyloomProfile, useKeyloomSite } from "../keyloom-links.ts";
import { KeyloomDialog, waitingButtonProps } from "../parts/keyloom-dialog.tsx";
import { FailureEmblem, FingerprintEmblem, KeyloomLogo } from "../parts/keyloom-icons.tsx";
import { AddFIDO2KeyButton } from "../security-keys/add-fido2-key-button.tsx";
import { useKeyloomAnalytics } from "../use-keyloom-analytics.ts";

interface SettingUpKeyloomProps {
  onLater: () => void;
  onContinue: () => void;
  /**
   * Without it the list has no button for adding a security key. The first wizard passes it, the
   * dialog for a further device doesn't.
   */
  onAddFIDO2Device?: () => void;
}

/** Lists the devices until each has its passkeys. */
export function SettingUpKeyloom({ onLater, onContinue, onAddFIDO2Device }: SettingUpKeyloomProps) {
  const { devices, setupState } = useSelector(combinedKeyloomDataSelector);
  // The two flags govern the buttons separately: "Finish later" appears only with
  // `ableToCompleteLater`, while the main button is always there but stays disabled until
  // `ableToCompleteNow`. `state` decides its label, and hides the list while it is "idle". The
  // hint about other devices needs at least two devices.
  const { state, ableToCompleteNow, ableToCompleteLater } = setupState;
  const isWaiting = state === "waiting-other-devices";
  return (
    <KeyloomDialog
      icon={<KeyloomLogo />}
      title="Passkeys generation"
      text={devices.length > 1 && !ableToCompleteNow && "Open Vellmar on other devices or log out."}
      end={
        <>
          {ableToCompleteLater && <Button onClick={onLater}>Finish later</Button>}
          <Button
            color="accent"
            autoFocus
            disabled={!ableToCompleteNow}
            {...(isWaiting && waitingButtonProps)}
            onClick={onContinue}
          >
            {isWaiting ? "Waiting" : "Continue"}
          </Button>
        </>
      }
    >
      {state !== "idle" && (
        <KeyloomDeviceList
          hasActions
          keyloomDevices={devices}
          listEndAdornment={onAddFIDO2Device && <AddFIDO2KeyButton onClick={onAddFIDO2Device} />}
        />
      )}
      <WarnAboutKeyloomDeviceCount maxWidth={520} />
    </KeyloomDialog>
  );
}

/**
 * Neither button sends a request from here. The answer is kept by `SetupCompletion`, which changes
 * the default type only after a yes.
 */
export function KeyloomAskBiometricsScreen({
  onUse,
  onDoNotUse,
}: {
  onUse: () => void;
  onDoNotUse: () => void;
}) {
  // The `useSelector` call inside the markup is a hook like any other, so no early return may be
  // put before it.
  return (
    <KeyloomDialog
      icon={<FingerprintEmblem />}
      title="Use biometric by default?"
      text={
        <>
          Requires <b>OpenSSH 8.4+</b> and <b>ECDSA-SK</b> support.
        </>
      }
      end={
        <>
          <Button variant="ghost" onClick={onDoNotUse}>
            Don't use Biometrics confirmation
          </Button>
          <Button color="accent" onClick={onUse}>
            Use Biometrics
          </Button>
        </>
      }
    >
      <KeyloomDeviceList showBiometricStatus keyloomDevices={useSelector(keyloomDevicesSelector)} />
    </KeyloomDialog>
  );
}

/**
 * Offers no way on or back, since its only button is disabled. The dialog replaces it when the
 * requests have settled.
 */
export function KeyloomCreatingScreen() {
  return (
    <KeyloomDialog
      icon={
        <CircularProgress
          size={64}
          thickness={3}
          style={{ color: "var(--keyloom-color-purple)" }}
          aria-hidden
        />
      }
      title="Creating Keyloom..."
      text="Setting up your Keyloom. This may take a few moments."
      end={
        <Button color="accent" disabled>
          Continue
        </Button>
      }
    />
  );
}

/**
 * Serves two failures, that of the CA key and that of the completion, so its words name neither.
 * What is tried again is up to the caller.
 */
export function KeyloomCreationFailedScreen({
  onTryAgain,
  onLater,
}: {
  onTryAgain: () => void;
  onLater: () => void;
}) {
  return (
    <KeyloomDialog
      icon={<FailureEmblem />}
      title="Couldn't create Keyloom"
      text="Something went wrong. Please check your connection and try again, or complete it later."
      end={
        <>
          <Button onClick={onLater}>Finish later</Button>
          <Button color="accent" onClick={onTryAgain}>
            Try again
          </Button>
        </>
      }
    />
  );
}

export function KeyloomReadyScreen({
  isKeyloomSetupCompleted,
  onDone,
}: {
  /**
   * Left out, it counts as false, and the title is then the one for a new identity.
   */
  isKeyloomSetupCompleted?: boolean;
  /**
   * Called by both buttons, so going to the profile ends the dialog too.
   */
  onDone: () => void;
}) {
  const { sendKeyloomPublicProfileButtonPressed } = useKeyloomAnalytics();
  const username = useSelector(keyloomUsernameSelector);
  const site = useKeyloomSite();
  // The name can become empty while this screen is open, and there is then no profile to link to.
  // The check has to stay below the hooks, which must run in every render.
  if (!username) return null;
  const openProfile = () => {
    sendKeyloomPublicProfileButtonPressed();
    openKeyloomProfile(site, username);
    onDone();
  };
  // The button shows the profile's address without its scheme: the pattern removes the leading
  // word characters together with the `://` after them.
  return (
    <KeyloomDialog
      icon={<KeyloomLogo />}
      title={
        isKeyloomSetupCompleted ? "This device has been added to your Keyloom" : "Your Keyloom is ready!"
      }
      text="Go to your public profile to integrate Keyloom to your servers."
      start={
        <Button variant="ghost" onClick={onDone}>
          Done
        </Button>
      }
      end={
        <Button color="accent" onClick={openProfile}>
          Go to {getKeyloomProfileLink(site, username).replace(/^\w+:\/\//, "")}
        </Button>
      }
    />
  );
}
