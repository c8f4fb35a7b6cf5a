/*
 * Holds the two views shown before the details can be: one invites the user to begin, the other to
 * complete a set-up that was postponed. Both follow the same path on a press, sending the usage
 * event first and then opening a dialog. Neither waits for the dialog's answer, since the settings
 * page picks the next view from the store. They share the column layout and the "Learn more"
 * sentence.
 */
import { useSelector } from "react-redux";
import { combinedKeyloomDataSelector } from "#shared/state/keyloom-devices.ts";
import { Button, defineStyles, ExternalLinkIcon, InlineButton } from "../../kit/index.ts";
import { WarnAboutKeyloomDeviceCount } from "../devices/device-count-warning.tsx";
import { KeyloomDeviceList } from "../devices/device-list.tsx";
import { openKeyloomLandingPage, useKeyloomSite } from "../keyloom-links.ts";
import { KeyloomHeading } from "../parts/keyloom-heading.tsx";
import { DeviceBoundIcon, FingerprintIcon, KeyloomLogo, NotSharedIcon } from "../parts/keyloom-icons.tsx";
import { KeyloomLinkWithUsernamePreview } from "../parts/link-preview.tsx";
import { useKeyloomAnalytics } from "../use-keyloom-analytics.ts";
import { useKeyloomDialogs } from "./use-keyloom-dialogs.ts";

/**
 * `text` doubles as the React key, so the texts must differ from each other. `Icon` is capitalised
 * because JSX would treat a lower-case name as an HTML tag.
 */
const virtues = [
  { text: "Device-bound", Icon: DeviceBoundIcon },
  { text: "No private keys sharing", Icon: NotSharedIcon },
  { text: "Biometric-protected", Icon: FingerprintIcon },
];

/**
 * The two views share `view` and set their own maximum width inline, 520 or 580 pixels; the
 * automatic margin then centres the column.
 */
const useStyles = defineStyles()({
  view: {
    display: "flex",
    flexDirection: "column",
    alignItems: "center",
    gap: 25,
    width: "100%",
    margin: "auto",
  },
  chips: { display: "flex", flexWrap: "wrap", justifyContent: "center", gap: 8 },
  chip: {
    display: "flex",
    alignItems: "center",
    gap: 6,
    padding: "5px 12px",
    border: "1px solid var(--border-basic)",
    borderRadius: "var(--corner-radius-full)",
    color: "var(--text-secondary)",
    fontSize: 13,
  },
});

/** For a user without an identity. */
export function LandingView() {
  const { classes } = useStyles();
  const dialogs = useKeyloomDialogs();
  const { sendKeyloomSetupButtonPressed } = useKeyloomAnalytics();
  const setUp = () => {
    sendKeyloomSetupButtonPressed();
    // `void` drops the dialog's boolean on purpose: cancelled or not, there is nothing left to do
    // here.
    void dialogs.setUp();
  };
  return (
    <div className={classes.view} style={{ maxWidth: 520 }}>
      <KeyloomHeading
        icon={<KeyloomLogo />}
        title="Keyloom is passkeys for SSH"
        text={<WithLearnMore>Single place for public keys that act as a one distributed key.</WithLearnMore>}
      />
      <KeyloomLinkWithUsernamePreview />
      <div className={classes.chips}>
        {virtues.map(({ text, Icon }) => (
          <span key={text} className={classes.chip}>
            <Icon />
            {text}
          </span>
        ))}
      </div>
      <Button color="accent" onClick={setUp}>
        Set up Keyloom
      </Button>
    </div>
  );
}

/** For an identity whose set-up was put off. */
export function FinishView() {
  const { classes } = useStyles();
  const dialogs = useKeyloomDialogs();
  const { sendFinishKeyloomSetupButtonPressed } = useKeyloomAnalytics();
  // Read from the store rather than passed in, so the list, the advice and the button follow
  // changes to the devices while the view is open.
  const { devices, setupState, skPasskeysEnabled } = useSelector(combinedKeyloomDataSelector);
  const finish = () => {
    sendFinishKeyloomSetupButtonPressed();
    // `skPasskeysEnabled` becomes the dialog's `shouldAskAboutBiometrics`, so the question about
    // biometrics depends on it.
    void dialogs.completeSetup(skPasskeysEnabled);
  };
  // The advice about other devices needs at least one other: with a single device `text` is
  // `false`, with two the sentence appears. The button is left out until the store says the
  // postponed set-up can be completed, so the user may see the list alone at first.
  return (
    <div className={classes.view} style={{ maxWidth: 580 }}>
      <KeyloomHeading
        icon={<KeyloomLogo />}
        title="Finish Keyloom setup"
        text={
          devices.length > 1 && (
            <WithLearnMore>Open Vellmar on other devices or remove them to finish setup.</WithLearnMore>
          )
        }
      />
      <KeyloomDeviceList hasActions keyloomDevices={devices} />
      <WarnAboutKeyloomDeviceCount maxWidth={520} />
      {setupState.ableToCompletePostponedSetup && (
        <Button color="accent" onClick={finish}>
          Finish setup
        </Button>
      )}
    </div>
  );
}

/**
 * The explicit `{" "}` keeps a gap before the button, as JSX drops whitespace that contains a line
 * break.
 */
function WithLearnMore({ children }: { children: string }) {
  const site = useKeyloomSite();
  return (
    <>
      {children}{" "}
      <InlineButton color="accent" onClick={() => openKeyloomLandingPage(site)}>
        Learn more <ExternalLinkIcon width={10} height={10} />
      </InlineButton>
    </>
  );
}
