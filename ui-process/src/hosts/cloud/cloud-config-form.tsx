/*
 * Draws a switch that ties a group to a cloud account and, while it is on, the choice of cloud,
 * its settings and the check of its credentials. The config is not kept here: null means off, and
 * each change goes up through onConfigChange as a whole config and comes back as a prop.
 */
import { useEffect, useRef } from "react";
import { type AnyCloudConfig, createCloudConfig } from "#shared/records/cloud-config.ts";
import { formattedCloudTypes } from "#shared/records/cloud-names.ts";
import { defineStyles, FormCard, Hint, InfoIcon, Switcher, Tooltip } from "../../kit/index.ts";
import { CloudChoice, CloudFields } from "./cloud-fields.tsx";
import { CredentialsChecker } from "./credentials-checker.tsx";

interface CloudConfigFormProps {
  cloudConfig: AnyCloudConfig | null;
  onConfigChange(config: AnyCloudConfig | null): void;
  shouldDisableFormFields: boolean;
}

const useStyles = defineStyles()({
  label: { display: "inline-flex", alignItems: "center", gap: 6 },
  hint: { display: "inline-flex", color: "var(--text-secondary)" },
});

/** The card of a group's form that ties the group to a cloud account. */
export function CloudConfigForm({
  cloudConfig,
  onConfigChange,
  shouldDisableFormFields: disabled,
}: CloudConfigFormProps) {
  const { classes } = useStyles();
  const switchRow = useRef<HTMLDivElement>(null);
  const isOn = cloudConfig !== null;
  // Holds the first render's value at the start, so a form that opens with the switch on does not
  // scroll. Only a later change from off to on does.
  const wasOn = useRef(isOn);
  useEffect(() => {
    // The old value must be compared before the next line overwrites it, or the change could no
    // longer be told.
    if (isOn && !wasOn.current) switchRow.current?.scrollIntoView({ behavior: "smooth", block: "nearest" });
    wasOn.current = isOn;
  }, [isOn]);

  const label = (
    <span className={classes.label}>
      Cloud Sync
      <Tooltip title="Keep your cloud service synced with this group." describeChild>
        <span className={classes.hint}>
          <InfoIcon />
        </span>
      </Tooltip>
    </span>
  );
  // Switching off hands up null and so drops the typed settings; switching on again starts from a
  // fresh AWS config. Another cloud type is likewise built from its type alone, so no setting
  // carries over.
  return (
    <FormCard role="form" aria-label="Cloud config form">
      <div ref={switchRow}>
        <Switcher
          fullWidth
          label={label}
          checked={isOn}
          disabled={disabled}
          onChange={(on) => onConfigChange(on ? createCloudConfig({ cloudType: "aws" }) : null)}
        />
      </div>
      {cloudConfig && (
        <>
          <Hint
            color="general"
            size="small"
            icon={InfoIcon}
            body="Cloud keys and tokens are saved in local encrypted storage and never leave your device."
          />
          <CloudChoice
            label="Cloud Type"
            names={formattedCloudTypes}
            value={cloudConfig.cloudType}
            disabled={disabled}
            onChange={(cloudType) => onConfigChange(createCloudConfig({ cloudType }))}
          />
          <CloudFields config={cloudConfig} disabled={disabled} onConfigChange={onConfigChange} />
          <CredentialsChecker config={cloudConfig} />
        </>
      )}
    </FormCard>
  );
}
