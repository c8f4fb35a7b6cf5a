import { useState } from "react";
import type { LocalhostCredentials } from "#shared/state/localhost.ts";
import { dialogPromisify } from "../base/dialogs/dialog-promisify.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { withStyleWrapper } from "../kit/dialogs/dialog-frames.tsx";
import { ConfirmDialog } from "../kit/dialogs/message-dialogs.tsx";
import { InputField, type InputFieldProps } from "../kit/forms/input-field.tsx";

type FieldName = "port" | "username" | "password";

const useStyles = defineStyles()({
  fields: { display: "grid", gridTemplateColumns: "1fr 80px", gap: "20px 10px" },
  wide: { gridColumn: "span 2" },
});

interface CredentialsDialogProps {
  dark?: boolean;
  onOk(credentials: LocalhostCredentials | undefined): void;
}

function CredentialsDialog({ dark, onOk }: CredentialsDialogProps) {
  const { classes } = useStyles();
  const [values, setValues] = useState({ address: "127.0.0.1", port: "22", username: "", password: "" });
  const [touched, setTouched] = useState<Partial<Record<FieldName, true>>>({});
  const field = (name: FieldName): InputFieldProps => ({
    required: true,
    value: values[name],
    error: touched[name] && values[name] === "",
    onBlur: () => setTouched({ ...touched, [name]: true }),
    onChange({ target: { value } }) {
      setValues({ ...values, [name]: name === "port" ? value.trim() : value });
      setTouched({ ...touched, [name]: true });
    },
  });
  return (
    <ConfirmDialog
      title="Enter required fields"
      dark={dark}
      noAutoFocus
      disabled={Object.values(values).some((text) => text.trim() === "")}
      onOk={() => onOk(values)}
      onClose={() => onOk(undefined)}
    >
      <div className={classes.fields}>
        <InputField label="Address" value={values.address} disabled />
        <InputField label="Port" {...field("port")} />
        <InputField label="User" autoFocus className={classes.wide} {...field("username")} />
        <InputField label="Password" type="password" className={classes.wide} {...field("password")} />
      </div>
    </ConfirmDialog>
  );
}

const ask = dialogPromisify.promisify(withStyleWrapper(CredentialsDialog));

/** Asks how a sandboxed installation logs in to this machine. Resolves to nothing when it is closed. */
export const LocalhostCredentialsDialog = (props: { dark?: boolean }) => ask(props).catch(() => undefined);
