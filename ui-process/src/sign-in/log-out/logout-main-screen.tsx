import type { ReactNode } from "react";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { DialogFooter } from "../../kit/dialogs/dialog-panel.tsx";
import { BiometricEmblem, LogOutEmblem } from "../../kit/icons/emblems.tsx";
import { Checkbox } from "../../kit/selectors/checkbox.tsx";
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
  isDisabled?: boolean;
  children: ReactNode;
}

function Layout({ left, isDisabled, isLoggingOut, onLogOut, children }: LayoutProps) {
  const { classes } = useStyles();
  const right = (
    <Button color="destructive" disabled={isDisabled} progress={isLoggingOut} onClick={() => onLogOut()}>
      Log out
    </Button>
  );
  return (
    <div className={classes.screen}>
      <div className={classes.body}>{children}</div>
      <DialogFooter left={left} right={right} />
    </div>
  );
}

export function LogoutMainScreen({
  leftButtonTitle,
  error,
  onBack,
  ...props
}: ScreenProps & { leftButtonTitle: string; error?: { message: string } }) {
  const left = (
    <Button variant="ghost" autoFocus onClick={() => onBack()}>
      {leftButtonTitle}
    </Button>
  );
  return (
    <Layout {...props} left={left}>
      <Step
        picture={LogOutEmblem}
        title="Confirm logout"
        description={
          "Logging out will erase all local information on this device.\nLog in again to access your cloud vault."
        }
      >
        <ErrorLine error={error} />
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
