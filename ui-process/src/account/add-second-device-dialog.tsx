import { mdiAndroid, mdiApple, mdiCellphone, mdiGooglePlay, mdiLinux, mdiMicrosoftWindows } from "@mdi/js";
import { QRCodeSVG } from "qrcode.react";
import { useState } from "react";
import { windowClipboard } from "../base/desktop/clipboard.ts";
import { openExternal } from "../base/desktop/open-external.ts";
import type { DialogProps } from "../base/dialogs/dialog.tsx";
import { Button } from "../kit/buttons/button.tsx";
import { InlineButton } from "../kit/buttons/inline-button.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { getKitDialogProps, KitDialog } from "../kit/dialogs/kit-dialog.tsx";
import { createPathIcon, type Icon } from "../kit/icons/create-icon.tsx";
import { CheckIcon, CopyIcon } from "../kit/icons/interface-icons.tsx";
import { CircularProgress } from "../kit/layout/circular-progress.tsx";
import { FullSizeFade } from "../kit/layout/movements.tsx";
import { capitalize } from "../sign-in/encryption-password.ts";
import { Note, Step } from "../sign-in/parts/step.tsx";
import { useCloudServiceAddress } from "../sign-in/use-cloud-service-address.ts";
import { useOutsideServices } from "../sign-in/use-outside-services.ts";
import { useReport } from "../sign-in/use-report.ts";
import { LaptopPicture, PhonePicture } from "./device-pictures.tsx";
import { useCopyStatus } from "./use-copy-status.ts";

interface Platform {
  label: string;
  icon: Icon;
  /** Below the product's site. */
  path: string;
  store?: { name: string; icon: Icon };
}

const AppleIcon = createPathIcon("AppleIcon", mdiApple, 16);

const platforms: Platform[] = [
  {
    label: "iOS",
    icon: createPathIcon("IosIcon", mdiCellphone, 16),
    path: "/mobile/ios",
    store: { name: "App Store", icon: AppleIcon },
  },
  {
    label: "Android",
    icon: createPathIcon("AndroidIcon", mdiAndroid, 16),
    path: "/mobile/android",
    store: { name: "Google Play", icon: createPathIcon("PlayIcon", mdiGooglePlay, 16) },
  },
  { label: "macOS", icon: AppleIcon, path: "/download/macos" },
  {
    label: "Windows",
    icon: createPathIcon("WindowsIcon", mdiMicrosoftWindows, 16),
    path: "/download/windows",
  },
  { label: "Linux", icon: createPathIcon("LinuxIcon", mdiLinux, 16), path: "/download/linux" },
];

const useStyles = defineStyles()({
  body: {
    display: "flex",
    flexDirection: "column",
    gap: 15,
    width: 640,
    maxWidth: "100%",
    minHeight: 400,
    padding: "35px 30px 30px",
  },
  tabs: { display: "flex", justifyContent: "center", gap: 5 },
  area: {
    position: "relative",
    flexShrink: 0,
    height: 250,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--surface-additional-light)",
  },
  card: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "space-evenly",
    gap: 20,
    padding: 20,
    fontSize: 14,
  },
  column: {
    display: "flex",
    flexDirection: "column",
    alignItems: "center",
    gap: 8,
    maxWidth: 270,
    overflowWrap: "anywhere",
    textAlign: "center",
  },
  code: { borderRadius: "var(--corner-radius-small-medium)" },
});

export function AddSecondDeviceDialog(props: DialogProps<void>) {
  const { classes } = useStyles();
  const site = useOutsideServices()?.productSite;
  const hasOwnService = useCloudServiceAddress() === "";
  const [chosen, setChosen] = useState<Platform>();
  const selected = chosen ?? platforms[0];
  return (
    <KitDialog {...getKitDialogProps(props)} ariaLabel="Add the second device">
      <div className={classes.body}>
        <Step
          title="Add the second device"
          description="All your hosts are securely synced via an encrypted cloud vault so that you can connect with one click from all your devices."
        />
        <div role="tablist" className={classes.tabs}>
          {platforms.map((platform) => (
            <Button
              key={platform.label}
              role="tab"
              aria-selected={platform === selected}
              variant={platform === selected ? "contained" : "ghost"}
              color={platform === selected ? "regular" : "regularLight"}
              leftIcon={<platform.icon />}
              onClick={() => setChosen(platform)}
            >
              {platform.label}
            </Button>
          ))}
        </div>
        <div className={classes.area}>
          {site !== undefined &&
            platforms.map((platform) => (
              <FullSizeFade
                key={platform.label}
                role="tabpanel"
                in={platform === selected}
                inert={platform !== selected}
                enter={chosen ? 300 : 0}
                exit={300}
                className={classes.card}
              >
                {platform.store ? (
                  <PhoneCard {...platform} site={site} />
                ) : (
                  <ComputerCard {...platform} site={site} />
                )}
              </FullSizeFade>
            ))}
        </div>
        {hasOwnService && (
          <Note>
            Your account is kept by this computer's own service. A second device needs a service that runs
            alone.
          </Note>
        )}
      </div>
    </KitDialog>
  );
}

const noDownloads = <Note>This service offers no downloads.</Note>;

function PhoneCard({ icon, path, store, site }: Platform & { site: string }) {
  const { classes } = useStyles();
  const url = site + path;
  return (
    <>
      {site && store ? (
        <div className={classes.column}>
          Scan the QR code
          <QRCodeSVG value={url} size={108} marginSize={4} className={classes.code} />
          or
          <Button leftIcon={<store.icon />} onClick={() => openExternal({ title: url, url })}>
            {store.name}
          </Button>
        </div>
      ) : (
        noDownloads
      )}
      <PhonePicture icon={icon} />
    </>
  );
}

function ComputerCard({ label, icon, path, site }: Platform & { site: string }) {
  const { classes } = useStyles();
  const report = useReport();
  const [status, start] = useCopyStatus({ loadingMs: 800, successMs: 1200 });
  const url = site + path;
  const copy = () => {
    report("copyLinkButtonPressed", { instruction: "Install", platform: capitalize(label) });
    void windowClipboard.writeText(url);
    start();
  };
  const [text, sign] = {
    default: ["Copy the link", <CopyIcon key="" />],
    loading: ["Copying", <CircularProgress key="" size={14} />],
    success: ["Copied", <CheckIcon key="" />],
  }[status];
  return (
    <>
      <LaptopPicture icon={icon} />
      {site ? (
        <div className={classes.column}>
          Download Vellmar for {label}:
          <InlineButton
            color="accent"
            underline
            onClick={() => openExternal({ title: "Download Vellmar", url })}
          >
            {url}
          </InlineButton>
          <Button leftIcon={sign} disabled={status !== "default"} onClick={copy}>
            {text}
          </Button>
        </div>
      ) : (
        noDownloads
      )}
    </>
  );
}
