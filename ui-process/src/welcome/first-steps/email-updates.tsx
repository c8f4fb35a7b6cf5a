import { Button } from "../../kit/buttons/button.tsx";
import { CheckIcon, DownArrowIcon } from "../../kit/icons/interface-icons.tsx";
import { Menu } from "../../kit/menus/menu.tsx";
import { MenuItem } from "../../kit/menus/menu-item.tsx";
import { Switcher } from "../../kit/selectors/switch.tsx";
import { FeatureCard } from "../../sign-in/parts/feature-card.tsx";
import { ErrorLine, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { useCloudServiceAddress } from "../../sign-in/use-cloud-service-address.ts";
import type { EmailUpdates } from "../machine/welcome-context.ts";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";
import { completingFlowInProgress } from "../machine/welcome-selectors.ts";

type Rhythm = EmailUpdates["vaultsUpdate"];

const rhythms: Rhythm[] = ["Weekly", "Daily", "No Updates"];
const offline = { message: "Please check your internet connection and try again." };

export function EmailUpdatesStep() {
  const { state, context, send } = useWelcomeFlowActor();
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
          <RhythmMenu
            chosen={emailUpdates.vaultsUpdate}
            onChoose={(data) => send({ type: "CHANGE_VAULTS_UPDATES", data })}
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
  onChange(isOn: boolean): void;
}

function SwitchCard({ isOn, onChange, ...texts }: SwitchCardProps) {
  return (
    <FeatureCard {...texts}>
      <Switcher checked={isOn} slotProps={{ input: { "aria-label": texts.title } }} onChange={onChange} />
    </FeatureCard>
  );
}

function RhythmMenu({ chosen, onChoose }: { chosen: Rhythm; onChoose(rhythm: Rhythm): void }) {
  const toggler = (isOpen: boolean) => (
    <Button size="medium" rightIcon={<DownArrowIcon style={{ rotate: isOpen ? "180deg" : "0deg" }} />}>
      {chosen}
    </Button>
  );
  return (
    <Menu dark position="right" toggler={toggler}>
      {({ closeMenu }) =>
        rhythms.map((rhythm) => (
          <MenuItem
            key={rhythm}
            endAdornment={rhythm === chosen && <CheckIcon />}
            onClick={() => {
              closeMenu();
              onChoose(rhythm);
            }}
          >
            {rhythm}
          </MenuItem>
        ))
      }
    </Menu>
  );
}
