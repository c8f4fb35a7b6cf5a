import type { ReactNode } from "react";
import {
  Form,
  FormBackButton,
  FormContent,
  FormHeader,
  FormSaveButton,
  HeaderTitle,
} from "../../kit/index.ts";

interface EditorFormProps {
  title: string;
  /** Shown after the title. */
  hint?: ReactNode;
  canSave: boolean;
  onSave: () => void;
  onClose: () => void;
  children: ReactNode;
}

/** The frame of an editor that works on a private copy and hands it back on Save. */
export function EditorForm({ title, hint, canSave, onSave, onClose, children }: EditorFormProps) {
  const heading = (
    <>
      <FormBackButton onClick={onClose} />
      <HeaderTitle
        title={
          <>
            {title} {hint}
          </>
        }
      />
    </>
  );
  return (
    <Form aria-label={title} onEsc={onClose} onSubmit={() => canSave && onSave()}>
      <FormHeader showBorder left={heading} right={<FormSaveButton disabled={!canSave} />} />
      <FormContent>{children}</FormContent>
    </Form>
  );
}
