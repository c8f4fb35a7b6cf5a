import { call, select, take } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { isAuthorizedSelector } from "#shared/state/authorized.ts";
import { firstView } from "../base/window/first-view.ts";
import type { WindowSingletons } from "./window-singletons.ts";

/** Starts the window's service host ahead of its first use, but not while the user still waits for the hosts. */
export function* startServiceHost({ serviceProviders }: WindowSingletons): Workflow {
  while (!(yield* select(isAuthorizedSelector))) yield* take("*");
  yield* call(() => firstView.promise);
  yield* call(() => new Promise((resolve) => requestIdleCallback(resolve)));
  yield* call(serviceProviders.start);
}
