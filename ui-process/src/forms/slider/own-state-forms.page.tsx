import { configureStore, Tuple } from "@reduxjs/toolkit";
import { useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import createSagaMiddleware from "redux-saga";
import { Host } from "#shared/records/host.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { createRootReducer } from "#shared/state/root-reducer.ts";
import type { StoreForUi } from "../../app/window/create-store-for-ui.ts";
import { dialogPromisify } from "../../base/dialogs/dialog-promisify.tsx";
import { CommonProviders } from "../../base/window/common-providers.tsx";
import { slider } from "../../base/window/slider.ts";
import { useAutosaveEntityForm } from "../saving/save-form-hooks.ts";
import { pageSliderFormPreview } from "./form-preview-state.ts";
import { usePageSliderFormController } from "./use-page-slider-form-controller.ts";

// A page whose form keeps its own state, on a store whose saves can be made to fail.

const runner = createSagaMiddleware();
const reducer = createRootReducer({ pageSliderFormPreview, slider });
const store = configureStore({
  reducer,
  middleware: () => new Tuple(runner),
}) as object as StoreForUi["store"];
dialogPromisify.setContexts(runner, store);

const initialHosts = ["a", "b"].map((address, index) => new Host({ address, local_id: index + 1 }));
const publish = (hosts: Host[]) => store.dispatch(updateEntities({ hosts }));
const storedHosts = () => store.getState().entities.hosts as Host[];
publish(initialHosts);

async function saveEntity(host: Host): Promise<Host> {
  if (host.address === "refused") throw new Error("Refused");
  publish(storedHosts().map((each) => (each.local_id === host.local_id ? host : each)));
  return host;
}

function Screen() {
  const [entity, setEditableEntity] = useState<Host>();
  const getIsValidForSaving = ({ address }: Host) => address !== "";
  const form = useAutosaveEntityForm({ entity, EntityClass: Host, getIsValidForSaving, saveEntity });
  const forms = [{ type: "host", form }];
  const controller = usePageSliderFormController<Host>({ sliderPage: "terminal", setEditableEntity, forms });
  const actions = {
    first: () => controller.onOpenSlider({ formType: "host", entity: initialHosts[0] }),
    second: () => controller.onOpenSlider({ formType: "host", entity: initialHosts[1] }),
    close: controller.onCloseSlider,
    remove: () => publish([]),
  };
  const { value, onChange } = form.field("address");
  return (
    <>
      {Object.entries(actions).map(([name, action]) => (
        <button key={name} type="button" onClick={action}>
          {name}
        </button>
      ))}
      {controller.isSliderOpened && <input value={value} onChange={onChange} />}
      {form.hasSaveFailed && <p role="alert">Failed</p>}
      <output>
        {storedHosts()
          .map(({ address }) => address)
          .join(" ")}
      </output>
    </>
  );
}

const root = createRoot(document.body.appendChild(document.createElement("div")));
flushSync(() =>
  root.render(
    <CommonProviders runner={runner} store={store}>
      <Screen />
    </CommonProviders>,
  ),
);
