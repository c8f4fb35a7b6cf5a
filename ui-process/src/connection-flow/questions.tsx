import {
  mdiAccount,
  mdiFingerprint,
  mdiKeyboard,
  mdiKeyVariant,
  mdiLock,
  mdiMapMarker,
  mdiPowerPlug,
  mdiSerialPort,
  mdiShieldKey,
  mdiUsb,
} from "@mdi/js";
import type { ReactNode } from "react";
import type { Connection } from "#shared/connecting/connection.ts";
import { createPathIcon, type Icon } from "../kit/icons/create-icon.tsx";
import { Typography } from "../kit/text/typography.tsx";
import type { FlowPageProps } from "./page-props.ts";
import { AuthMethodStep } from "./pages/auth-method-step.tsx";
import { BiometricSignatureStep } from "./pages/biometric-signature-step.tsx";
import { DiscoverableKeysStep } from "./pages/discoverable-keys-step.tsx";
import { HostKeyStep } from "./pages/host-key-step.tsx";
import { IdentityStep } from "./pages/identity-step.tsx";
import { KeyChoiceStep } from "./pages/key-choice-step.tsx";
import { KeyboardInteractiveStep } from "./pages/keyboard-interactive-step.tsx";
import { MovedHostsStep } from "./pages/moved-hosts-step.tsx";
import {
  KeyloomConnectionStep,
  MultiKeySunsetPage,
  SecurityKeyFailurePage,
  SecurityKeyTouchPage,
} from "./pages/notice-pages.tsx";
import { RegularPasskeysStep, SecurityPasskeysStep } from "./pages/passkey-steps.tsx";
import { ProtocolStep } from "./pages/protocol-step.tsx";
import { PassphraseStep, PinStep } from "./pages/secret-step.tsx";
import { SerialOptionsStep } from "./pages/serial-options-step.tsx";

export const stepGlyph = (path: string) => createPathIcon("StepGlyph", path, 13);

export const ConnectionGlyph = stepGlyph(mdiPowerPlug);
const SecretGlyph = stepGlyph(mdiLock);
const KeyGlyph = stepGlyph(mdiKeyVariant);
const SecurityKeyGlyph = stepGlyph(mdiUsb);
const KeyloomGlyph = stepGlyph(mdiShieldKey);

interface Entry<Props, Data> {
  /** The page that asks. */
  Page: (props: Props) => ReactNode;
  icon: Icon;
  /** What the header of a pane says while this waits for the user. A mere notice has none. */
  text?: string;
  /** What the user is asked for, as analytics tell it. */
  details?: (data: Data) => { property: string; authMethod?: string };
}

/** The data of a question are those props of its page that not every page gets. */
const entry = <Props,>(definition: Entry<Props, Omit<Props, keyof FlowPageProps>>) => definition;

/**
 * Everything that a connection can ask or tell before its session is open. A new question takes an entry here and
 * its page. Of a question only the name goes into the state; its data and answers never leave the window.
 */
const questions = {
  protocol: entry({
    Page: ProtocolStep,
    icon: ConnectionGlyph,
    text: "Choose protocol",
    details: () => ({ property: "Protocol" }),
  }),
  serialOptions: entry({ Page: SerialOptionsStep, icon: stepGlyph(mdiSerialPort), text: "Set up port" }),
  multikeySunsetNotice: entry({ Page: MultiKeySunsetPage, icon: KeyGlyph, text: "Read notice" }),
  movedHosts: entry({ Page: MovedHostsStep, icon: stepGlyph(mdiMapMarker), text: "Verify address" }),
  identity: entry({
    Page: IdentityStep,
    icon: stepGlyph(mdiAccount),
    text: "Enter username",
    details: () => ({ property: "Username" }),
  }),
  fingerprint: entry({
    Page: HostKeyStep,
    icon: stepGlyph(mdiFingerprint),
    text: "Verify host",
    details: ({ checkResult }) => ({
      property: checkResult === "mismatch" ? "Changed Fingerprint" : "New Fingerprint",
    }),
  }),
  authInteractive: entry({
    Page: AuthMethodStep,
    icon: SecretGlyph,
    text: "Enter password",
    details: ({ methods }) => ({
      property: methods.includes("password") ? "Password" : "Authentication Method",
    }),
  }),
  keyboardInteractive: entry({
    Page: KeyboardInteractiveStep,
    icon: stepGlyph(mdiKeyboard),
    text: "Answer prompt",
    details: () => ({ property: "Keyboard Interactive" }),
  }),
  requestPassphrase: entry({
    Page: PassphraseStep,
    icon: SecretGlyph,
    text: "Enter passphrase",
    details: () => ({ property: "Passphrase", authMethod: "Public Key" }),
  }),
  requestPIN: entry({ Page: PinStep, icon: SecretGlyph, text: "Enter PIN" }),
  requestSecurityKey: entry({ Page: SecurityKeyFailurePage, icon: SecurityKeyGlyph, text: "Connect key" }),
  requestSKPresence: entry({ Page: SecurityKeyTouchPage, icon: SecurityKeyGlyph, text: "Touch key" }),
  requestSignature: entry({
    Page: BiometricSignatureStep,
    icon: KeyGlyph,
    text: "Confirm key",
    details: () => ({ property: "Biometric Key" }),
  }),
  chooseKey: entry({
    Page: KeyChoiceStep,
    icon: KeyGlyph,
    text: "Choose key",
    details: () => ({ property: "Key" }),
  }),
  discoverableKeys: entry({
    Page: DiscoverableKeysStep,
    icon: SecurityKeyGlyph,
    text: "Choose key",
    details: () => ({ property: "Discoverable FIDO2-based key" }),
  }),
  connectingWithKeyloom: entry({ Page: KeyloomConnectionStep, icon: KeyloomGlyph }),
  chooseKeyloomRegularPasskeys: entry({
    Page: RegularPasskeysStep,
    icon: KeyloomGlyph,
    text: "Choose passkey",
  }),
  chooseKeyloomSecurityPasskeys: entry({
    Page: SecurityPasskeysStep,
    icon: KeyloomGlyph,
    text: "Choose passkey",
  }),
};

type Questions = typeof questions;
export type QuestionName = keyof Questions;
type QuestionData = {
  [Name in QuestionName]: Questions[Name] extends Entry<never, infer Data extends object> ? Data : never;
};

/** One question to the user, with its answer functions. */
export type Question<Name extends QuestionName = QuestionName> = {
  [Each in Name]: {
    id: string;
    name: Each;
    data: QuestionData[Each];
    /** What the server or a device has refused before this question. */
    refusal?: string;
  };
}[Name];

export type NewQuestion = { [Name in QuestionName]: Omit<Question<Name>, "id"> }[QuestionName];

const entries: {
  [Name in QuestionName]: Entry<FlowPageProps & QuestionData[Name], QuestionData[Name]>;
} = questions;

/** The page on which the user answers a question, under the reason why it is asked again. */
export function QuestionPage<Name extends QuestionName>({
  question: { id, name, data, refusal },
  common,
}: {
  question: Question<Name>;
  common: Omit<FlowPageProps, "questionId">;
}) {
  const { Page } = entries[name];
  return (
    <>
      {refusal && (
        <Typography role="alert" color="error">
          {refusal}
        </Typography>
      )}
      <Page {...common} {...data} questionId={id} />
    </>
  );
}

export function reportQuestion<Name extends QuestionName>(
  { name, data }: Question<Name>,
  { analyticsHelper }: Connection,
): void {
  const details = entries[name].details?.(data);
  if (details) analyticsHelper?.connectionDetailsRequested(details);
}

const looks: Record<string, Pick<Entry<never, never>, "icon" | "text">> = questions;

/** How a question is shown in a few pixels; undefined for a name that is none. */
export const lookOfQuestion = (name: string) => looks[name];
