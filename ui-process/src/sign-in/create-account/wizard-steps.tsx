/*
 * Draws the pages of the account wizard, all in dialog panels of one size. The plain page takes a
 * picture, texts and one main button; the success page is built on it. The authorization page
 * embeds the sign-up form instead and reports through separate callbacks whether the user signed
 * up or logged in, which lets the wizard choose the fitting success page.
 */
import type { ReactNode } from "react";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { DialogPanel, DialogPanelActions } from "../../kit/dialogs/dialog-panel.tsx";
import { DoneEmblem } from "../../kit/icons/emblems.tsx";
import { AuthorizationForm } from "../form/authorization-form.tsx";
import type { FlowVariant } from "../in-form-flow/flow-variants.ts";
import { collaboration, FeatureCard, timeSaving } from "../parts/feature-card.tsx";
import { Step } from "../parts/step.tsx";
import type { FreeFeature } from "./use-free-feature-gate.ts";

/**
 * Shared by the plain pages and the form, so the dialog keeps its size from step to step.
 */
const size = { width: 720, height: 540 };

const useStyles = defineStyles()({
  form: { padding: 0, "@media (max-height: 500px)": { padding: 0 } },
  page: { width: 460, animation: "kit-fade-in 300ms", "& > header": { margin: 0 } },
});

/**
 * The texts and picture are typed from `Step` itself, so a change of its props shows up here when
 * compiling.
 */
interface WizardPageProps
  extends Pick<Parameters<typeof Step>[0], "picture" | "title" | "description" | "children"> {
  start?: ReactNode;
  /** The label of the button that leads on. */
  action: string;
  onAction(): void;
}

/** A page of the wizard that has no input. */
export function WizardPage({ start, action, onAction, ...step }: WizardPageProps) {
  // With `autoFocus`, Enter confirms the page at once. The handler is wrapped so that the click
  // event doesn't reach `onAction`, which may be a wizard function such as `forward`.
  const end = (
    <Button color="accent" autoFocus onClick={() => onAction()}>
      {action}
    </Button>
  );
  return (
    <DialogPanel
      size={size}
      content={<Step {...step} className={useStyles().classes.page} />}
      actions={<DialogPanelActions start={start} end={end} />}
    />
  );
}

interface AuthorizationStepProps {
  variant: FlowVariant;
  onBack(): void;
  onSignUp(): void;
  onSignIn(): void;
  createAccountScreenType?: string;
}

export function AuthorizationStep({
  variant,
  onBack,
  onSignUp,
  onSignIn,
  createAccountScreenType,
}: AuthorizationStepProps) {
  // "signup-welcome" makes the form a flow of single steps that fills its host, so it relies on
  // the height that the panel's `size` sets.
  const form = (
    <AuthorizationForm
      defaultAuthorizationType="signup-welcome"
      flowVariant={variant}
      actionDescription="Don't have account yet?"
      actionButtonText="Sign up"
      createAccountScreenType={createAccountScreenType}
      onBackButtonClick={onBack}
      onSignedUp={onSignUp}
      onLoggedIn={onSignIn}
    />
  );
  return (
    <DialogPanel
      size={size}
      content={form}
      slotProps={{ content: { className: useStyles().classes.form } }}
    />
  );
}

/**
 * Completes the title "You've …" after a log-in: "terminalSharing" gives "You've enabled
 * Multiplayer". It has one key more than `FreeFeature`, because `SuccessStep` also accepts
 * "shareAndInvite".
 */
const gains = {
  aiForSnippets: "enabled AI in Vellmar",
  aiForAutocomplete: "enabled AI in Vellmar",
  terminalSharing: "enabled Multiplayer",
  backUpAndSync: "set up your cloud vault",
  shareAndInvite: "enabled a team vault",
};

interface SuccessStepProps {
  type: "sign-up" | "sign-in";
  variant: FreeFeature | "shareAndInvite";
  onComplete(): void;
}

export function SuccessStep({ type, variant, onComplete }: SuccessStepProps) {
  // Somebody who had an account already only reads that the feature is on. A new user gets two
  // cards about the benefits instead, and `variant` plays no part there.
  if (type === "sign-in") {
    return (
      <WizardPage
        picture={DoneEmblem}
        title={`You've ${gains[variant]}`}
        action="Done"
        onAction={onComplete}
      />
    );
  }
  return (
    <WizardPage action="Continue" onAction={onComplete}>
      <FeatureCard {...timeSaving} title={<b>Save up to 30 minutes a day</b>} />
      <FeatureCard {...collaboration} title={<b>Collaborate with your team more smoothly</b>} />
    </WizardPage>
  );
}
