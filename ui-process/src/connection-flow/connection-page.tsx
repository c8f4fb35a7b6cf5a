/*
 * Chooses the page for the current step and connects its answer to the right receiver. Steps that
 * need special wiring are handled in a switch; the others are looked up in a table and receive the
 * common props together with the step's own. An answer goes either to a function in the step's
 * props, when connecting code is waiting for it, or to an action that starts connecting with a
 * completed connection. A step name known to neither place renders nothing.
 */
import type { ComponentType } from "react";
import type { Connection } from "#shared/connecting/connection.ts";
import type { CurrentStep } from "#shared/connecting/connection-flow-steps.ts";
import type { Host } from "#shared/records/host.ts";
import type { FlowPageProps } from "./page-props.ts";
import { AuthMethodStep } from "./pages/auth-method-step.tsx";
import { BiometricSignatureStep } from "./pages/biometric-signature-step.tsx";
import { DiscoverableKeysStep } from "./pages/discoverable-keys-step.tsx";
import { HostKeyStep } from "./pages/host-key-step.tsx";
import { IdentityStep } from "./pages/identity-step.tsx";
import { KeyChoiceStep } from "./pages/key-choice-step.tsx";
import { KeyboardInteractiveStep } from "./pages/keyboard-interactive-step.tsx";
import {
  KeyloomConnectionStep,
  MultiKeySunsetPage,
  SecurityKeyTouchPage,
  ShellIntegrationPage,
} from "./pages/notice-pages.tsx";
import { ActionBar, CloseButton } from "./pages/page-layout.tsx";
import {
  RegularPasskeysStep,
  SecurityPasskeysStep,
  securityPasskeyStepProps,
} from "./pages/passkey-steps.tsx";
import { ProtocolStep } from "./pages/protocol-step.tsx";
import { PassphraseStep, PinStep } from "./pages/secret-step.tsx";
import { SerialOptionsStep } from "./pages/serial-options-step.tsx";

/**
 * Taken from the function's third parameter, so the actions below follow any change to it.
 */
type SecurityPasskeyHandlers = Parameters<typeof securityPasskeyStepProps>[2];

export interface PageActions {
  /** Connects with what a page has filled in, when no connecting code waits for it yet. */
  onTryToConnect: (connection: Connection) => void;
  onEditHost?: () => void;
  onIntegrate?: () => void;
  onTryAgainWithKeyloom: (
    passkeys: Parameters<SecurityPasskeyHandlers["onTryAgainWithSecurityPasskeys"]>[1],
  ) => void;
  passkeyHandlers: SecurityPasskeyHandlers;
}

/** Pages that need nothing but the common props and those of their step. */
const plainPages: Record<string, ComponentType<never>> = {
  authInteractive: AuthMethodStep,
  chooseKey: KeyChoiceStep,
  connectingWithKeyloom: KeyloomConnectionStep,
  discoverableKeys: DiscoverableKeysStep,
  fingerprint: HostKeyStep,
  keyboardInteractive: KeyboardInteractiveStep,
  requestPassphrase: PassphraseStep,
  requestPIN: PinStep,
  requestSignature: BiometricSignatureStep,
  requestSKPresence: SecurityKeyTouchPage,
  setupShellIntegration: ShellIntegrationPage,
};

interface ConnectionPageProps {
  step: CurrentStep;
  common: FlowPageProps;
  /** The connection that the user asked for, even while a hop is asking. */
  ownConnection: Connection;
  isConnected: boolean;
  actions: PageActions;
}

/** The page on which the user answers a step. */
export function ConnectionPage({ step, common, ownConnection, isConnected, actions }: ConnectionPageProps) {
  // The empty default lets the cases below read a step's props even when it has none.
  const { name, requestId, stepProps = {} } = step;
  const { onTryToConnect: onSubmit } = actions;
  switch (name) {
    case "connection":
      // There is nothing to answer while connecting, so the page is just a close button, and it
      // goes away once connected.
      return isConnected ? null : <ActionBar left={<CloseButton onClose={common.onClose} />} />;
    case "protocol":
      return <ProtocolStep {...common} onSubmit={onSubmit} />;
    case "serialOptions":
      return <SerialOptionsStep {...common} onSubmit={onSubmit} />;
    case "multikeySunsetNotice":
      return <MultiKeySunsetPage {...common} onSubmit={onSubmit} />;
    case "identity": {
      // The username can be asked for before or during an attempt. If the step brings a continue
      // function, the waiting code receives the host; otherwise a clone of the connection with
      // that host is submitted, and the original stays unchanged.
      const onContinueConnection = stepProps.onContinueConnection as ((host: Host) => void) | undefined;
      const submit = (host: Host) =>
        onContinueConnection ? onContinueConnection(host) : onSubmit(common.connection.clone({ host }));
      return <IdentityStep {...common} onSubmit={submit} />;
    }
    case "chooseKeyloomRegularPasskeys":
      // This page gets neither the common props nor the request id, so anything else it needs must
      // be passed here.
      return (
        <RegularPasskeysStep
          {...(stepProps as unknown as Pick<Parameters<typeof RegularPasskeysStep>[0], "passkeys">)}
          onTryAgain={actions.onTryAgainWithKeyloom}
          onEditHost={actions.onEditHost}
          onIntegrate={actions.onIntegrate}
        />
      );
    case "chooseKeyloomSecurityPasskeys": {
      // The cast is not checked at run time; the request must have been made with the fields that
      // the helper reads.
      const request = stepProps as unknown as Parameters<typeof securityPasskeyStepProps>[0];
      return (
        <SecurityPasskeysStep
          {...securityPasskeyStepProps(request, ownConnection, actions.passkeyHandlers)}
        />
      );
    }
  }
  // The cast adds undefined to the type, because a plain index into the record would hide that a
  // name may be absent.
  const Page = plainPages[name] as ComponentType<Record<string, unknown>> | undefined;
  // Later props win: a step's own props override common ones of the same name, and the request id
  // overrides both.
  return Page ? <Page {...common} {...stepProps} requestId={requestId} /> : null;
}
