import { configureStore } from "@reduxjs/toolkit";
import type { ReactNode } from "react";
import createSagaMiddleware from "redux-saga";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { CommonProviders } from "../../base/window/common-providers.tsx";

const runner = createSagaMiddleware();
const store = configureStore({
  reducer: rootReducer,
  middleware: (standard) => standard({ serializableCheck: false, immutableCheck: false }).concat(runner),
});

/** A window's providers around a state of its own, which no other process shares. */
export function PageWindow({ children }: { children: ReactNode }) {
  return (
    <CommonProviders runner={runner} store={store as never}>
      {children}
    </CommonProviders>
  );
}
