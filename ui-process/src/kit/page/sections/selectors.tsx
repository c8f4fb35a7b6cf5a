/*
 * Renders the section for value selectors, switches, check marks, tags and type buttons. Two
 * pieces of state, the chosen cipher and an on/off flag, make some samples live, while the others
 * get constants to hold them in one look. Forced is used for the focused switch and the hovered
 * checkbox.
 */
import { useState } from "react";
import {
  ButtonMenuSelector,
  ButtonRowSelector,
  Checkbox,
  KeyExportIcon,
  Switch,
  Switcher,
  Tag,
  TypeButton,
} from "../../index.ts";
import { Examples, Forced, longText, type SectionContent } from "../section.tsx";

/**
 * The start value of the cipher state has to be one of these strings for the selector to open with
 * a choice.
 */
const ciphers = ["ED25519", "ECDSA", "RSA", "DSA"];

export const selectors: SectionContent = {
  id: "selectors",
  title: "Selectors, switches and checkboxes",
  // Content calls hooks, so it has to be rendered as a component; calling it as a plain function
  // would attach its state to the caller.
  Content: () => {
    // Passing the setter as onClick closes the loop: the selector reports an item, the state takes
    // it, and the item returns as selectedItem.
    const [cipher, setCipher] = useState("ECDSA");
    // Both feature selectors and the Switcher write this flag, but only the Switcher reads it. The
    // selectors take isActive from the mapped literals, so choosing "Disable" in the enabled one
    // moves the Switcher further down and leaves the selector's own look as it was.
    const [isOn, setOn] = useState(true);
    // Switches with defaultChecked keep their own state and can be toggled. The checkboxes with a
    // fixed checked prop are marked readOnly, as React warns about a controlled input that has
    // neither a change handler nor that mark. Checkboxes have no visible label here, so slotProps
    // puts an aria-label on the inner input. The boolean of the mapped selectors is turned into a
    // string because a React key can't be a boolean in its typings.
    return (
      <>
        <Examples title="One of a few values" top>
          <div style={{ width: 280 }}>
            <ButtonRowSelector label="Key type" items={ciphers} selectedItem={cipher} onClick={setCipher} />
          </div>
          <div style={{ width: 280 }}>
            <ButtonRowSelector
              alwaysDark
              label="Always dark"
              info="With a line under it"
              items={["AWS", "DigitalOcean", "Azure"]}
              selectedItem="AWS"
              onClick={() => {}}
            />
          </div>
          <div style={{ width: 280 }}>
            <ButtonRowSelector
              label="Too long, and none chosen"
              items={["One", longText, "Three"]}
              selectedItem=""
              onClick={() => {}}
            />
          </div>
        </Examples>
        <Examples title="A feature and its state">
          {[true, false].map((isActive) => (
            <div key={String(isActive)} style={{ width: 260 }}>
              <ButtonMenuSelector
                icon={<KeyExportIcon />}
                title="Agent Forwarding"
                isActive={isActive}
                menuItemHandler={setOn}
                enabledTitle="Enabled"
                disabledTitle="Disabled"
                enableTitle="Enable"
                disableTitle="Disable"
                disabled={!isActive}
              />
            </div>
          ))}
        </Examples>
        <Examples title="Switches">
          <Switch label="Off" />
          <Switch label="On" defaultChecked />
          <Forced state="focus">
            <Switch label="Focused" defaultChecked />
          </Forced>
          <Switch label="Disabled" disabled />
          <Switch label="Disabled" disabled checked />
          <Switcher label="Tells its state" checked={isOn} onChange={setOn} />
          <div style={{ width: 200 }}>
            <Switch fullWidth label={longText} />
          </div>
        </Examples>
        <Examples title="Check marks">
          <Checkbox slotProps={{ input: { "aria-label": "Empty" } }} />
          <Forced state="hover">
            <Checkbox slotProps={{ input: { "aria-label": "Hovered" } }} />
          </Forced>
          <Checkbox checked readOnly slotProps={{ input: { "aria-label": "Checked" } }} />
          <Checkbox indeterminate slotProps={{ input: { "aria-label": "Some" } }} />
          <Checkbox radioIcon checked readOnly slotProps={{ input: { "aria-label": "Radio" } }} />
          <Checkbox
            checked
            readOnly
            customColor="var(--green)"
            slotProps={{ input: { "aria-label": "Green" } }}
          />
          <Checkbox disabled slotProps={{ input: { "aria-label": "Disabled" } }} />
          <Tag name="production" selected />
          <Tag name="staging" uppercase />
          <TypeButton title="SSH" />
          <TypeButton title="Http" open />
        </Examples>
      </>
    );
  },
};
