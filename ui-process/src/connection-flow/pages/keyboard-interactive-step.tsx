import { type KeyboardEvent, useRef } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type {
  KeyboardInteractiveAnswer,
  KeyboardInteractivePrompt,
} from "#shared/connecting/connection-delegate.ts";
import { LONG_PROMPT_LENGTH } from "#shared/connecting/constants.ts";
import { isPasswordPrompt } from "#shared/connecting/login-prompts.ts";
import { windowClipboard } from "../../base/desktop/clipboard.ts";
import { openExternal } from "../../base/desktop/open-external.ts";
import { InputField, type InputFieldProps } from "../../kit/forms/input-field.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { ContinueSplitButton, useSaveChoice } from "../controls/continue-split-button.tsx";
import { SegmentedSwitch } from "../controls/segmented-switch.tsx";
import type { FlowPageProps } from "../page-props.ts";
import { useHostCredentials } from "../use-host-credentials.ts";
import { useStepValues } from "../use-step-values.ts";
import { authMethods } from "./auth-methods.tsx";
import { CopyableText } from "./copyable-text.tsx";
import { KeyChoiceStep } from "./key-choice-step.tsx";
import { ActionBar, CloseButton, FlowPageLayout } from "./page-layout.tsx";
import { SharingNote } from "./sharing-note.tsx";

const openLink = (url: string) => openExternal({ title: url, url });
const copy = (text: string) => void windowClipboard.writeText(text);

interface PromptFieldProps extends Omit<InputFieldProps, "label"> {
  prompt: string;
  /** Whether the answer may be shown while it is typed. */
  echo: boolean;
}

function KeyboardInteractivePromptField({ prompt, echo, ...fieldProps }: PromptFieldProps) {
  const isLong = prompt.length > LONG_PROMPT_LENGTH;
  return (
    <div>
      {isLong && (
        <CopyableText
          text={prompt}
          onClickLink={openLink}
          onCopyText={copy}
          TypographyProps={{ color: "primary", style: { marginBottom: 10 } }}
        />
      )}
      <InputField
        fullWidth
        {...fieldProps}
        type={echo ? "text" : "password"}
        label={isLong ? undefined : prompt.trim()}
        slotProps={{ htmlInput: { alt: prompt, "aria-label": prompt } }}
      />
    </div>
  );
}

interface KeyboardInteractiveStepProps extends FlowPageProps {
  name: string;
  instruction: string;
  prompts: KeyboardInteractivePrompt[];
  interruptibleWithPublickey: boolean;
  onContinue: (answers: KeyboardInteractiveAnswer[]) => void;
}

const switchOptions = ["keyboard-interactive", "publickey"] as const;

/** Passes the server's questions on to the user. */
export function KeyboardInteractiveStep(props: KeyboardInteractiveStepProps) {
  const { connection, interruptibleWithPublickey, onContinue } = props;
  const dispatch = useDispatch();
  const [{ selectedAuthMethod }, update] = useStepValues(connection.id, "keyboardInteractiveAuthMethod");
  const method =
    interruptibleWithPublickey && selectedAuthMethod === "publickey" ? "publickey" : "keyboard-interactive";
  const methodSwitch = useRef<HTMLDivElement>(null);
  const firstElement = useRef<HTMLElement>(null);
  const focusSwitch = () => methodSwitch.current?.focus();
  return (
    <FlowPageLayout>
      {interruptibleWithPublickey && (
        <SegmentedSwitch
          options={switchOptions}
          mappedOptions={authMethods}
          value={method}
          onChange={(next) => {
            dispatch(analytics("sessionAuthMethodChanged", { sessionAuthMethod: next }));
            update({ selectedAuthMethod: next });
          }}
          onKeyDown={() => firstElement.current?.focus()}
          innerRef={methodSwitch}
        />
      )}
      {method === "publickey" ? (
        <KeyChoiceStep
          {...props}
          getRef={(row) => {
            firstElement.current = row;
          }}
          onKeyUpWhenNoItems={focusSwitch}
          onSelectKey={(key) => onContinue([{ key }])}
        />
      ) : (
        <Prompts {...props} lastField={firstElement} onKeyUp={focusSwitch} />
      )}
    </FlowPageLayout>
  );
}

interface PromptsProps extends KeyboardInteractiveStepProps {
  lastField: React.RefObject<HTMLElement | null>;
  onKeyUp: () => void;
}

function Prompts({
  lastField,
  onKeyUp,
  questionId,
  name,
  instruction,
  prompts,
  onContinue,
  ...props
}: PromptsProps) {
  const { connection, onClose } = props;
  const [kept, update] = useStepValues(connection.id, "keyboardInteractivePrompts");
  // The same questions may come again, and then need new answers.
  const answers = prompts.map((_, index) => (kept.questionId === questionId && kept.answers?.[index]) || "");
  const passwordIndex = prompts.findIndex(({ prompt }) => isPasswordPrompt(prompt));
  const { canAttachIdentity, place, save, use } = useHostCredentials(props);
  const isSavable = passwordIndex !== -1 && canAttachIdentity;

  const choice = useSaveChoice((isSaved) => {
    if (passwordIndex !== -1) {
      const credentials = { password: answers[passwordIndex]! };
      if (isSaved) save(credentials);
      use(credentials);
    }
    update({ questionId: undefined, answers: undefined });
    onContinue(answers.map((text) => ({ text })));
  });
  const fields = useRef<(HTMLInputElement | null)[]>([]);
  const handleKey = (event: KeyboardEvent, index: number) => {
    const nextField = fields.current[index + 1];
    if (event.key === "ArrowUp") onKeyUp();
    // A long prompt has links and a button of its own, which would come first.
    else if (event.key === "Tab" && !event.shiftKey && nextField) nextField.focus();
    else return;
    event.preventDefault();
  };
  return (
    <FlowPageLayout title={name || undefined} onSubmit={choice.onClick}>
      {instruction && <CopyableText text={instruction} onClickLink={openLink} onCopyText={copy} />}
      {prompts.map(({ prompt, echo }, index) => (
        <KeyboardInteractivePromptField
          key={index}
          prompt={prompt}
          echo={echo}
          autoFocus={index === 0}
          value={answers[index]}
          inputRef={(field: HTMLInputElement | null) => {
            fields.current[index] = field;
            lastField.current = field;
          }}
          onKeyDown={(event) => handleKey(event, index)}
          onChange={({ target }) => update({ questionId, answers: answers.with(index, target.value) })}
        />
      ))}
      {prompts.length === 0 && !instruction && (
        <Typography color="primary">The server asks nothing more.</Typography>
      )}
      {isSavable && <SharingNote secret="password" place={place} />}
      <ActionBar
        left={<CloseButton onClose={onClose} />}
        right={<ContinueSplitButton {...choice} ableToSave={isSavable} />}
      />
    </FlowPageLayout>
  );
}
