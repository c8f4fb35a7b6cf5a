/*
 * Shows the inputs that fit the config's cloud type and turns each edit into a new config. The
 * fields hold no state of their own: an edit is merged into the current config, rebuilt by
 * createCloudConfig and handed to onConfigChange, and its value returns through the config prop.
 * The button row is exported as well, because the cloud type itself is chosen with it.
 */
import {
  type AnyCloudConfig,
  type AwsConfigFields,
  type AzureConfigFields,
  createCloudConfig,
  type DigitalOceanConfigFields,
} from "#shared/records/cloud-config.ts";
import { formattedIpAddressType, formattedServiceType } from "#shared/records/cloud-names.ts";
import { ButtonRowSelector, defineStyles, FormInputField } from "../../kit/index.ts";
import { RegionField } from "./region-field.tsx";

/**
 * The settings of the three clouds in one flat type, so that the same two helpers serve them all.
 * Without cloudType in it, an edit made here cannot turn the config into that of another cloud.
 */
type Settings = Omit<AwsConfigFields, "cloudType"> &
  Omit<AzureConfigFields, "cloudType"> &
  Omit<DigitalOceanConfigFields, "cloudType">;

const useStyles = defineStyles()({
  // The label of a filled field stands on its upper edge, and needs room.
  fields: { display: "flex", flexDirection: "column", gap: 15, marginTop: 6 },
  choice: { "& > :first-of-type": { marginTop: 0 } },
  disabled: { opacity: 0.5 },
});

interface CloudFieldsProps {
  config: AnyCloudConfig;
  disabled: boolean;
  onConfigChange(config: AnyCloudConfig): void;
}

/** The credentials and options of the chosen cloud. */
export function CloudFields({ config, disabled, onConfigChange }: CloudFieldsProps) {
  // The changed settings are spread last so that they win over the current ones, while cloudType
  // and the untouched settings come along from config.
  const change = (changed: Partial<Settings>) => onConfigChange(createCloudConfig({ ...config, ...changed }));
  // The cast allows reading a name that the config's own type may lack, so each call below stands
  // under the check for its cloud type. Text is trimmed at each change: a pasted " abc " is handed
  // up as "abc".
  const field = (label: string, name: keyof Settings, type = "text") => (
    <FormInputField
      label={label}
      type={type}
      autoComplete="off"
      disabled={disabled}
      value={(config as Partial<Settings>)[name]}
      onChange={({ target }) => change({ [name]: target.value.trim() })}
    />
  );

  return (
    <div className={useStyles().classes.fields}>
      {config.cloudType === "DigitalOcean" && field("Token", "token", "password")}
      {config.cloudType === "azure" && (
        <>
          {field("Tenant ID", "tenant_id")}
          {field("Client ID", "client_id")}
          {field("Client Secret", "client_secret", "password")}
        </>
      )}
      {config.cloudType === "aws" && (
        <>
          <RegionField region={config.region} disabled={disabled} onChange={(region) => change({ region })} />
          {field("Access Key ID", "accessKeyId")}
          {field("Secret Access Key", "secretAccessKey", "password")}
          <CloudChoice
            label="Service"
            names={formattedServiceType}
            value={config.serviceType}
            disabled={disabled}
            onChange={(serviceType) => change({ serviceType })}
          />
          <CloudChoice
            label="IP address type"
            names={formattedIpAddressType}
            value={config.ipAddressType}
            disabled={disabled}
            onChange={(ipAddressType) => change({ ipAddressType })}
          />
        </>
      )}
    </div>
  );
}

interface CloudChoiceProps<Value extends string> {
  label: string;
  /** What the user reads for each stored value. */
  names: Record<Value, string>;
  value: Value;
  disabled: boolean;
  /** Not called for a click on the value that is chosen already. */
  onChange(value: Value): void;
}

export function CloudChoice<Value extends string>({
  label,
  names,
  value,
  disabled,
  onChange,
}: CloudChoiceProps<Value>) {
  const { classes, cx } = useStyles();
  const choose = (name: string) => {
    // The button row reports the name that the user reads, so the stored value is looked up
    // backwards. The names of one record must differ, since for two equal ones the first key would
    // be found. A match exists because the buttons are made from the same record.
    const chosen = (Object.keys(names) as Value[]).find((each) => names[each] === name)!;
    if (chosen !== value) onChange(chosen);
  };
  // The inert attribute keeps clicks and keyboard focus away from the whole row, and the class
  // dims it to show this.
  return (
    <div inert={disabled} className={cx(disabled && classes.disabled)}>
      <ButtonRowSelector
        label={label}
        items={Object.values(names)}
        selectedItem={names[value]}
        className={classes.choice}
        onClick={choose}
      />
    </div>
  );
}
