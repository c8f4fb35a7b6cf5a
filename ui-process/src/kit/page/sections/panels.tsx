/*
 * Renders the section for sliding panels, step changes and elements that appear and vanish. Panels
 * nests a second slider inside the first, and HostForm asks for the inner one through a callback,
 * so the open flags stay in Panels. The section's Content keeps its own state for the steps and
 * for visibility, unrelated to the panels.
 */
import { useState } from "react";
import {
  Button,
  Form,
  FormBackButton,
  FormCard,
  FormContent,
  FormHeader,
  FormInputField,
  FullSizeFade,
  HeaderTitle,
  HidableField,
  PromotionBannerWrapper,
  RelativeSlider,
  RightSlider,
  StepDots,
  Typography,
  useSliderState,
} from "../../index.ts";
import { Examples, OnColor, type SectionContent, Stage } from "../section.tsx";

function HostForm({ onEditIdentity }: { onEditIdentity: () => void }) {
  // The hook is called here, in a child of RelativeSlider, and not in Panels, which renders that
  // slider and so sits above it. Its value is printed in the header, making the slider's state
  // visible while it moves.
  const state = useSliderState();
  return (
    <Form onSubmit={() => {}}>
      <FormHeader left={<HeaderTitle title="Host Details">{state}</HeaderTitle>} />
      <FormContent>
        <FormCard>
          <FormInputField placeholder="Address" />
          <Button fullWidth onClick={onEditIdentity}>
            Choose an identity
          </Button>
        </FormCard>
      </FormContent>
    </Form>
  );
}

function Panels({ inTerminal }: { inTerminal?: boolean }) {
  const [isOpened, setOpened] = useState(true);
  // The terminal variant starts with both panels open, the default one with the inner closed,
  // since Boolean(undefined) is false. The prop sets the starting value only. Closing the outer
  // panel leaves this flag alone.
  const [isInnerOpen, setInnerOpen] = useState(Boolean(inTerminal));
  // RightSlider is a child of RelativeSlider, next to the form it is to cover. Its onClose and the
  // back button both clear the same flag.
  return (
    <Stage width={830} height={260}>
      <div style={{ display: "flex", height: "100%" }}>
        <div style={{ flex: 1, padding: 20 }}>
          <Button onClick={() => setOpened(!isOpened)}>{isOpened ? "Close" : "Open"} the panel</Button>
        </div>
        <RelativeSlider isOpened={isOpened} inTerminal={inTerminal}>
          <HostForm onEditIdentity={() => setInnerOpen(true)} />
          <RightSlider
            open={isInnerOpen}
            variant={inTerminal ? "terminal" : "default"}
            width={inTerminal ? 280 : undefined}
            onClose={() => setInnerOpen(false)}
          >
            <FormHeader left={<FormBackButton onClick={() => setInnerOpen(false)} />}>Identities</FormHeader>
          </RightSlider>
        </RelativeSlider>
      </div>
    </Stage>
  );
}

export const panels: SectionContent = {
  id: "panels",
  title: "Panels and movements",
  Content: () => {
    // Steps count from zero, so the start value 2 shows "Step 3", and Next goes from 5 to (5 + 1)
    // % 6 = 0. The 6 in the dots, the modulo and the list of six indexes must change together.
    const [step, setStep] = useState(2);
    // One flag drives the field and the banner, so both movements can be compared on the same
    // click.
    const [isShown, setShown] = useState(true);
    return (
      <>
        <Examples title="A form beside a screen, and a form over that form">
          <Panels />
          <Panels inTerminal />
        </Examples>
        <Examples title="Steps of a flow">
          <OnColor>
            <StepDots totalSteps={6} stepsIndex={step} />
          </OnColor>
          <Button onClick={() => setStep((step + 1) % 6)}>Next</Button>
          <Stage width={300} height={60}>
            {[0, 1, 2, 3, 4, 5].map((index) => (
              <FullSizeFade key={index} in={index === step} style={{ padding: 20 }}>
                <Typography>Step {index + 1}</Typography>
              </FullSizeFade>
            ))}
          </Stage>
        </Examples>
        <Examples title="Shown and hidden" top>
          <Button onClick={() => setShown(!isShown)}>{isShown ? "Hide" : "Show"}</Button>
          <HidableField visible={isShown}>
            <Typography>A field that is only sometimes there</Typography>
          </HidableField>
          <PromotionBannerWrapper visible={isShown}>
            <Typography>A banner that makes room for itself</Typography>
          </PromotionBannerWrapper>
        </Examples>
      </>
    );
  },
};
