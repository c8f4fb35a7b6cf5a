import { useImperativeHandle } from "react";
import type { EditHostProps } from "../../connection-flow/flow-forms.ts";
import { useAutosaveEntityForm } from "../../forms/index.ts";
import { RelativeSlider } from "../../kit/index.ts";
import { useHostForm } from "./form-rules.ts";
import { HostFormPanel } from "./host-form-panel.tsx";

/** The host's panel beside a failed connection. Closing it never waits: the form stays mounted and saves by itself. */
export function EditHostSlider({ host, isOpened, onClose, onStartOver, ref }: EditHostProps) {
  const form = useHostForm(host, useAutosaveEntityForm);
  useImperativeHandle(ref, () => ({ save: form.saveFormInstantly }), [form.saveFormInstantly]);
  return (
    <RelativeSlider isOpened={isOpened && !form.wasRemoved} inTerminal>
      <HostFormPanel form={form} connectLabel="Start over" connectToHost={onStartOver} onClose={onClose} />
    </RelativeSlider>
  );
}
