import { useEffect, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { PortForwardingRulePresenter } from "#shared/records/presenters.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import { startingRuleIdSelector, stopForwarding } from "#shared/state/port-forwardings.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";
import { failureNotice } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { windowId } from "../../base/window/window-identity.ts";
import { HostConnectionFlow } from "../../connection-flow/host-connection-flow.tsx";
import { FormCloseButton } from "../../forms/index.ts";
import { Button, defineStyles, FormHeader, HeaderTitle, RightSlider } from "../../kit/index.ts";
import { useServiceProviders } from "../../services/service-providers-context.ts";
import { openTunnel } from "./tunnel.ts";
import { keepTunnel, ruleByIdSelector } from "./watch-forwardings.ts";

const WIDTH = 560;
const analytics = { type: "PortForwarding", connectionOrigin: "Port Forwarding Screen" };

const useStyles = defineStyles()({
  flow: { position: "relative", flex: 1, minHeight: 0 },
});

interface StartPortForwardingDialogProps {
  onScreen: boolean;
  onEditRule: (rule: PortForwardingRule) => void;
}

/** Connects the next rule that this window starts out of sight, and slides in only for a question or a failure. */
export function StartPortForwardingDialog({ onScreen, onEditRule }: StartPortForwardingDialogProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const { inProcess } = useServiceProviders();
  const rule = useSelector((state: UiState) =>
    ruleByIdSelector(state, startingRuleIdSelector(state, windowId())),
  );
  const host = useSelector((state: UiState) => hostByIdSelector(state, rule?.host.local_id));
  const [shownRuleId, setShownRuleId] = useState<number | null>();
  const isOpen = onScreen && rule !== undefined && shownRuleId === rule.local_id;
  // The flow takes the focus and the keys only once it can be seen.
  const [hasEntered, setEntered] = useState(false);
  if (hasEntered && !isOpen) setEntered(false);

  const cancel = () => void (rule && dispatch(stopForwarding(rule.local_id!)));
  useEffect(() => {
    if (!rule || host) return;
    cancel();
    dispatch(failureNotice(`Forwarding not started: ${rule.displayLabel}`, "Its host no longer exists."));
  }, [rule, host]);

  return (
    <RightSlider
      variant="vaultTab"
      width={WIDTH}
      keepMounted
      open={isOpen}
      onEntered={() => setEntered(true)}
      onClose={cancel}
    >
      {rule && (
        <FormHeader
          showBorder
          left={<HeaderTitle title={`Starting forwarding: ${PortForwardingRulePresenter.label(rule)}`} />}
          right={
            <>
              <Button
                size="small"
                onClick={() => {
                  cancel();
                  onEditRule(rule);
                }}
              >
                Edit rule
              </Button>
              <FormCloseButton onClick={cancel} />
            </>
          }
        />
      )}
      <div className={classes.flow}>
        {rule && host && (
          <HostConnectionFlow
            key={rule.local_id}
            host={host}
            analytics={analytics}
            isTabActive={hasEntered}
            finishStepIcon="portForwarding"
            openSession={(connection) => openTunnel(inProcess, connection, rule)}
            onSucceeded={(tunnel) => runner.run(keepTunnel, rule.local_id!, tunnel)}
            onCancel={cancel}
            onShowConnectionFlow={() => setShownRuleId(rule.local_id)}
            onHideConnectionFlow={() => setShownRuleId(undefined)}
          />
        )}
      </div>
    </RightSlider>
  );
}
