/*
 * Builds three sections of the kit page: single fields, select fields and whole forms. Most plain
 * fields are uncontrolled and start from a default value, while the selects and the code field are
 * controlled by local state, so they respond to input. The open option list is driven by the
 * combobox hook directly, with its open flag fixed, so that it can be looked at without a click.
 * The forms put the same fields into headers, cards and hints inside stages as wide as a panel.
 */
import { type ComponentProps, type ReactNode, useState } from "react";
import {
  Card,
  CreatableSelect,
  DropArea,
  ErrorMessage,
  ErrorWarning,
  Form,
  FormBackButton,
  FormCard,
  FormContent,
  FormHeader,
  FormInputField,
  FormSaveButton,
  FormTooltip,
  FormTooltipIcon,
  FormWarning,
  HeaderTitle,
  HelperText,
  Hint,
  InlineButton,
  Input,
  InputField,
  type InputFieldProps,
  SearchIcon,
  Select,
  SelectField,
  Switch,
  shrunkInputLabel,
  TextField,
  TextFieldImpl,
  Typography,
  VerificationCode,
  WarningMessage,
} from "../../index.ts";
import { Option, OptionList } from "../../selectors/option-list.tsx";
import { useCombobox } from "../../selectors/use-combobox.ts";
import { Examples, Forced, longText, type SectionContent, Stage } from "../section.tsx";

/** Fields are shown on cards, so that their labels are as readable as in the program. */
const Column = ({ width = 300, children }: { width?: number; children: ReactNode }) => (
  <Card style={{ display: "flex", flexDirection: "column", gap: 15, width }}>{children}</Card>
);

/**
 * The props are spread last, so anything passed in overrides the example's own setting: a label
 * given here would replace "Hovered" and "Disabled" alike. Values are set with defaultValue, so
 * the fields can be edited without any state in this component.
 */
function FieldStates(props: InputFieldProps) {
  return (
    <>
      <Column>
        <InputField fullWidth label="Address" {...props} />
        <InputField fullWidth placeholder="IP or Hostname" {...props} />
        <InputField fullWidth label="Address" defaultValue="10.0.0.12" {...props} />
        <Forced state="hover">
          <InputField fullWidth label="Hovered" defaultValue="10.0.0.12" {...props} />
        </Forced>
        <InputField fullWidth focused label="Focused" defaultValue="10.0.0.12" {...props} />
        <InputField fullWidth label="Disabled" defaultValue="10.0.0.12" disabled {...props} />
      </Column>
      <Column>
        <InputField fullWidth label="Password" type="password" defaultValue="secret" {...props} />
        <InputField
          fullWidth
          label="Port"
          defaultValue="99999"
          error={{ message: "A port is at most 65535." }}
          {...props}
        />
        <InputField
          fullWidth
          label="Port"
          defaultValue="23"
          warning
          helperText="Telnet sends passwords in the clear."
          {...props}
        />
        <InputField
          fullWidth
          placeholder="Search"
          InputProps={{ startAdornment: <SearchIcon /> }}
          {...props}
        />
        <InputField fullWidth label="Far too long" defaultValue={longText} {...props} />
      </Column>
    </>
  );
}

export const fields: SectionContent = {
  id: "fields",
  title: "Fields",
  // Holds the state of the controlled examples, so it has to be rendered as a component. Each
  // change renders the whole section again, but uncontrolled fields keep what was typed into them.
  Content: () => {
    // Typing arrives as a change event, from which target.value is taken, while onPaste is handed
    // setCode directly and so replaces the whole code with what it receives. The second code field
    // has a fixed value and an empty onChange, so it keeps showing "WRONG" next to its error.
    const [code, setCode] = useState("K7Q2");
    // Holds the value of an item and not its name: "ssh" selects the entry shown as "SSH". A start
    // value that matches no item would leave the field without a selected entry.
    const [protocol, setProtocol] = useState("ssh");
    return (
      <>
        <Examples title="Input fields" top>
          <FieldStates />
        </Examples>
        <Examples title="Several lines, bare text, one of a list" top>
          <Column>
            <InputField
              fullWidth
              multiline
              minRows={3}
              label="Start-up snippet"
              defaultValue={"cd /srv\nls -la"}
            />
            <FormInputField placeholder="In a row of a form" {...shrunkInputLabel} label="Label" />
          </Column>
          <Column>
            <TextField label="Name" defaultValue="Production" />
            <Select
              label="Protocol"
              value={protocol}
              onChange={setProtocol}
              items={[
                { name: "SSH", value: "ssh" },
                { name: "Telnet", value: "telnet" },
                { name: "Mosh", value: "mosh" },
              ]}
            />
            <Input placeholder="Text without a frame" />
          </Column>
        </Examples>
        <Examples title="A code, and fields with a line" top>
          <Column>
            <VerificationCode
              fullWidth
              value={code}
              onChange={({ target }) => setCode(target.value)}
              onPaste={setCode}
            />
            <VerificationCode
              fullWidth
              value="WRONG"
              onChange={() => {}}
              error={{ message: "This code has expired." }}
            />
          </Column>
          <Column>
            <TextFieldImpl label="Standard" defaultValue="Text" />
            <TextFieldImpl label="Error" defaultValue="Text" error helperText="Required" />
            <TextFieldImpl
              label="Filled"
              variant="filled"
              defaultValue="Text"
              helperText="Always on light grey"
            />
          </Column>
        </Examples>
        <Examples title="Lines under a field or a form">
          <div>
            <HelperText>A status</HelperText>
            <HelperText status="success">Successfully connected to the cloud</HelperText>
            <ErrorMessage>An error</ErrorMessage>
            <WarningMessage>A warning</WarningMessage>
            <FormWarning>This password was found in a list of leaked ones.</FormWarning>
            <FormTooltip>Use at least 8 characters.</FormTooltip>
            <FormTooltip icon={<FormTooltipIcon isFailed />}>Add a digit.</FormTooltip>
            <ErrorWarning enter errorMessage="Wrong e-mail or password" />
          </div>
        </Examples>
      </>
    );
  },
};

/**
 * Serves as the options of the creatable selects and as the rows of the open list. The names
 * double as React keys there, so they must be unique.
 */
const packages = ["Deployment", "Docker", "Maintenance"];

/**
 * Wraps CreatableSelect with the state that it needs. The caller's props are spread before
 * options, value, onAdd and onRemove, so those four cannot be replaced from outside; the starting
 * choice comes in through chosen instead.
 */
function Packages({
  chosen = [],
  ...props
}: Partial<ComponentProps<typeof CreatableSelect>> & { chosen?: string[] }) {
  // The chosen prop is read on the first render only; changing it later has no effect. It defaults
  // to an empty list, which shows the placeholder case.
  const [value, setValue] = useState(chosen);
  // With isMulti a new text is appended: ["Deployment", "Docker"] plus "Maintenance" gives all
  // three. Without it the list is replaced, so it never grows past the one new text. Texts need
  // not come from the options, and removal goes by text, so it takes out every equal entry. Each
  // change builds a new array, which React needs to notice it.
  return (
    <CreatableSelect
      {...props}
      options={packages}
      value={value}
      onAdd={(text) => setValue(props.isMulti ? [...value, text] : [text])}
      onRemove={(text) => setValue(value.filter((each) => each !== text))}
    />
  );
}

/**
 * Keeps an option list open inside the page. The flag isOpen is constantly true and onClose does
 * nothing, so neither the keyboard nor a click elsewhere can close it through this hook.
 */
function OpenCombobox() {
  // The list is positioned against this element, which does not exist during the first render.
  // Keeping it in state makes React render again once the div is mounted, and only then is
  // OptionList added.
  const [anchor, setAnchor] = useState<HTMLDivElement | null>(null);
  // Starts at 1, so "Docker" is highlighted while the row at index 0, "Deployment", is marked as
  // chosen. The two looks can thus be compared on separate rows.
  const [highlighted, setHighlighted] = useState(1);
  // The count has to equal the number of Option rows below, whose indexes run from 0 to count - 1,
  // here 0 to 2. Both come from the same array, so they stay in step when a package is added.
  const combobox = useCombobox({
    isOpen: true,
    count: packages.length,
    highlighted,
    onHighlight: setHighlighted,
    // Choosing changes nothing, because the chosen mark is tied to index 0 and not to any state.
    onChoose() {},
    onClose() {},
  });
  // The input and the list are given the same combobox object, which links the field to the
  // highlighted row. The list skips the portal, so it is rendered within the stage and not at the
  // end of the body; the stage's height of 190 therefore has to leave room for it.
  return (
    <Stage width={300} height={190}>
      <div ref={setAnchor} style={{ margin: 20 }}>
        <InputField fullWidth placeholder="Add a Package" slotProps={{ htmlInput: combobox.inputProps }} />
      </div>
      {anchor && (
        <OptionList combobox={combobox} anchor={anchor} fullWidth disablePortal>
          {packages.map((name, index) => (
            <Option key={name} combobox={combobox} index={index} isChosen={index === 0}>
              {name}
            </Option>
          ))}
        </OptionList>
      )}
    </Stage>
  );
}

export const selects: SectionContent = {
  id: "selects",
  title: "Select fields",
  // The examples cover an empty field, two of three packages, a single one with an icon in front,
  // and a disabled field with all three. The slices take from the start of the list, so reordering
  // the packages changes what is shown as chosen.
  Content: () => {
    // The type admits undefined because SelectField's onChange is given this setter as it is. The
    // start value must match an item's value, "AUTO", and not its name, "Auto".
    const [version, setVersion] = useState<string | undefined>("AUTO");
    return (
      <>
        <Examples title="Picked or typed anew" top>
          <Column width={380}>
            <Packages placeholder="Add a Package" />
            <Packages isMulti chosen={packages.slice(0, 2)} />
            <Packages chosen={packages.slice(0, 1)} startAdornment={<SearchIcon />} />
            <Packages isMulti isDisabled chosen={packages} />
          </Column>
        </Examples>
        <Examples title="Open">
          <OpenCombobox />
        </Examples>
        <Examples title="One of a short list">
          <div style={{ width: 300 }}>
            <SelectField
              title={<Typography>IP Version</Typography>}
              value={version}
              onChange={setVersion}
              items={[
                { name: "Auto", value: "AUTO" },
                { name: "IPv4", value: "IPv4" },
                { name: "IPv6", value: "IPv6" },
              ]}
            />
          </div>
        </Examples>
      </>
    );
  },
};

export const forms: SectionContent = {
  id: "forms",
  title: "Forms",
  // The first form has an onSubmit and a save button, the second an onEsc and a back button, like
  // a form opened from within another. All handlers are empty, so the examples stay as they are.
  // The list of hint colours is marked "as const" to keep its entries literal types; as plain
  // strings they would not fit a prop that takes only certain names.
  Content: () => (
    <Examples title="In a panel, and a form inside it" top>
      <Stage width={320} height={520}>
        <Form onSubmit={() => {}}>
          <FormHeader
            showBorder
            left={
              <HeaderTitle title="Host Details">
                <Typography variant="body2">Personal vault</Typography>
              </HeaderTitle>
            }
            right={<FormSaveButton />}
          />
          <FormContent>
            <FormCard>
              <Typography bold>Address</Typography>
              <FormInputField defaultValue="10.0.0.12" />
            </FormCard>
            <Hint
              color="promo"
              size="medium"
              icon="info"
              title="Same credentials on 4 hosts"
              body={
                <>
                  Merge them for easy updates. <InlineButton color="accent">Create an identity</InlineButton>
                </>
              }
              onClose={() => {}}
            />
            <FormCard>
              <Typography bold>General</Typography>
              <FormInputField placeholder="Label" />
              <FormInputField placeholder="Parent Group" />
              <Switch fullWidth label="Agent Forwarding" defaultChecked />
              <DropArea onDropFile={() => {}}>Drop a file here</DropArea>
            </FormCard>
          </FormContent>
        </Form>
      </Stage>
      <Stage width={320} height={520}>
        <Form onEsc={() => {}}>
          <FormHeader
            left={
              <>
                <FormBackButton />
                <HeaderTitle title={longText} />
              </>
            }
          />
          <FormContent>
            {(["error", "warning", "success", "general", "promo"] as const).map((color) => (
              <Hint
                key={color}
                color={color}
                size="small"
                icon="warning"
                body={`A hint of the kind "${color}".`}
              />
            ))}
          </FormContent>
        </Form>
      </Stage>
    </Examples>
  ),
};
