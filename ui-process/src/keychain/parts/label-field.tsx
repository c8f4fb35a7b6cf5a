/*
 * Draws a text field for a label, in a row with an icon if an icon is named.
 */
import { FormIconRow } from "../../forms/index.ts";
import { FormInputField, type InputFieldProps } from "../../kit/index.ts";

interface LabelFieldProps extends InputFieldProps {
  /** The name of the icon beside the field. */
  icon?: string | false;
}

export function LabelField({ icon, ...fieldProps }: LabelFieldProps) {
  // The caller's props come last and can replace the label.
  const field = <FormInputField label="Label" {...fieldProps} />;
  return icon ? <FormIconRow icon={icon}>{field}</FormIconRow> : field;
}
