import { useEffect, useRef, useState } from "react";
import { supportedCharsets } from "#shared/connecting/constants.ts";
import type { SerialOptions } from "#shared/connecting/serial-options.ts";
import { logger } from "#shared/logger/logger.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { FormInputField, type InputFieldProps } from "../../kit/forms/input-field.tsx";
import { ButtonRowSelector } from "../../kit/selectors/button-row-selector.tsx";
import { Option, OptionList } from "../../kit/selectors/option-list.tsx";
import { useCombobox } from "../../kit/selectors/use-combobox.ts";
import { useServiceProviders } from "../../services/service-providers-context.ts";
import { useContinueKey } from "../controls/use-continue-key.ts";
import type { FlowPageProps } from "../page-props.ts";
import { useStepValues } from "../use-step-values.ts";
import { ActionBar, CloseButton, FlowButton, FlowPageLayout } from "./page-layout.tsx";
import { SectionDropdown } from "./section-dropdown.tsx";

const defaultSerialOptions = {
  path: "",
  baudRate: 9600,
  dataBits: 8,
  stopBits: 1,
  parity: "none",
  controlFlow: "none",
  charset: supportedCharsets[0],
} as const satisfies SerialOptions;

const useStyles = defineStyles()({
  // Only the fields scroll, so that "Connect" stays in the window. The padding is room for labels and scroll bar.
  fields: {
    display: "flex",
    flexDirection: "column",
    gap: 15,
    minHeight: 60,
    margin: "-10px -14px 0 0",
    padding: "10px 6px 0 0",
    scrollbarGutter: "stable",
    overflowY: "auto",
    "& > *": { flexShrink: 0 },
  },
  // Side by side, the list of the one field never covers the other.
  line: { display: "grid", gridTemplateColumns: "2fr minmax(110px, 1fr)", gap: 10 },
});

const commonBaudRates = [300, 1200, 2400, 4800, 9600, 19_200, 38_400, 57_600, 115_200, 230_400, 921_600];
const dataBits = [5, 6, 7, 8] as const;
const stopBits = [1, 1.5, 2] as const;
const flowControls = {
  None: "none",
  "RTS/CTS": "rtscts",
  "XON/XOFF": "xonxoff",
  "DSR/DTR": "dsrdtr",
} as const;
const parities = { None: "none", Even: "even", Odd: "odd", Mark: "mark", Space: "space" } as const;

/** Asks for the settings of a serial connection. */
export function SerialOptionsStep({
  connection,
  setConnection,
  isTabActive,
  onClose,
  onSubmit,
}: FlowPageProps) {
  const [stored, update] = useStepValues(connection.id, "serialOptions");
  const options: SerialOptions = { ...defaultSerialOptions, ...stored };
  const ports = useSerialPorts();
  useEffect(() => {
    if (ports[0] && !options.path) update({ path: ports[0].path });
  }, [ports.length]);

  const canConnect = Boolean(options.path && options.baudRate);
  const connect = () => {
    if (!canConnect) return;
    const next = connection.clone({ serialOptions: options });
    setConnection(next);
    onSubmit(next);
  };
  useContinueKey(isTabActive, connect);
  if (!isTabActive) return null;
  return (
    <FlowPageLayout onSubmit={connect}>
      <SerialOptionsFields options={options} updateOptions={update} ports={ports} />
      <ActionBar
        left={<CloseButton onClose={onClose} />}
        right={
          <FlowButton color="accent" disabled={!canConnect} onClick={connect}>
            Connect
          </FlowButton>
        }
      />
    </FlowPageLayout>
  );
}

function useSerialPorts(): { path: string }[] {
  const serviceProviders = useServiceProviders();
  const [ports, setPorts] = useState<{ path: string }[]>([]);
  useEffect(() => {
    let isShown = true;
    serviceProviders.listSerialPorts().then(
      (paths) => isShown && setPorts(paths.map((path) => ({ path }))),
      (error) => logger.exception("The serial ports could not be listed", error),
    );
    return () => {
      isShown = false;
    };
  }, [serviceProviders]);
  return ports;
}

interface SerialOptionsFieldsProps {
  options: SerialOptions;
  updateOptions: (changes: Partial<SerialOptions>) => void;
  ports: readonly { path: string }[];
}

export function SerialOptionsFields({ options, updateOptions, ports }: SerialOptionsFieldsProps) {
  const { classes } = useStyles();
  const [charsetText, setCharsetText] = useState(options.charset ?? "");
  const chooseCharset = (charset: string) => {
    setCharsetText(charset);
    updateOptions({ charset });
  };
  return (
    <div className={classes.fields}>
      <div className={classes.line}>
        <FieldWithSuggestions
          label="Serial Port"
          value={options.path}
          autoFocus
          onChange={({ target }) => updateOptions({ path: target.value.trim() })}
          suggestions={ports.map(({ path }) => path)}
          onChoose={(path) => updateOptions({ path })}
        />
        <FieldWithSuggestions
          label="Baud rate"
          type="number"
          slotProps={{ htmlInput: { min: 0 } }}
          value={options.baudRate || ""}
          onChange={({ target }) => {
            const baudRate = target.value === "" ? 0 : Number.parseInt(target.value, 10);
            if (!Number.isNaN(baudRate)) updateOptions({ baudRate });
          }}
          suggestions={commonBaudRates.map(String)}
          onChoose={(rate) => updateOptions({ baudRate: Number(rate) })}
        />
      </div>
      <SectionDropdown label="Advanced" cropped>
        <FieldWithSuggestions
          label="Charset"
          value={charsetText}
          onChange={({ target }) => setCharsetText(target.value)}
          onBlur={() => chooseCharset(findCharset(charsetText))}
          suggestions={supportedCharsets}
          onChoose={chooseCharset}
        />
        <Row
          label="Data bits"
          items={dataBits}
          value={options.dataBits ?? 8}
          onChange={(bits) => updateOptions({ dataBits: bits })}
        />
        <Row
          label="Stop bits"
          items={stopBits}
          value={options.stopBits ?? 1}
          onChange={(bits) => updateOptions({ stopBits: bits })}
        />
        <LabelledRow
          label="Flow Control"
          values={flowControls}
          value={options.controlFlow ?? "none"}
          onChange={(controlFlow) => updateOptions({ controlFlow })}
        />
        <LabelledRow
          label="Parity"
          values={parities}
          value={options.parity ?? "none"}
          onChange={(parity) => updateOptions({ parity })}
        />
      </SectionDropdown>
    </div>
  );
}

/** The first charset whose name contains what was typed. */
const findCharset = (text: string): string =>
  supportedCharsets.find((name) => name.toLowerCase().includes(text.toLowerCase())) ?? "UTF-8";

interface RowProps<Value> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
}

function Row<Value extends number>({
  label,
  items,
  value,
  onChange,
}: RowProps<Value> & { items: readonly Value[] }) {
  return (
    <ButtonRowSelector
      label={label}
      items={items.map(String)}
      selectedItem={String(value)}
      onClick={(item) => onChange(items.find((each) => String(each) === item)!)}
    />
  );
}

function LabelledRow<Value extends string>({
  label,
  values,
  value,
  onChange,
}: RowProps<Value> & { values: Record<string, Value> }) {
  const labels = Object.keys(values);
  return (
    <ButtonRowSelector
      label={label}
      items={labels}
      selectedItem={labels.find((each) => values[each] === value) ?? labels[0]!}
      onClick={(item) => onChange(values[item]!)}
    />
  );
}

const above = { placement: "top-start", offset: [0, 5], flips: true } as const;

interface FieldWithSuggestionsProps extends InputFieldProps {
  suggestions: readonly string[];
  onChoose: (suggestion: string) => void;
}

/** A text field with a list of usual values, which what is typed narrows. */
function FieldWithSuggestions({
  suggestions,
  onChoose,
  onChange,
  onBlur,
  value,
  slotProps,
  ...fieldProps
}: FieldWithSuggestionsProps) {
  const [isOpen, setOpen] = useState(false);
  const [typed, setTyped] = useState<string>();
  const [highlighted, setHighlighted] = useState(-1);
  const frame = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const isPrefilled = typed === undefined;
  useEffect(() => {
    // Typing then replaces what the page has filled in.
    if (isPrefilled && document.activeElement === field.current) field.current?.select();
  }, [value, isPrefilled]);
  const fitting = suggestions.filter((each) => each.toLowerCase().includes(typed?.toLowerCase() ?? ""));
  // It would cover the button below without offering anything more.
  const isComplete = fitting.length === 1 && fitting[0] === typed;
  const isListShown = isOpen && fitting.length > 0 && !isComplete;
  const open = () => setOpen(true);
  const close = () => {
    setOpen(false);
    setTyped(undefined);
    setHighlighted(-1);
  };
  const combobox = useCombobox({
    isOpen: isListShown,
    count: fitting.length,
    highlighted,
    onHighlight: setHighlighted,
    onChoose(index) {
      onChoose(fitting[index]!);
      close();
    },
    onClose: close,
    otherKeys: { ArrowDown: open, ArrowUp: open },
  });
  return (
    <div ref={frame}>
      <FormInputField
        {...fieldProps}
        value={value}
        inputRef={field}
        slotProps={{ htmlInput: { ...slotProps?.htmlInput, ...combobox.inputProps } }}
        // Not for the focus that the page gives by itself: the list would cover the page before anybody has seen it.
        onFocus={({ target, relatedTarget }) =>
          setOpen(Boolean(target.closest("form")?.contains(relatedTarget)))
        }
        onClick={open}
        onChange={(event) => {
          open();
          setTyped(event.target.value);
          setHighlighted(-1);
          onChange?.(event);
        }}
        onBlur={(event) => {
          close();
          onBlur?.(event);
        }}
      />
      {isListShown && frame.current && (
        // Downwards it would cover the button that connects.
        <OptionList combobox={combobox} anchor={frame.current} fullWidth position={above}>
          {fitting.map((suggestion, index) => (
            <Option
              key={suggestion}
              combobox={combobox}
              index={index}
              isChosen={suggestion === String(value)}
            >
              {suggestion}
            </Option>
          ))}
        </OptionList>
      )}
    </div>
  );
}
