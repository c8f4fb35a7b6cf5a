import { type ComponentType, useState } from "react";
import { changePassword, changeUsername, deleteAccount } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { explainFailure } from "#shared/failure.ts";
import { dialogPromisify } from "../../base/dialogs/dialog-promisify.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { withStyleWrapper } from "../../kit/dialogs/dialog-frames.tsx";
import { ConfirmDialog, type ConfirmDialogProps } from "../../kit/dialogs/message-dialogs.tsx";
import { InputField, type InputFieldProps } from "../../kit/forms/input-field.tsx";
import { capitalize, ENCRYPTION_PASSWORD_DISPLAY as term } from "../../sign-in/encryption-password.ts";
import { PasswordStrength } from "../../sign-in/password-strength/password-strength.tsx";
import { usePasswordStrength } from "../../sign-in/password-strength/use-password-strength.ts";
import { isOneTimeCodeError } from "../../sign-in/sign-in-errors.ts";

/** Sends a dialog's request again with a one-time code. */
export type RetryWithCode = (authyToken?: string) => Promise<unknown>;

interface ChangeDialogProps {
  /** Gets nothing if the change is done, and the way to finish it if the service asks for a code. */
  onOk(retry: RetryWithCode | undefined): void;
  onClose(): void;
}

const useStyles = defineStyles()({ fields: { display: "flex", flexDirection: "column", gap: 20 } });

/** The required fields and the request of one dialog. After a failure the fields keep what was typed. */
function useChange<Name extends string>(initial: Record<Name, string>, { onOk, onClose }: ChangeDialogProps) {
  const [values, setValues] = useState(initial);
  const [touched, setTouched] = useState<Name[]>([]);
  const [fetching, setFetching] = useState(false);
  const [error, setError] = useState("");

  const field = (name: Name): InputFieldProps => {
    const take = (text: string) => {
      setValues({ ...values, [name]: text });
      if (!touched.includes(name)) setTouched([...touched, name]);
      setError("");
    };
    return {
      required: true,
      fullWidth: true,
      value: values[name],
      error: touched.includes(name) && values[name] === "",
      onChange: ({ target }) => take(target.value),
      onBlur: ({ target }) => take(target.value),
    };
  };
  const submit = async (send: RetryWithCode) => {
    setFetching(true);
    setError("");
    try {
      await send();
      onOk(undefined);
    } catch (failure) {
      if (isOneTimeCodeError(failure)) return onOk(send);
      setError(explainFailure(failure));
      setFetching(false);
    }
  };
  const dialog = (send: RetryWithCode): ConfirmDialogProps => ({
    noAutoFocus: true,
    fetching,
    submitErrorText: error,
    onClose,
    onOk: () => submit(send),
  });
  return { values, field, dialog, hasWrongField: touched.some((name) => values[name] === "") };
}

function ChangePassword(props: ChangeDialogProps) {
  const runner = useWorkflows();
  const { values, field, dialog } = useChange({ oldPassword: "", newPassword: "" }, props);
  const { isPasswordValidForSignUp, ...strength } = usePasswordStrength(values.newPassword, {
    prevPassword: values.oldPassword,
  });
  return (
    <ConfirmDialog
      {...dialog((authyToken) => dispatchRequest(runner, changePassword, { ...values, authyToken }))}
      title={`Change ${term}`}
      confirmButtonTitle="Save"
      // The meter does not look again when the old password is typed last.
      disabled={!isPasswordValidForSignUp || values.newPassword === values.oldPassword}
    >
      <div className={useStyles().classes.fields}>
        <InputField type="password" label={`Old ${term}`} autoFocus {...field("oldPassword")} />
        <InputField type="password" label={`New ${term}`} {...field("newPassword")} />
        <PasswordStrength {...strength} />
      </div>
    </ConfirmDialog>
  );
}

function ChangeEmail(props: ChangeDialogProps) {
  const runner = useWorkflows();
  const { values, field, dialog, hasWrongField } = useChange({ username: "", password: "" }, props);
  return (
    <ConfirmDialog
      {...dialog((authyToken) => dispatchRequest(runner, changeUsername, { ...values, authyToken }))}
      title="Change email"
      confirmButtonTitle="Save"
      disabled={hasWrongField}
    >
      <div className={useStyles().classes.fields}>
        <InputField label="New email" autoFocus {...field("username")} />
        <InputField type="password" label={capitalize(term)} {...field("password")} />
      </div>
    </ConfirmDialog>
  );
}

function DeleteAccount(props: ChangeDialogProps) {
  const runner = useWorkflows();
  const { values, field, dialog } = useChange({ password: "" }, props);
  return (
    <ConfirmDialog
      {...dialog((authyToken) => dispatchRequest(runner, deleteAccount, { ...values, authyToken }))}
      title="Confirm account deletion"
      confirmButtonTitle="Continue"
      buttonColor="regular"
      disabled={values.password === ""}
    >
      <div className={useStyles().classes.fields}>
        <span>
          Deleting an account will remove all of the data associated with this account. You will have 30 days
          to contact us in case you need to reverse this process.
        </span>
        <span>Please enter your {term} to confirm.</span>
        <InputField type="password" label={capitalize(term)} autoFocus {...field("password")} />
      </div>
    </ConfirmDialog>
  );
}

const promised = (Dialog: ComponentType<ChangeDialogProps>) =>
  dialogPromisify.promisify(withStyleWrapper(Dialog));

export const ChangePasswordDialog = promised(ChangePassword);
export const ChangeEmailDialog = promised(ChangeEmail);
export const DeleteAccountDialog = promised(DeleteAccount);
