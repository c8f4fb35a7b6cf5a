import { useImperativeHandle } from "react";
import type { EditHostProps } from "../../connection-flow/flow-forms.ts";
import { FormPanel, useAutosaveEntityForm, useLocalEntityForm } from "../../forms/index.ts";
import { Button, RelativeSlider } from "../../kit/index.ts";
import { useHostForm } from "./form-rules.ts";
import { HostFormContent } from "./host-form-content.tsx";
import { HostFormPanel } from "./host-form-panel.tsx";

const CONNECT_LABEL = "Start over";

/**
 * The host's panel beside a failed connection. Closing it never waits: the form stays mounted and saves by itself. A
 * host that is not stored is corrected for its connection alone.
 */
export function EditHostSlider({ host, isOpened, onClose, onStartOver, ref }: EditHostProps) {
  const isStored = host.local_id !== null;
  const form = useHostForm(host, isStored ? useAutosaveEntityForm : useLocalEntityForm);
  useImperativeHandle(ref, () => ({ save: form.saveFormInstantly }), [form.saveFormInstantly]);
  return (
    <RelativeSlider isOpened={isOpened && !form.wasRemoved} inTerminal>
      {isStored ? (
        <HostFormPanel
          form={form}
          connectLabel={CONNECT_LABEL}
          connectToHost={onStartOver}
          onClose={onClose}
        />
      ) : (
        <FormPanel
          title="Host Details"
          onClose={onClose}
          footer={
            <Button color="accent" size="large" disabled={!form.isValid} onClick={onStartOver}>
              {CONNECT_LABEL}
            </Button>
          }
        >
          <HostFormContent form={form} />
        </FormPanel>
      )}
    </RelativeSlider>
  );
}
