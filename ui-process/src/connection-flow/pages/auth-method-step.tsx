/*
 * Offers the login methods that both the server and the app know, and shows the pane of the
 * current one below a switch. Whichever pane is shown ends in one onContinue call whose answer
 * names its method. The picked method and the typed password are both kept in the
 * "authInteractive" step values under the connection's id, so they are read from there and not
 * from component state. Two refs let the arrow keys move the focus from the switch into the pane
 * and back.
 */
import { useRef } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { AuthMethodAnswer, KeyChoice } from "#shared/connecting/connection-delegate.ts";
import { InputField } from "../../kit/forms/input-field.tsx";
import { ContinueSplitButton, useSaveChoice } from "../controls/continue-split-button.tsx";
import { SegmentedSwitch } from "../controls/segmented-switch.tsx";
import { useContinueKey } from "../controls/use-continue-key.ts";
import type { FlowPageProps } from "../page-props.ts";
import { useHostCredentials } from "../use-host-credentials.ts";
import { useStepValues } from "../use-step-values.ts";
import { type AuthMethod, authMethods, offeredMethods } from "./auth-methods.tsx";
import { KeyChoiceStep } from "./key-choice-step.tsx";
import { ActionBar, CloseButton, FlowButton, FlowPageLayout } from "./page-layout.tsx";
import { SharingNote } from "./sharing-note.tsx";

interface AuthMethodStepProps extends FlowPageProps {
  /** What the server offers. */
  methods: string[];
  /**
   * The second argument comes only with the "publickey" method. The answer then holds empty key
   * strings, and the real key travels in preselectedKey.
   */
  onContinue: (answer: AuthMethodAnswer, preselectedKey?: KeyChoice) => void;
}

/** Lets the user log in with one of the methods that the server offers. */
export function AuthMethodStep({ methods, onContinue, ...props }: AuthMethodStepProps) {
  const { connection, isTabActive } = props;
  const dispatch = useDispatch();
  const [{ selectedAuthMethod }, update] = useStepValues(connection.id, "authInteractive");
  const offered = offeredMethods(methods);
  // A stored choice counts only while the server still offers it; otherwise the first offered
  // method is taken. If the server names no known method this is undefined, and the page falls
  // back to the keyboard-interactive note.
  const method = offered.find((each) => each === selectedAuthMethod) ?? offered[0];
  // Stays null while fewer than two methods are offered, because the switch isn't rendered then;
  // focusSwitch does nothing in that case.
  const methodSwitch = useRef<HTMLDivElement>(null);
  // Points into the pane that is mounted: the password field, or the element that KeyChoiceStep
  // hands over through getRef.
  const firstElement = useRef<HTMLElement>(null);
  const focusSwitch = () => methodSwitch.current?.focus();

  const selectMethod = (next: AuthMethod) => {
    update({ selectedAuthMethod: next });
    dispatch(analytics("sessionAuthMethodChanged", { sessionAuthMethod: next }));
  };
  return (
    <FlowPageLayout>
      {offered.length > 1 && method && (
        <SegmentedSwitch
          options={offered}
          mappedOptions={authMethods}
          value={method}
          onChange={selectMethod}
          onKeyDown={() => firstElement.current?.focus()}
          innerRef={methodSwitch}
        />
      )}
      {method === "password" && (
        <PasswordPane
          {...props}
          fieldRef={firstElement}
          onKeyUp={focusSwitch}
          onContinue={(password) => onContinue({ method, password })}
        />
      )}
      {method === "publickey" && (
        <KeyChoiceStep
          {...props}
          getRef={(row) => {
            // A callback is needed here because the element depends on what KeyChoiceStep shows:
            // the first row of its list, or the drop area when there are no keys.
            firstElement.current = row;
          }}
          onKeyUpWhenNoItems={focusSwitch}
          onSelectKey={(choice) =>
            onContinue({ method, key: { publicKey: "", privateKey: "", passphrase: "" } }, choice)
          }
        />
      )}
      {(method === "keyboard-interactive" || !method) && (
        <KeyboardInteractiveNote
          isTabActive={isTabActive}
          onClose={props.onClose}
          onContinue={() => onContinue({ method: "keyboard-interactive" })}
        />
      )}
    </FlowPageLayout>
  );
}

interface PasswordPaneProps extends FlowPageProps {
  fieldRef: React.RefObject<HTMLElement | null>;
  onKeyUp: () => void;
  onContinue: (password: string) => void;
}

function PasswordPane({ fieldRef, onKeyUp, onContinue, ...props }: PasswordPaneProps) {
  const { connection, onClose } = props;
  const [{ password = "" }, update] = useStepValues(connection.id, "authInteractive");
  const { canAttachIdentity, place, save, use } = useHostCredentials(props);
  const choice = useSaveChoice((isSaved) => {
    // Saving depends on the user's choice, but the password is used for this attempt either way.
    if (isSaved) save({ password });
    use({ password });
    // The server may refuse it, and then asks for another one.
    update({ password: "" });
    // Still the typed text: `password` is a constant of this render, so emptying the stored value
    // just before doesn't change what is sent.
    onContinue(password);
  });
  return (
    <FlowPageLayout onSubmit={choice.onClick}>
      <InputField
        type="password"
        label="Password:"
        fullWidth
        autoFocus
        inputRef={fieldRef}
        value={password}
        onChange={({ target }) => update({ password: target.value })}
        onKeyDown={(event) => {
          if (event.key !== "ArrowUp") return;
          // Without this the browser would also move the caret to the start of the password.
          event.preventDefault();
          onKeyUp();
        }}
      />
      {canAttachIdentity && <SharingNote secret="password" place={place} />}
      <ActionBar
        left={<CloseButton onClose={onClose} />}
        right={<ContinueSplitButton {...choice} ableToSave={canAttachIdentity} />}
      />
    </FlowPageLayout>
  );
}

interface KeyboardInteractiveNoteProps extends Pick<FlowPageProps, "isTabActive" | "onClose"> {
  onContinue: () => void;
}

function KeyboardInteractiveNote({ isTabActive, onClose, onContinue }: KeyboardInteractiveNoteProps) {
  // This pane has no field or form that could take the key press, so it listens for the continue
  // key itself, and only in the active tab.
  useContinueKey(isTabActive, onContinue);
  return (
    <FlowPageLayout text="Keyboard-interactive is an authentication method that requires a user to respond to several server prompts, such as a password, passphrase, OTP tokens, etc.">
      <ActionBar
        left={<CloseButton onClose={onClose} />}
        right={
          <FlowButton color="accent" onClick={onContinue}>
            Continue
          </FlowButton>
        }
      />
    </FlowPageLayout>
  );
}
