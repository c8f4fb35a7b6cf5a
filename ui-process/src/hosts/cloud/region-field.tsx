import { useState } from "react";
import { awsRegions, formatAwsRegion } from "#shared/records/cloud-names.ts";
import { DownArrowIcon, defineStyles, FormInputField, MenuItem, TextFieldDropdown } from "../../kit/index.ts";
import { scrollingArea } from "../../kit/shared-rules.ts";

const useStyles = defineStyles()({
  list: { maxHeight: 150, ...scrollingArea },
  chevron: { width: 10, height: 10, pointerEvents: "none", transition: "transform 0.2s" },
  turned: { transform: "rotate(180deg)" },
});

interface RegionFieldProps {
  region: string;
  disabled: boolean;
  onChange(region: string): void;
}

/** Offers the known regions, and takes any other that the user types. */
export function RegionField({ region, disabled, onChange }: RegionFieldProps) {
  const { classes, cx } = useStyles();
  const [field, setField] = useState<HTMLElement | null>(null);
  const [isOpen, setOpen] = useState(false);
  const choose = (name: string) => {
    onChange(name);
    setOpen(false);
  };
  return (
    <div ref={setField}>
      <FormInputField
        label="Region"
        autoComplete="off"
        disabled={disabled}
        value={region}
        InputProps={{
          endAdornment: <DownArrowIcon className={cx(classes.chevron, isOpen && classes.turned)} />,
        }}
        onChange={({ target }) => onChange(target.value.trim())}
        onClick={() => setOpen(!disabled)}
        onFocus={() => setOpen(true)}
        onBlur={() => setOpen(false)}
      />
      <TextFieldDropdown
        isOpen={isOpen}
        anchorEl={field}
        offset={[5, 5]}
        fadeTime={100}
        disableArrow
        popperFlip
      >
        {/* A press on the list must not take the focus from the field, which would close the list. */}
        <div
          role="menu"
          aria-label="Regions"
          className={classes.list}
          onMouseDown={(event) => event.preventDefault()}
        >
          {awsRegions.map((each) => (
            <MenuItem key={each.name} onClick={() => choose(each.name)}>
              {formatAwsRegion(each)}
            </MenuItem>
          ))}
        </div>
      </TextFieldDropdown>
    </div>
  );
}
