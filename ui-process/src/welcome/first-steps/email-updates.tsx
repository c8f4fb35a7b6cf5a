/*
 * Draws the step in which the user chooses the emails to receive. The choices live in the flow's
 * onboardingData: each switch and the drop-down show a value from there and send a change event
 * with the new one, so nothing is lost when the step is left and drawn again. Submitting sends
 * CONTINUE, and the button shows progress while the flow is being completed.
 */
import { DropDown } from "../../kit/selectors/drop-down.tsx";
import { Switcher } from "../../kit/selectors/switch.tsx";
import { FeatureCard } from "../../sign-in/parts/feature-card.tsx";
import { ErrorLine, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { useCloudServiceAddress } from "../../sign-in/use-cloud-service-address.ts";
import type { EmailUpdates } from "../machine/welcome-context.ts";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";
import { completingFlowInProgress } from "../machine/welcome-selectors.ts";

/**
 * The satisfies check rejects a name that vaultsUpdate does not allow, yet keeps the literal
 * types, so the chosen value fits the event. Label and value are the same text.
 */
const rhythms = (["Weekly", "Daily", "No Updates"] satisfies EmailUpdates["vaultsUpdate"][]).map((name) => ({
  name,
  value: name,
}));
/**
 * Stands in for whatever error the context holds: the step shows this advice and not the error's
 * own message.
 */
const offline = { message: "Please check your internet connection and try again." };

export function EmailUpdatesStep() {
  const { state, context, send } = useWelcomeFlowActor();
  // In "individual" mode the vaults report is left out.
  const { emailUpdates, collaborationMode } = context.onboardingData;
  const sendsNoMail = useCloudServiceAddress() === "";
  return (
    <Step
      title="Set up your email updates"
      description={sendsNoMail && "Your account's service runs on this computer and sends no emails."}
      onSubmit={() => send({ type: "CONTINUE" })}
    >
      <SwitchCard
        title="Monthly Newsletter"
        description="Latest product updates and expert tips."
        isOn={emailUpdates.monthlyNewsletter}
        onChange={(data) => send({ type: "CHANGE_NEWSLETTER_UPDATES", data })}
      />
      <SwitchCard
        title="Vellmar Academy"
        description="12 daily emails with best practices of using Vellmar."
        isOn={emailUpdates.vellmarAcademy}
        onChange={(data) => send({ type: "CHANGE_ACADEMY_UPDATES", data })}
      />
      {collaborationMode !== "individual" && (
        <FeatureCard title="Vaults report" description="Summary of changes in your vaults.">
          <DropDown
            dark
            choices={rhythms}
            value={emailUpdates.vaultsUpdate}
            onChange={(data) => send({ type: "CHANGE_VAULTS_UPDATES", data })}
          />
        </FeatureCard>
      )}
      <SubmitButton autoFocus progress={completingFlowInProgress(state)}>
        Next
      </SubmitButton>
      <ErrorLine error={context.error && offline} />
    </Step>
  );
}

interface SwitchCardProps {
  title: string;
  description: string;
  isOn: boolean;
  /**
   * Receives the new state of the switch, not a DOM event, so the callers can send it on as data.
   */
  onChange(isOn: boolean): void;
}

/**
 * Title and description pass on to the card as they are. The title also becomes the input's
 * aria-label, since the switch has no text of its own that a screen reader could announce.
 */
function SwitchCard({ isOn, onChange, ...texts }: SwitchCardProps) {
  return (
    <FeatureCard {...texts}>
      <Switcher checked={isOn} slotProps={{ input: { "aria-label": texts.title } }} onChange={onChange} />
    </FeatureCard>
  );
}
