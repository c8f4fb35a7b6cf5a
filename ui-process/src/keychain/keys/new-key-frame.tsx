import type { ReactNode } from "react";
import type { SshKey } from "#shared/records/ssh-key.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import { type CredentialsOwner, maybeApplySharingMode } from "#shared/vaults/credentials-placement.ts";
import { type EntityForm, FormFooter, SaveFailure } from "../../forms/index.ts";
import {
  defineStyles,
  Form,
  FormBackButton,
  FormContent,
  FormHeader,
  FormSaveButton,
  HeaderTitle,
  useMaybeInsideEntity,
} from "../../kit/index.ts";
import { VaultByConfigPresenter } from "../../vaults/index.ts";

interface NewKeyFrameProps {
  vault: VaultConfig;
  onClose: () => void;
  /** The form that "Save" stores. Without one there is no such button. */
  form?: EntityForm<SshKey>;
  onSaved?: (key: SshKey) => void;
  /** Under the header. */
  tabs?: ReactNode;
  footer?: ReactNode;
  children: ReactNode;
}

const useStyles = defineStyles()({ tabs: { flexShrink: 0, padding: "10px 10px 0" } });

/** The frame of a new key that is made over another form. */
export function NewKeyFrame({ vault, onClose, form, onSaved, tabs, footer, children }: NewKeyFrameProps) {
  const { classes } = useStyles();
  const save = async () => {
    // The form shows a failure itself.
    const saved = await form?.saveFormInstantly().catch(() => undefined);
    if (saved) onSaved?.(saved);
  };
  const heading = (
    <>
      <FormBackButton onClick={() => onClose()} />
      <HeaderTitle title="New Key">
        <VaultByConfigPresenter input={vault} variant="small" />
      </HeaderTitle>
    </>
  );
  const saveButton = form && (
    <FormSaveButton
      type="button"
      disabled={!form.isValid}
      progress={form.savingStatus === "saving"}
      onClick={save}
    />
  );
  return (
    <Form aria-label="New Key" onEsc={() => onClose()}>
      <FormHeader showBorder left={heading} right={saveButton} />
      {tabs && <div className={classes.tabs}>{tabs}</div>}
      {form?.hasSaveFailed && <SaveFailure />}
      <FormContent>{children}</FormContent>
      {footer && <FormFooter>{footer}</FormFooter>}
    </Form>
  );
}

/** The vault of a key that is made inside another record's form: that of the record's credentials. */
export const useVaultOfNewKey = () => maybeApplySharingMode(useMaybeInsideEntity<CredentialsOwner>());
