/*
 * Shows a record's telnet settings as a card whose charset and theme rows share one section
 * object, with a list of charsets that opens in a slider and stores its pick through the section's
 * change.
 */
import { useState } from "react";
import { FieldButton, FormSlider } from "../../forms/index.ts";
import { CharsetIcon } from "../forms/form-icons.ts";
import { CharsetsList } from "./editors/charsets-list.tsx";
import { SectionCard } from "./section-card.tsx";
import { CharsetRow, ThemeRow } from "./terminal-rows.tsx";
import { type SectionProps, useSection } from "./use-section.ts";

export function TelnetConfigForm(props: SectionProps) {
  const section = useSection("telnet", props);
  const [isListOpen, setListOpen] = useState(false);
  const closeList = () => setListOpen(false);
  // CharsetRow gets undefined in place of this button when the section is disabled, and falls back
  // to its plain icon.
  const listButton = (
    <FieldButton name="Select Charset" tooltip="Select Charset" onClick={() => setListOpen(true)}>
      <CharsetIcon />
    </FieldButton>
  );
  return (
    <SectionCard section={section}>
      <CharsetRow section={section} icon={section.disabled ? undefined : listButton} />
      <ThemeRow section={section} />
      <FormSlider open={isListOpen} onClose={closeList}>
        <CharsetsList onClick={(charset) => section.change({ charset })} onClose={closeList} />
      </FormSlider>
    </SectionCard>
  );
}
