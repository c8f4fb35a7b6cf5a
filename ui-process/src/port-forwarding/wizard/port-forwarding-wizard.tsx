import { type ReactNode, useEffect, useRef, useState } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { preparePFRuleType, prepareWizardStepToAnalytics } from "#shared/analytics/names.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { FormCloseButton, FormSection, FormStage, SaveFailure, VaultFormCard } from "../../forms/index.ts";
import {
  Button,
  defineStyles,
  Form,
  FormBackButton,
  FormContent,
  FormHeader,
  HeaderTitle,
  InsideEntityProvider,
  Typography,
} from "../../kit/index.ts";
import { useHostPicker } from "../form/host-picker.tsx";
import {
  BindAddressField,
  DestinationAddressField,
  DestinationPortField,
  LabelField,
  OpenedPortField,
  RuleTypeSelector,
} from "../form/rule-fields.tsx";
import {
  fieldsOfType,
  type RuleChanges,
  usePortForwardingRuleHandlers,
  useSaveRule,
} from "../form/rule-handlers.ts";
import { PortForwardingRuleIllustration } from "../rule-illustration.tsx";
import { canChangeVault, isAnswered, type WizardStep, wizardQuestions } from "./wizard-steps.ts";

interface PortForwardingWizardProps {
  rule: PortForwardingRule;
  isOpened: boolean;
  onChange: (changes: RuleChanges) => void;
  onSkip: () => void;
  onCompleted: (stored: PortForwardingRule) => void;
  onClose: () => unknown;
}

const useStyles = defineStyles()({
  progress: { display: "flex", gap: 4 },
  segment: {
    flex: 1,
    height: 3,
    borderRadius: 2,
    background: "var(--border-strong)",
    transition: "background 0.3s",
  },
  reached: { background: "var(--button-accent)" },
  step: { display: "flex", flexDirection: "column", gap: 15 },
  texts: { display: "flex", flexDirection: "column", gap: 10 },
  // The three types' explanations differ in length, and the buttons under them should not jump.
  typeExplanation: { minHeight: 80 },
  buttons: { display: "flex", flexDirection: "column", gap: 5 },
});

/** Builds a rule one question at a time, and saves it only at the end. */
export function PortForwardingWizard(props: PortForwardingWizardProps) {
  const { rule, isOpened, onClose } = props;
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const saveRule = useSaveRule();
  const handlers = usePortForwardingRuleHandlers(rule, props.onChange);
  const [position, setPosition] = useState(0);
  const [saving, setSaving] = useState<"running" | "failed">();
  const questions = wizardQuestions[rule.pfRuleType];
  const { step, header, explanation } = questions[position]!;
  const typeName = preparePFRuleType(rule.pfRuleType);
  const { openPicker, picker } = useHostPicker(isOpened, (host) => {
    handlers.onChangeHostFrom(host);
    setPosition(questions.findIndex((question) => question.step === "service_host") + 1);
  });

  const stepElement = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // A frame later, because a picker that closes gives the focus back first.
    const frame = requestAnimationFrame(() => {
      const control = stepElement.current?.querySelector<HTMLElement>("input, [data-main-button]");
      control?.focus({ preventScroll: true });
      // What is typed replaces the label that a new rule has.
      if (control instanceof HTMLInputElement) control.select();
    });
    if (step !== "pf_type") {
      dispatch(
        analytics("createPortForwardingWizardViewOpened", {
          createPortForwardingWizardStep: prepareWizardStepToAnalytics(step),
          portForwardingType: typeName,
        }),
      );
    }
    return () => cancelAnimationFrame(frame);
  }, [step]);

  // A save that ends after the user has left the wizard must not take over the panel.
  const isShown = useRef(isOpened);
  useEffect(() => {
    isShown.current = isOpened;
    return () => {
      isShown.current = false;
    };
  }, [isOpened]);

  async function onContinue(): Promise<void> {
    if (!isAnswered(step, rule) || saving === "running") return;
    if (step !== "label") return setPosition(position + 1);
    setSaving("running");
    try {
      const stored = new PortForwardingRule(await saveRule(rule));
      if (isShown.current) props.onCompleted(stored);
    } catch {
      setSaving("failed");
    }
  }
  const onBack = () => {
    setSaving(undefined);
    setPosition(position - 1);
  };

  const portFields = (
    <>
      <OpenedPortField handlers={handlers} />
      <BindAddressField handlers={handlers} placeholder="0.0.0.0" />
    </>
  );
  const fields: Partial<Record<WizardStep, ReactNode>> = {
    local_port: portFields,
    remote_port: portFields,
    destination: (
      <>
        <DestinationAddressField handlers={handlers} />
        <DestinationPortField handlers={handlers} />
      </>
    ),
    label: <LabelField handlers={handlers} />,
  };
  const mainButton = { "data-main-button": true, fullWidth: true, size: "large", color: "accent" } as const;
  const title = `${step === "pf_type" ? "New" : typeName} Port Forwarding`;
  const heading = (
    <>
      {position > 0 && <FormBackButton disabled={saving === "running"} onClick={onBack} />}
      <HeaderTitle title={title} />
    </>
  );

  return (
    <InsideEntityProvider value={rule}>
      <FormStage>
        <Form aria-label={title} onEsc={() => onClose()} onSubmit={onContinue}>
          <FormHeader showBorder left={heading} right={<FormCloseButton onClick={() => onClose()} />} />
          {saving === "failed" && <SaveFailure />}
          <FormContent>
            <VaultFormCard
              entry={rule}
              disabled={!canChangeVault(step) || rule.local_id !== null}
              onChangeVault={handlers.onChangeVault}
            />
            <FormSection>
              <div
                className={classes.progress}
                role="img"
                aria-label={`Step ${position + 1} of ${questions.length}`}
              >
                {questions.map((question, index) => (
                  <span
                    key={question.step}
                    className={cx(classes.segment, index <= position && classes.reached)}
                  />
                ))}
              </div>
              <PortForwardingRuleIllustration type={rule.pfRuleType} step={step} />
              <div key={step} ref={stepElement} className={classes.step}>
                <div className={classes.texts}>
                  <Typography component="h3" bold color="primary">
                    {header}
                  </Typography>
                  {step === "pf_type" && (
                    <RuleTypeSelector
                      rule={rule}
                      onChange={(type) => handlers.updateForm({ ...fieldsOfType(type), label: type })}
                    />
                  )}
                  {explanation && (
                    <Typography
                      color="secondary"
                      className={cx(step === "pf_type" && classes.typeExplanation)}
                    >
                      {explanation}
                    </Typography>
                  )}
                </div>
                {fields[step]}
                <div className={classes.buttons}>
                  {step === "service_host" ? (
                    <Button {...mainButton} onClick={openPicker}>
                      Select a host
                    </Button>
                  ) : (
                    <Button
                      {...mainButton}
                      type="submit"
                      disabled={!isAnswered(step, rule)}
                      progress={saving === "running"}
                    >
                      {step === "label" ? "Done" : "Continue"}
                    </Button>
                  )}
                  {step === "pf_type" && (
                    <Button fullWidth size="large" variant="ghost" onClick={props.onSkip}>
                      Skip wizard
                    </Button>
                  )}
                </div>
              </div>
            </FormSection>
          </FormContent>
        </Form>
        {picker}
      </FormStage>
    </InsideEntityProvider>
  );
}
