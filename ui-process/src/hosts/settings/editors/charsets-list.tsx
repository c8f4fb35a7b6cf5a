/*
 * Offers the supported charsets as a searchable list and reports the one that is clicked. There is
 * no save step: a click is the choice, and Escape or the back button leaves without calling
 * onClick. The search text lives in this component, so a newly mounted list starts unfiltered.
 */
import { useState } from "react";
import { supportedCharsets } from "#shared/connecting/constants.ts";
import { FormSection } from "../../../forms/index.ts";
import {
  Form,
  FormBackButton,
  FormContent,
  FormHeader,
  HeaderTitle,
  List,
  PickerItem,
} from "../../../kit/index.ts";
import { CompactSearch, filterBySearch } from "../../../lists/index.ts";

export function CharsetsList({
  onClick,
  onClose,
}: {
  onClick: (charset: string) => void;
  onClose: () => void;
}) {
  const [search, setSearch] = useState("");
  const heading = (
    <>
      <FormBackButton onClick={onClose} />
      <HeaderTitle title="Select Charset" />
    </>
  );
  return (
    <Form aria-label="Select Charset" onEsc={onClose}>
      <FormHeader showBorder left={heading} />
      <FormContent>
        <div>
          <CompactSearch
            isOnlySearch
            withoutMargins
            search={search}
            onChange={(change) => setSearch(change.search)}
          />
        </div>
        <FormSection title="Charsets">
          <List>
            {supportedCharsets
              .filter((charset) => filterBySearch(search, charset))
              .map((charset) => (
                <PickerItem
                  key={charset}
                  title={charset}
                  disableIcons
                  onClick={() => {
                    // The choice is reported before closing, so the parent has the new value by
                    // the time it is asked to take the list away.
                    onClick(charset);
                    onClose();
                  }}
                />
              ))}
          </List>
        </FormSection>
      </FormContent>
    </Form>
  );
}
