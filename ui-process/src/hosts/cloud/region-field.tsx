/*
 * Draws the AWS region input with its list of suggestions. A picked suggestion is handed up as it
 * stands, while typed text is trimmed first.
 */
import { awsRegions, formatAwsRegion } from "#shared/records/cloud-names.ts";
import { DownArrowIcon } from "../../kit/index.ts";
import { SuggestingField } from "../../kit/selectors/suggesting-field.tsx";

/**
 * Maps each stored name to its longer text, as "us-west-2" to "us-west-2 - US West (Oregon)". The
 * suggestions are this map's own keys, so describing one finds a text.
 */
const regions = new Map(awsRegions.map((region) => [region.name, formatAwsRegion(region)]));

interface RegionFieldProps {
  region: string;
  disabled: boolean;
  onChange(region: string): void;
}

/** Offers the known regions, and takes any other that the user types. */
export function RegionField({ region, disabled, onChange }: RegionFieldProps) {
  return (
    <SuggestingField
      label="Region"
      disabled={disabled}
      value={region}
      suggestions={[...regions.keys()]}
      describe={(name) => regions.get(name)!}
      onPick={onChange}
      onChange={({ target }) => onChange(target.value.trim())}
      InputProps={{ endAdornment: <DownArrowIcon width={10} height={10} pointerEvents="none" /> }}
    />
  );
}
