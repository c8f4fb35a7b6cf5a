/*
 * Shows which of the user's devices are signed in and invites them to add a phone. The list of
 * mobile devices in the welcome machine's context drives the whole step: while it is empty, a
 * waiting section with a QR code is shown and the main button is disabled. Once a device appears
 * there, its row replaces the waiting section and the button can be pressed. The local parts share
 * one row layout.
 */
import { QRCodeSVG } from "qrcode.react";
import type { ReactNode } from "react";
import { useSelector } from "react-redux";
import type { UserDevice } from "#shared/actions/account.ts";
import { currentDeviceSelector } from "#shared/state/user.ts";
import { redirectToAppStore, redirectToGoogleStore } from "../../base/desktop/external-links.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { IconContainer } from "../../kit/layout/small-frames.tsx";
import { Checkbox } from "../../kit/selectors/checkbox.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { DeviceIcon } from "../../sign-in/parts/device-icon.tsx";
import { Link, Note, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { useCloudServiceAddress } from "../../sign-in/use-cloud-service-address.ts";
import { useOutsideServices } from "../../sign-in/use-outside-services.ts";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";

/**
 * The description disappears in very low windows, which leaves the height to the device rows and
 * the QR code.
 */
const useStyles = defineStyles()({
  section: {
    padding: "0 15px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--welcome-surface-high)",
    color: "var(--text-secondary)",
  },
  active: { color: "var(--text-primary)" },
  row: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    height: 50,
    "& .MuiCheckbox-root": { padding: 0, color: "inherit" },
  },
  download: {
    display: "flex",
    alignItems: "center",
    gap: 15,
    padding: "15px 0",
    borderTop: "1px solid var(--border-light)",
  },
  code: { flexShrink: 0, borderRadius: "var(--corner-radius-small-medium)" },
  description: { "@media (max-height: 530px)": { display: "none" } },
});

export function OtherPlatforms() {
  const { context, send } = useWelcomeFlowActor();
  const { mobileDevices } = context;
  const hasMobileDevices = mobileDevices.length > 0;
  const currentDevice = useSelector(currentDeviceSelector);
  // Shared by the main button and the link for doing it later, so the machine gets the same event
  // with or without a phone.
  const goOn = () => send({ type: "CONTINUE" });
  // The button's key changes from "false" to "true" when the first mobile device arrives. React
  // then mounts a new button, and its autoFocus takes effect; on a button that stayed mounted it
  // would do nothing. Until then the focus goes to the link.
  return (
    <Step
      title="Install the mobile app"
      description={
        <span className={useStyles().classes.description}>
          Sync your vault across devices and connect from anywhere.
        </span>
      }
      onSubmit={goOn}
    >
      {currentDevice && <DeviceSection device={currentDevice} isActive={hasMobileDevices} />}
      {mobileDevices.map((device) => (
        <DeviceSection key={device.id} device={device} isActive />
      ))}
      {!hasMobileDevices && <WaitingSection />}
      <SubmitButton key={String(hasMobileDevices)} autoFocus={hasMobileDevices} disabled={!hasMobileDevices}>
        Next
      </SubmitButton>
      {!hasMobileDevices && (
        <Note>
          <Link color="regular" autoFocus onClick={goOn}>
            Do it later
          </Link>
        </Note>
      )}
    </Step>
  );
}

/**
 * The children take the end of the row, after the name, which fills the free width and is cut off
 * when too long.
 */
function DeviceRow({ type, name, children }: { type: string; name: string; children: ReactNode }) {
  return (
    <div className={useStyles().classes.row}>
      <IconContainer size={30}>
        <DeviceIcon deviceType={type} width={20} height={20} />
      </IconContainer>
      <Typography flex ellipsis>
        {name}
      </Typography>
      {children}
    </div>
  );
}

/**
 * The checkbox is a mere sign that the device is signed in and can't be changed. The current
 * device stays dimmed until a mobile one has joined it.
 */
function DeviceSection({ device, isActive }: { device: UserDevice; isActive: boolean }) {
  const { classes, cx } = useStyles();
  return (
    <div className={cx(classes.section, isActive && classes.active)}>
      <DeviceRow type={device.mobile_type} name={device.name}>
        <Checkbox checked disabled />
      </DeviceRow>
    </div>
  );
}

function WaitingSection() {
  const { classes } = useStyles();
  // An empty page leads to the note, an undefined one to the waiting row without a QR code, and
  // any other to the code itself. The address hook below must stay on the left of its condition:
  // on the right, an empty page would skip it and change the order of hooks between renders.
  const page = useOutsideServices()?.mobileAppPage;
  // No phone reaches a service that listens on this computer only.
  if (useCloudServiceAddress() === "" || page === "") return <Note>This service offers no mobile app.</Note>;
  return (
    <div className={classes.section}>
      <DeviceRow type="iPhone" name="Waiting for login...">
        <CircularProgress size={14} />
      </DeviceRow>
      <div className={classes.download}>
        {page && (
          <>
            <QRCodeSVG value={page} size={98} level="L" marginSize={4} className={classes.code} />
            <Typography>
              Scan the QR code with your phone to install the Vellmar app. Or get it through the{" "}
              <Link onClick={redirectToAppStore}>AppStore</Link> or{" "}
              <Link onClick={redirectToGoogleStore}>Google Play.</Link>
            </Typography>
          </>
        )}
      </div>
    </div>
  );
}
