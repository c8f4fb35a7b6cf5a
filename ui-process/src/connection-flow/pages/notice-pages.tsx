import { useDispatch } from "react-redux";
import type { Connection } from "#shared/connecting/connection.ts";
import { redirectTo } from "#shared/state/navigation.ts";
import { InlineButton } from "../../kit/buttons/inline-button.tsx";
import { ExternalLinkIcon, WarningCircleIcon } from "../../kit/icons/interface-icons.tsx";
import { Hint } from "../../kit/layout/hint.tsx";
import { useContinueKey } from "../controls/use-continue-key.ts";
import type { FlowPageProps } from "../page-props.ts";
import { FIDO2UserPresence } from "./fido2-user-presence.tsx";
import { ActionBar, CloseButton, FlowButton, FlowPageLayout, WaitingPage } from "./page-layout.tsx";

type Closable = Pick<FlowPageProps, "onClose">;

export function MultiKeyDeprecationNotice() {
  const dispatch = useDispatch();
  return (
    <Hint
      color="error"
      size="medium"
      icon={WarningCircleIcon}
      title="MultiKey is deprecated"
      body={
        <>
          Please migrate your hosts to Keyloom. MultiKey will no longer be available after{" "}
          <b>October 15, 2026</b>.
          <br />
          See the{" "}
          <InlineButton underline onClick={() => dispatch(redirectTo("MultiKeyMigration"))}>
            Migration guide <ExternalLinkIcon width={12} height={12} />
          </InlineButton>
        </>
      }
    />
  );
}

interface MultiKeySunsetPageProps extends FlowPageProps {
  onSubmit: (connection: Connection) => void;
}

/** Shown before each connection that logs in with a team's shared key, until that feature is removed. */
export function MultiKeySunsetPage({
  connection,
  setConnection,
  isTabActive,
  onClose,
  onSubmit,
}: MultiKeySunsetPageProps) {
  const proceed = () => {
    const next = connection.clone({ multikeySunsetAcknowledged: true });
    setConnection(next, { shouldNotifyUpdate: false });
    onSubmit(next);
  };
  useContinueKey(isTabActive, proceed);
  return (
    <FlowPageLayout>
      <MultiKeyDeprecationNotice />
      <ActionBar
        left={<CloseButton onClose={onClose} />}
        right={
          <FlowButton color="accent" onClick={proceed}>
            Continue
          </FlowButton>
        }
      />
    </FlowPageLayout>
  );
}

interface SecurityKeyTouchPageProps extends Closable {
  isTouchRequired?: boolean;
  /** The connection that uses the security key now. */
  name?: string | null;
  isBlocked?: boolean;
}

export function SecurityKeyTouchPage({
  isTouchRequired = true,
  name,
  isBlocked,
  onClose,
}: SecurityKeyTouchPageProps) {
  return (
    <FlowPageLayout>
      <FIDO2UserPresence
        intro="Please confirm user presence by touching the device:"
        {...{ isTouchRequired, name, isBlocked }}
      />
      <ActionBar left={<CloseButton onClose={onClose} />} />
    </FlowPageLayout>
  );
}

export function ShellIntegrationPage({ onClose, status }: Closable & { status?: unknown }) {
  const text =
    status === "warning"
      ? "Shell integration could not be set up. The terminal works without it."
      : "Setting up shell integration…";
  return <WaitingPage text={text} onClose={onClose} />;
}

export function KeyloomConnectionStep({ onClose }: Closable) {
  return <WaitingPage text="Logging in with Keyloom…" onClose={onClose} />;
}
