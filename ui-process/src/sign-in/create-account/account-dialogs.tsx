/*
 * Leads the user to an account inside a dialog, with or without a page that first presents a
 * feature. Both exported dialogs render one wizard and differ in the list of steps they hand it.
 * The authorization step branches by name to one of two success pages. Finishing either page
 * closes the dialog with `authorized: true`, and backing out closes it with false.
 */
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { Button } from "../../kit/buttons/button.tsx";
import { useWizard } from "../../kit/hooks/use-wizard.ts";
import { SharedTerminalEmblem, SparklesEmblem, VaultEmblem } from "../../kit/icons/emblems.tsx";
import { useFadeIn } from "../../kit/layout/movements.tsx";
import type { FreeFeature } from "./use-free-feature-gate.ts";
import { AuthorizationStep, SuccessStep, WizardPage } from "./wizard-steps.tsx";

/**
 * `as const` keeps each `formVariant` a literal type, which the authorization step needs for its
 * `variant`. The keys are the names in `FreeFeature`, so a new feature there needs an entry here
 * before `features[variant]` compiles.
 */
const features = {
  aiForSnippets: {
    picture: SparklesEmblem,
    title: "Create snippets with AI",
    description: "Describe an action and generate a Snippet, bypassing window switching and online searches.",
    action: "Enable AI",
    formVariant: "aiPower",
  },
  aiForAutocomplete: {
    picture: SparklesEmblem,
    title: "Use AI in terminal",
    description:
      "Type your request in the terminal and generate a command, bypassing window switching and online searches.",
    action: "Enable AI",
    formVariant: "aiPower",
  },
  terminalSharing: {
    picture: SharedTerminalEmblem,
    title: "Terminal multiplayer",
    description:
      "Send a link to your teammates and troubleshoot issues together in the same terminal session",
    action: "Enable multiplayer",
    formVariant: "terminalSharing",
  },
  backUpAndSync: {
    picture: VaultEmblem,
    title: "Set up your cloud vault",
    description:
      "Backup, sync all your data in an encrypted cloud vault and access it from\nyour mobile and desktop",
    action: "Set up",
    formVariant: "backUpAndSync",
  },
} as const;

/**
 * The two success steps are alternatives, not a sequence: authorization reaches them with `to`,
 * never with `forward`.
 */
const accountSteps = ["authorization", "success-sign-up", "success-sign-in"] as const;
type WizardStep = "feature" | (typeof accountSteps)[number];

type AccountDialogProps = DialogProps<{ authorized: boolean }>;

interface FeatureProps {
  variant: FreeFeature;
  /** Where the user has come from. */
  from?: string;
}

function AccountWizard({
  steps,
  variant,
  from,
  ...dialog
}: AccountDialogProps & FeatureProps & { steps: readonly WizardStep[] }) {
  const { currentStep, forward, backward, to } = useWizard(steps);
  // `formVariant` is split off because the rest is spread into `WizardPage`, which hands what it
  // doesn't know on to `Step`.
  const { formVariant, ...page } = features[variant];
  // Backing out closes with a result. `useFreeFeatureGate` doesn't read that result but asks the
  // store again whether the user is signed in.
  const turnBack = () => dialog.closeDialog({ authorized: false });
  const complete = () => dialog.closeDialog({ authorized: true });
  const later = <Button onClick={turnBack}>Later</Button>;
  // Back from authorization returns to the feature page only when the list begins with one;
  // otherwise no step lies before it and the dialog closes. `from` wins over the feature's name as
  // the reported screen type, so a caller without `from` reports, say, "terminalSharing".
  return (
    <div style={useFadeIn(dialog)}>
      {currentStep === "feature" && <WizardPage {...page} start={later} onAction={forward} />}
      {currentStep === "authorization" && (
        <AuthorizationStep
          variant={formVariant}
          createAccountScreenType={from ?? variant}
          onBack={steps[0] === "feature" ? backward : turnBack}
          onSignUp={() => to("success-sign-up")}
          onSignIn={() => to("success-sign-in")}
        />
      )}
      {currentStep === "success-sign-up" && (
        <SuccessStep type="sign-up" variant={variant} onComplete={complete} />
      )}
      {currentStep === "success-sign-in" && (
        <SuccessStep type="sign-in" variant={variant} onComplete={complete} />
      )}
    </div>
  );
}

/** Signs the user up or in without leaving the screen that needs an account. */
export function CreateAccountDialog(props: AccountDialogProps) {
  // Without a "feature" step the vault's page is never drawn; the variant still picks the form's
  // flow and the wording after a log-in.
  return <AccountWizard {...props} steps={accountSteps} variant="backUpAndSync" />;
}

/** The same, after a page that presents the feature. */
export function FreeFeatures(props: AccountDialogProps & FeatureProps) {
  // The feature page comes first, so its `forward` lands on authorization.
  return <AccountWizard {...props} steps={["feature", ...accountSteps]} />;
}
