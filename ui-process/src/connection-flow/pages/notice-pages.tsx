import { useDispatch } from "react-redux";
import { redirectTo } from "#shared/state/navigation.ts";
import { InlineButton } from "../../kit/buttons/inline-button.tsx";
import { ExternalLinkIcon, WarningCircleIcon } from "../../kit/icons/interface-icons.tsx";
import { Hint } from "../../kit/layout/hint.tsx";
import { useContinueKey } from "../controls/use-continue-key.ts";
import type { FlowPageProps } from "../page-props.ts";
import { FIDO2UserPresence } from "./fido2-user-presence.tsx";
import {
  ActionBar,
  CloseButton,
  FlowButton,
  FlowPageLayout,
  OtherMethodButton,
  WaitingPage,
} from "./page-layout.tsx";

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

/** Shown before each connection that logs in with a team's shared key, until that feature is removed. */
export function MultiKeySunsetPage({
  connection,
  setConnection,
  isTabActive,
  onClose,
  onSubmit,
}: FlowPageProps) {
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
  isTouchRequired: boolean;
  /** The connection that uses the security key now. */
  name: string | null;
  isBlocked: boolean;
}

export function SecurityKeyTouchPage({
  isTouchRequired,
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

interface SecurityKeyFailurePageProps extends Pick<FlowPageProps, "isTabActive" | "onClose"> {
  onContinue: (isTriedAgain: boolean) => void;
}

/** Lets the user try again with a security key that has not signed. */
export function SecurityKeyFailurePage({ isTabActive, onClose, onContinue }: SecurityKeyFailurePageProps) {
  const tryAgain = () => onContinue(true);
  useContinueKey(isTabActive, tryAgain);
  return (
    <FlowPageLayout text="The security key has not confirmed the login.">
      <ActionBar
        left={
          <>
            <CloseButton onClose={onClose} />
            <OtherMethodButton onClick={() => onContinue(false)} />
          </>
        }
        right={
          <FlowButton color="accent" onClick={tryAgain}>
            Try again
          </FlowButton>
        }
      />
    </FlowPageLayout>
  );
}

export function KeyloomConnectionStep({ onClose }: Closable) {
  return <WaitingPage text="Logging in with Keyloom…" onClose={onClose} />;
}
