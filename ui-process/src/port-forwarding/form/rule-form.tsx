import { useEffect, useRef, useState } from "react";
import type { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { PortForwardingRulePresenter } from "#shared/records/presenters.ts";
import { EntityFormPanel, FormIconRow, FormSection, PickerField, type SaveForm } from "../../forms/index.ts";
import {
  Button,
  defineStyles,
  Hint,
  HostsIcon,
  InfoIcon,
  InlineButton,
  type MenuItemRecord,
} from "../../kit/index.ts";
import { PortForwardingRuleIllustration } from "../rule-illustration.tsx";
import type { WizardStep } from "../wizard/wizard-steps.ts";
import { useHostPicker } from "./host-picker.tsx";
import {
  BindAddressField,
  DestinationAddressField,
  DestinationPortField,
  LabelField,
  OpenedPortField,
  RuleTypeSelector,
  requiredTexts,
} from "./rule-fields.tsx";
import { usePortForwardingRuleHandlers } from "./rule-handlers.ts";

interface PortForwardingRuleFormProps {
  form: SaveForm<PortForwardingRule>;
  isOpened: boolean;
  isAddingNewRule: boolean;
  /** False when the form only follows the selection, so that the list keeps the keyboard. */
  takesFocus: boolean;
  /** Counts the starts that failed for an empty field. Each one leads the user to that field. */
  refusedStarts: number;
  /** The rule's icon, which shows whether it runs. */
  icon: string;
  menuItems: MenuItemRecord[];
  onSwitchToWizard: () => void;
  onClose: () => unknown;
}

const useStyles = defineStyles()({
  host: { "& .MuiOutlinedInput-notchedOutline": { borderStyle: "dashed" } },
  hint: { flexShrink: 0 },
  // Each field has its label on its upper edge.
  fields: { display: "flex", flexDirection: "column", gap: 15 },
});

/** Edits one rule, and saves it by itself. */
export function PortForwardingRuleForm(props: PortForwardingRuleFormProps) {
  const { form, isAddingNewRule, refusedStarts } = props;
  const { classes } = useStyles();
  const rule = form.editableEntity;
  const handlers = usePortForwardingRuleHandlers(rule, form.updateForm);
  const { shouldDisableFormFields: disabled } = handlers;
  const { openPicker, picker } = useHostPicker(props.isOpened, handlers.onChangeHostFrom);
  const [step, setStep] = useState<WizardStep>();
  const label = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (props.takesFocus) label.current?.focus({ preventScroll: true });
  }, []);
  useEffect(() => {
    if (refusedStarts > 0) form.focusRequiredFields();
  }, [refusedStarts]);

  const isRemote = rule.pfRuleType === "remote";
  const hasHost = rule.host.local_id !== null;
  const texts = requiredTexts(rule);
  // The mark tells why a stored rule's changes are not saved, or why the rule did not start.
  const marksEmpty = refusedStarts > 0 || (rule.local_id !== null && form.hasUnsavedChanges);
  const required = (name: string, value: string) => ({
    inputRef: form.register(name, { required: true, value }).inputRef,
    error: marksEmpty && value === "",
  });
  const pointingAt = (part: WizardStep) => ({
    handlers,
    onFocus: () => setStep(part),
    onBlur: () => setStep(undefined),
  });

  const portStep = isRemote ? "remote_port" : "local_port";
  const portFields = () => (
    <div className={classes.fields}>
      <OpenedPortField {...pointingAt(portStep)} {...required("port", texts.port)} />
      <BindAddressField {...pointingAt(portStep)} />
    </div>
  );
  const hostName = isRemote ? "Remote host" : "Intermediate host";
  const hostText = hasHost ? rule.host.displayLabel : "";
  const hostField = () => (
    <div className={classes.host}>
      <PickerField
        name={hostName}
        icon={<HostsIcon width={16} height={16} />}
        text={hostText}
        disabled={disabled}
        fieldProps={{ label: hostName, required: true, ...required("host", hostText) }}
        onOpen={openPicker}
        endAdornment={
          <Button
            size="tiny"
            color="regularLight"
            disabled={disabled}
            onClick={(event) => {
              event.stopPropagation();
              if (hasHost) handlers.onRemoveHostFrom();
              else openPicker();
            }}
          >
            {hasHost ? "Remove Host" : "Hosts"}
          </Button>
        }
      />
    </div>
  );

  return (
    <EntityFormPanel
      form={form}
      title={form.originalEntity.local_id === null ? "New Port Forwarding" : "Edit Port Forwarding"}
      menuItems={props.menuItems}
      menuTestId="port-forwarding-form-more-button"
      onChangeVault={handlers.onChangeVault}
      onClose={props.onClose}
    >
      <FormSection>
        {isAddingNewRule && <RuleTypeSelector rule={rule} onChange={handlers.onChangeRuleType} />}
        <PortForwardingRuleIllustration type={rule.pfRuleType} step={step} />
        <FormIconRow icon={props.icon}>
          <LabelField
            handlers={handlers}
            inputRef={label}
            placeholder={PortForwardingRulePresenter.description(rule)}
          />
        </FormIconRow>
      </FormSection>
      <FormSection>{isRemote ? hostField() : portFields()}</FormSection>
      <FormSection>{isRemote ? portFields() : hostField()}</FormSection>
      {rule.pfRuleType !== "dynamic" && (
        <FormSection>
          <div className={classes.fields}>
            <DestinationAddressField
              {...pointingAt("destination")}
              {...required("destination", texts.destination)}
            />
            <DestinationPortField
              {...pointingAt("destination")}
              {...required("destinationPort", texts.destinationPort)}
            />
          </div>
        </FormSection>
      )}
      {isAddingNewRule && (
        <div className={classes.hint}>
          <Hint
            color="promo"
            size="medium"
            icon={InfoIcon}
            title="Need help configuring the port forwarding rule?"
            body={
              <InlineButton color="accent" onClick={props.onSwitchToWizard}>
                Open Port Forwarding Wizard
              </InlineButton>
            }
          />
        </div>
      )}
      {picker}
    </EntityFormPanel>
  );
}
