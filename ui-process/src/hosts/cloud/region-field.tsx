import { useState } from "react";
import { awsRegions, formatAwsRegion } from "#shared/records/cloud-names.ts";
import { DownArrowIcon, defineStyles, FormInputField } from "../../kit/index.ts";
import { Option, OptionList } from "../../kit/selectors/option-list.tsx";
import { useCombobox } from "../../kit/selectors/use-combobox.ts";

const useStyles = defineStyles()({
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
  const [highlighted, setHighlighted] = useState(-1);
  const open = () => {
    setOpen(!disabled);
    setHighlighted(awsRegions.findIndex(({ name }) => name === region));
  };
  const combobox = useCombobox({
    isOpen,
    count: awsRegions.length,
    highlighted,
    onHighlight: setHighlighted,
    onChoose(index) {
      onChange(awsRegions[index]!.name);
      setOpen(false);
    },
    onClose: () => setOpen(false),
    otherKeys: { ArrowDown: open, ArrowUp: open },
  });
  return (
    <div ref={setField}>
      <FormInputField
        label="Region"
        disabled={disabled}
        value={region}
        InputProps={{
          endAdornment: <DownArrowIcon className={cx(classes.chevron, isOpen && classes.turned)} />,
        }}
        slotProps={{ htmlInput: { ...combobox.inputProps, onFocus: open, onBlur: () => setOpen(false) } }}
        onChange={({ target }) => {
          onChange(target.value.trim());
          setHighlighted(-1);
        }}
        onClick={open}
      />
      {isOpen && field && (
        <OptionList combobox={combobox} anchor={field} aria-label="Regions">
          {awsRegions.map((each, index) => (
            <Option key={each.name} combobox={combobox} index={index} isChosen={each.name === region}>
              {formatAwsRegion(each)}
            </Option>
          ))}
        </OptionList>
      )}
    </div>
  );
}
