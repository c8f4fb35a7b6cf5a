import type { NewKeyFormProps } from "../../connection-flow/flow-forms.ts";
import { useLocalEntityForm } from "../../forms/index.ts";
import { KeySubForm } from "./key-sub-form.tsx";

/** Makes a key for a waiting connection, which stores it itself. */
export const KeyForConnection = (props: NewKeyFormProps) => (
  <KeySubForm
    {...props}
    displayPublicKeyField={false}
    displayImportSection={false}
    useSaveFormHook={useLocalEntityForm}
  />
);
