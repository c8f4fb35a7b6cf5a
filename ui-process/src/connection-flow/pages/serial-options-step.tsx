import { useEffect, useState } from "react";
import { supportedCharsets } from "#shared/connecting/constants.ts";
import type { SerialOptions } from "#shared/connecting/serial-options.ts";
import { logger } from "#shared/logger/logger.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { ButtonRowSelector } from "../../kit/selectors/button-row-selector.tsx";
import { SuggestingField } from "../../kit/selectors/suggesting-field.tsx";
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

function SerialOptionsFields({ options, updateOptions, ports }: SerialOptionsFieldsProps) {
  const { classes } = useStyles();
  const [charsetText, setCharsetText] = useState(options.charset ?? "");
  const chooseCharset = (charset: string) => {
    setCharsetText(charset);
    updateOptions({ charset });
  };
  return (
    <div className={classes.fields}>
      <div className={classes.line}>
        <SuggestingField
          // Downwards the list would cover the button that connects.
          opensAbove
          label="Serial Port"
          value={options.path}
          autoFocus
          onChange={({ target }) => updateOptions({ path: target.value.trim() })}
          suggestions={ports.map(({ path }) => path)}
          onPick={(path) => updateOptions({ path })}
        />
        <SuggestingField
          opensAbove
          label="Baud rate"
          type="number"
          slotProps={{ htmlInput: { min: 0 } }}
          value={options.baudRate || ""}
          onChange={({ target }) => {
            const baudRate = target.value === "" ? 0 : Number.parseInt(target.value, 10);
            if (!Number.isNaN(baudRate)) updateOptions({ baudRate });
          }}
          suggestions={commonBaudRates.map(String)}
          onPick={(rate) => updateOptions({ baudRate: Number(rate) })}
        />
      </div>
      <SectionDropdown label="Advanced" cropped>
        <SuggestingField
          opensAbove
          label="Charset"
          value={charsetText}
          onChange={({ target }) => setCharsetText(target.value)}
          onBlur={() => chooseCharset(findCharset(charsetText))}
          suggestions={supportedCharsets}
          onPick={chooseCharset}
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
