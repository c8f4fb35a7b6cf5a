/*
 * Welcomes the user with the enterprise's name and the number of colleagues already there. Both
 * come from the shared state, and a placeholder screen is shown until the name has arrived. If the
 * name is missing at the start, the step requests it itself, and a failure of that request goes to
 * the flow's error screen.
 */
import { useEffect } from "react";
import { useSelector } from "react-redux";
import { dispatchRequest } from "#shared/actions/requests.ts";
import {
  enterpriseNameSelector,
  enterprisePeopleCountSelector,
  getEnterpriseInfo,
} from "#shared/state/enterprise-plan.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { Button, Typography } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { Placeholder } from "../../team/parts/placeholder.tsx";
import { WizardScreen } from "../../team/parts/wizard.tsx";
import { EnterpriseLogo } from "../enterprise-logo.tsx";
import type { StepProps } from "../step-props.ts";

/** Waits only for the enterprise's name: it may have no logo, and the user may be the first of its people. */
export function EnterpriseIntroStep({ onDone, setError }: StepProps) {
  const runner = useWorkflows();
  const report = useReport();
  const name = useSelector(enterpriseNameSelector);
  const count = useSelector(enterprisePeopleCountSelector);

  useEffect(() => {
    // If the background's own fetch has failed, nothing else would end the wait.
    if (!name) dispatchRequest(runner, getEnterpriseInfo, "").catch(setError);
  }, []);
  useEffect(() => {
    // A count of 0 is not reported. Since the effect depends on both values, a later change of
    // either sends another report.
    if (name && count)
      report("enterpriseFunnelStarted", { eventEnterpriseName: name, eventEnterpriseSize: count });
  }, [name, count]);

  if (!name) return <IntroSkeleton />;
  // For the first person of an enterprise the count is 0 and there is no headline. One gives "1
  // person", two give "2 people".
  const headline = count > 0 && (
    <Typography variant="h2" highlighter>
      Join{" "}
      <mark>
        {count} {count === 1 ? "person" : "people"}
      </mark>{" "}
      from {name}
    </Typography>
  );
  return (
    <WizardScreen
      picture={<EnterpriseLogo />}
      title={headline}
      description="Your colleagues are already using Vellmar!"
      right={
        <Button color="accent" autoFocus onClick={() => onDone()}>
          Join your organization
        </Button>
      }
    />
  );
}

/**
 * Its sizes resemble those of the real screen, to keep the layout steady when the name arrives.
 */
function IntroSkeleton() {
  return (
    <WizardScreen
      picture={<Placeholder width={64} height={64} />}
      title={<Placeholder width={340} height={36} />}
      description={<Placeholder width={280} height={21} />}
      right={<Placeholder width={180} height={36} />}
    />
  );
}
