/*
 * Closes the welcome flow with a card or two about the benefits, chosen by the collaboration mode
 * in the machine's context. Submitting calls the handler from the parent instead of sending a
 * machine event.
 */
import { defineStyles } from "../../kit/define-styles.ts";
import { collaboration, FeatureCard, timeSaving } from "../../sign-in/parts/feature-card.tsx";
import { Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";

const useStyles = defineStyles()({ wide: { width: 460 } });

export function Success({ onComplete }: { onComplete(): void }) {
  // Only "individual" gets the single card; any other value, undefined included, gets the two team
  // cards.
  const { collaborationMode } = useWelcomeFlowActor().context.onboardingData;
  // Each title comes after the spread, so it wins over a title in the shared card props.
  return (
    <Step className={useStyles().classes.wide} onSubmit={onComplete}>
      {collaborationMode === "individual" ? (
        <FeatureCard
          {...timeSaving}
          title={
            <>
              Save up to <b>30 minutes a day</b>
            </>
          }
        />
      ) : (
        <>
          <FeatureCard
            {...collaboration}
            title={
              <>
                <b>Collaborate</b> with your team more <b>smoothly</b>
              </>
            }
          />
          <FeatureCard
            {...timeSaving}
            title={
              <>
                Each team member will <b>save 30 minutes a day</b>
              </>
            }
          />
        </>
      )}
      <SubmitButton autoFocus>Start connecting</SubmitButton>
    </Step>
  );
}
