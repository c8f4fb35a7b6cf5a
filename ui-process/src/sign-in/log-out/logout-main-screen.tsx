import type { ReactNode } from "react";
import { useSelector } from "react-redux";
import type { DeviceOnlyData, LogoutFailure } from "#shared/actions/account.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { DialogFooter } from "../../kit/dialogs/dialog-panel.tsx";
import { BiometricEmblem, LogOutEmblem } from "../../kit/icons/emblems.tsx";
import { WarningDotIcon } from "../../kit/icons/interface-icons.tsx";
import { Hint } from "../../kit/layout/hint.tsx";
import { Checkbox } from "../../kit/selectors/checkbox.tsx";
import { formatEntitiesCountsWithNumbers } from "../../kit/text/format-counts.ts";
import { FeatureCard } from "../parts/feature-card.tsx";
import { ErrorLine, Step } from "../parts/step.tsx";

const useStyles = defineStyles()({
  screen: { display: "flex", flex: 1, flexDirection: "column", width: "100%", minHeight: 0 },
  body: { display: "flex", flex: 1, padding: 20, overflowY: "auto" },
  wide: { width: 460 },
  choice: { borderRadius: "var(--corner-radius-large)" },
  chosen: { outline: "2px solid var(--border-accent)" },
});

interface ScreenProps {
  onBack(): void;
  onLogOut(): void;
  isLoggingOut?: boolean;
}

interface LayoutProps extends Omit<ScreenProps, "onBack"> {
  left: ReactNode;
  title?: string;
  isDisabled?: boolean;
  /** Beside the button that logs out. */
  alternative?: ReactNode;
  children: ReactNode;
}

function Layout({
  left,
  title = "Log out",
  isDisabled,
  isLoggingOut,
  alternative,
  onLogOut,
  children,
}: LayoutProps) {
  const { classes } = useStyles();
  const right = (
    <>
      {alternative}
      <Button color="destructive" disabled={isDisabled} progress={isLoggingOut} onClick={() => onLogOut()}>
        {title}
      </Button>
    </>
  );
  return (
    <div className={classes.screen}>
      <div className={classes.body}>{children}</div>
      <DialogFooter left={left} right={right} />
    </div>
  );
}

interface MainScreenProps extends Omit<ScreenProps, "onLogOut"> {
  leftButtonTitle: string;
  /** Undefined while it is being counted, when nobody can log out yet, and null if that has failed. */
  deviceOnly: DeviceOnlyData | null | undefined;
  error?: LogoutFailure;
  /** `discardsUnsent` once the user has read what would be lost. */
  onLogOut(discardsUnsent: boolean): void;
}

export function LogoutMainScreen({
  leftButtonTitle,
  deviceOnly,
  error,
  isLoggingOut,
  onBack,
  onLogOut,
}: MainScreenProps) {
  const { classes } = useStyles();
  const { list = [], areKeysKept } = deviceOnly ?? {};
  const hasTerminals = useSelector(({ terminals }: RootState) => Object.keys(terminals.all).length > 0);
  const loss = hasTerminals ? "\nAll open terminals will be closed." : "";
  const unsent = isLoggingOut ? undefined : error?.unsent;
  const left = (
    <Button variant="ghost" autoFocus onClick={() => onBack()}>
      {leftButtonTitle}
    </Button>
  );
  const tryAgain = unsent && (
    <Button color="accent" onClick={() => onLogOut(false)}>
      Try again
    </Button>
  );
  return (
    <Layout
      left={left}
      title={unsent ? "Log out anyway" : "Log out"}
      alternative={tryAgain}
      isDisabled={deviceOnly === undefined}
      isLoggingOut={isLoggingOut}
      onLogOut={() => onLogOut(Boolean(unsent))}
    >
      <Step
        picture={LogOutEmblem}
        className={classes.wide}
        title="Confirm logout"
        description={
          isLoggingOut
            ? "Sending what is not in your account yet …"
            : `Logging out will erase all local information on this device.\nLog in again to access your cloud vault.${loss}`
        }
      >
        {list.length > 0 && (
          <Hint
            color="warning"
            size="medium"
            icon={WarningDotIcon}
            title="Only on this device, and lost when you log out"
            body={
              <>
                {formatEntitiesCountsWithNumbers(list)}.
                {!areKeysKept && " To keep keys and identities, turn on “Sync keys and identities” first."}
              </>
            }
          />
        )}
        {deviceOnly === null && (
          <Hint
            color="warning"
            size="medium"
            icon={WarningDotIcon}
            title="Vellmar can't tell what only this device has"
            body="Keys, saved workspaces or the shell history could be lost when you log out."
          />
        )}
        {unsent && (
          <Hint
            color="error"
            size="medium"
            icon={WarningDotIcon}
            title="Not everything could be sent"
            body={`${formatEntitiesCountsWithNumbers(unsent)} would be lost.`}
          />
        )}
        <ErrorLine error={unsent || isLoggingOut ? undefined : error} />
      </Step>
    </Layout>
  );
}

const choices = [
  { keep: false, title: "Delete biometric keys", description: "Delete your biometric keys irreversibly." },
  {
    keep: true,
    title: "Keep biometric keys",
    description: "Preserve your biometric keys on this device after logout.",
  },
];

interface KeepKeysProps extends ScreenProps {
  keepKeys: boolean | undefined;
  setKeepKeys(keep: boolean): void;
  sepKeys: readonly unknown[];
}

export function KeepBiometricKeysScreen({ keepKeys, setKeepKeys, sepKeys, onBack, ...props }: KeepKeysProps) {
  const { classes, cx } = useStyles();
  return (
    <Layout
      {...props}
      left={<Button onClick={() => onBack()}>Back</Button>}
      isDisabled={keepKeys === undefined}
    >
      <Step
        picture={BiometricEmblem}
        title="Keep biometric keys?"
        description={`You have ${sepKeys.length} key${sepKeys.length === 1 ? "" : "s"} stored on your computer`}
        className={classes.wide}
      >
        {choices.map(({ keep, ...texts }) => (
          // biome-ignore lint/a11y/noLabelWithoutControl: the check box holds the input
          <label key={texts.title} className={cx(classes.choice, keep === keepKeys && classes.chosen)}>
            <FeatureCard {...texts}>
              <Checkbox radioIcon checked={keep === keepKeys} onChange={() => setKeepKeys(keep)} />
            </FeatureCard>
          </label>
        ))}
      </Step>
    </Layout>
  );
}
