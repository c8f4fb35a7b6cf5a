import { useState } from "react";
import { preparePFRuleType } from "#shared/analytics/names.ts";
import type { PortForwardingRule, PortForwardingType } from "#shared/records/port-forwarding-rule.ts";
import {
  ButtonRowSelector,
  FormInputField,
  type InputFieldProps,
  shrunkInputLabel,
} from "../../kit/index.ts";
import type { RuleHandlers } from "./rule-handlers.ts";

type FieldProps = InputFieldProps & { handlers: RuleHandlers };

const portText = (port: number | null) => (port ? String(port) : "");

/** The texts of the required fields; a port of 0 shows as empty. */
export const requiredTexts = ({ local_port, remote_port, hostname }: PortForwardingRule) => ({
  port: portText(local_port),
  destination: hostname,
  destinationPort: portText(remote_port),
});

function Field({ handlers, onText, ...props }: FieldProps & { onText: (text: string) => unknown }) {
  return (
    <FormInputField
      {...shrunkInputLabel}
      disabled={handlers.shouldDisableFormFields}
      onChange={({ target }) => onText(target.value)}
      {...props}
    />
  );
}

export function LabelField(props: FieldProps) {
  const { rule, onLabelChange } = props.handlers;
  return <Field label="Label" value={rule.label} onText={onLabelChange} {...props} />;
}

/** The port that the rule opens: on the host for a Remote rule, otherwise on this device. */
export function OpenedPortField(props: FieldProps) {
  const { rule, onChangeLocalPort } = props.handlers;
  const label = rule.pfRuleType === "remote" ? "Remote port number" : "Local port number";
  return (
    <Field required label={label} value={requiredTexts(rule).port} onText={onChangeLocalPort} {...props} />
  );
}

export function BindAddressField(props: FieldProps) {
  const { rule, onChangeBoundAddress } = props.handlers;
  // A rule replaces an empty address with the default, so only the field can remember that it was emptied.
  const [isEmptied, setEmptied] = useState(false);
  const value = isEmptied && rule.bound_address === "127.0.0.1" ? "" : rule.bound_address;
  const change = (text: string) => {
    setEmptied(text === "");
    onChangeBoundAddress(text);
  };
  return <Field label="Bind address" placeholder="127.0.0.1" value={value} onText={change} {...props} />;
}

export function DestinationAddressField(props: FieldProps) {
  const { rule, onChangeRemoteAddress } = props.handlers;
  return (
    <Field
      required
      label="Destination address"
      value={rule.hostname}
      onText={onChangeRemoteAddress}
      {...props}
    />
  );
}

export function DestinationPortField(props: FieldProps) {
  const { rule, onChangeRemotePort } = props.handlers;
  const value = requiredTexts(rule).destinationPort;
  return (
    <Field required label="Destination port number" value={value} onText={onChangeRemotePort} {...props} />
  );
}

interface RuleTypeSelectorProps {
  rule: PortForwardingRule;
  onChange: (type: PortForwardingType) => unknown;
}

export function RuleTypeSelector({ rule, onChange }: RuleTypeSelectorProps) {
  return (
    <ButtonRowSelector
      items={["Local", "Remote", "Dynamic"]}
      selectedItem={preparePFRuleType(rule.pfRuleType)}
      onClick={(name) => onChange(`${name} Rule` as PortForwardingType)}
    />
  );
}
