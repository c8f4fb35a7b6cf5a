import { useEffect, useState } from "react";
import type { Host } from "#shared/records/host.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import {
  type AwaitedForm,
  awaitFormResult,
  cancelForm,
  isFormAwaitingResult,
  resolveForm,
} from "../forms/awaited-forms.ts";
import { FormSlider } from "../forms/parts/form-slider.tsx";
import { InsideEntityProvider } from "../kit/window-parts/inside-entity.tsx";
import { flowForms } from "./flow-forms.ts";

/** Lets the user enter a key for the host in a panel over the flow. */
export function useNewKeyForm(host: Host) {
  const { NewKeyForm } = flowForms;
  const [form, setForm] = useState<AwaitedForm<SshKey>>();
  useEffect(() => form && (() => cancelForm(form)), [form]);
  if (!NewKeyForm) return {};

  // While it slides out, the form can still be pressed.
  const isOpen = isFormAwaitingResult(form);
  const cancel = () => isOpen && cancelForm(form);
  return {
    createKey: () => awaitFormResult(setForm),
    cancel: isOpen ? cancel : undefined,
    panel: (
      <InsideEntityProvider value={host}>
        <FormSlider variant="connectionFlow" open={isOpen} onClose={cancel}>
          <NewKeyForm onKeyCreated={(key) => isOpen && resolveForm(form, key)} onClose={cancel} />
        </FormSlider>
      </InsideEntityProvider>
    ),
  };
}
