import type { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";

export type RuleType = PortForwardingRule["pfRuleType"];
export type WizardStep = "pf_type" | "local_port" | "remote_port" | "service_host" | "destination" | "label";

interface Question {
  step: WizardStep;
  header: string;
  explanation?: string;
}

const type = (explanation: string): Question => ({
  step: "pf_type",
  header: "Select the port forwarding type:",
  explanation,
});
const localPort = (explanation: string): Question => ({
  step: "local_port",
  header: "Set the local port and binding address:",
  explanation,
});
const host = (role: "remote" | "intermediate", explanation: string): Question => ({
  step: "service_host",
  header: `Select the ${role} host:`,
  explanation,
});
const destination = (explanation: string): Question => ({
  step: "destination",
  header: "Select the destination host:",
  explanation,
});
const label: Question = { step: "label", header: "Select the label:" };

/** What the wizard asks for each type of rule, in order. */
export const wizardQuestions: Record<RuleType, Question[]> = {
  local: [
    type("Local forwarding lets you access a remote server's listening port as though it were local."),
    localPort(
      "This port will be open on the local (current) machine to forward traffic to the remote host. ",
    ),
    host("intermediate", "This device is used as an intermediate host to access the remote host. "),
    destination(
      "IP address/hostname and the port number of the remote host where the intermediate host will direct the traffic. ",
    ),
    label,
  ],
  remote: [
    type(
      "Remote forwarding opens a port on the remote machine and forwards connections to the local (current) host.",
    ),
    host(
      "remote",
      "Select a host where the port will be open. The traffic from this port will be forwarded to the destination host. ",
    ),
    {
      step: "remote_port",
      header: "Set the port and binding address:",
      explanation: "We will forward traffic from specified port and interface address of the selected host.",
    },
    destination("The destination address and port where the traffic will be forwarded. "),
    label,
  ],
  dynamic: [
    type(
      "Dynamic port forwarding turns Vellmar into a SOCKS proxy server. SOCKS proxy server is a protocol to request any connection via a remote host.",
    ),
    localPort("This port will be open on the local (current) device, and it will receive the traffic. "),
    host(
      "intermediate",
      "The intermediate host will receive the traffic that will be forwarded to the local (current) host. ",
    ),
    label,
  ],
};

/** Another vault takes the host away, so it can only be chosen until the host is. */
export const canChangeVault = (step: WizardStep): boolean =>
  step === "pf_type" || step === "local_port" || step === "service_host";

export function isAnswered(step: WizardStep, rule: PortForwardingRule): boolean {
  if (step === "local_port" || step === "remote_port") return Boolean(rule.local_port);
  if (step === "service_host") return rule.host.local_id !== null;
  return step !== "destination" || Boolean(rule.hostname && rule.remote_port);
}
