import { execFileSync } from "node:child_process";
import type { Page } from "playwright-core";
import type { Action } from "#shared/actions/create-action.ts";
import type { Program } from "./program.ts";

/** The form in the panel of the screen that is shown. */
export const panel = (page: Page) =>
  page.locator("main form:not([inert], [inert] *, [data-empty-screen-card] *)");
export const field = (page: Page, placeholder: string) =>
  panel(page).getByPlaceholder(placeholder, { exact: true });

export const storedHosts = (page: Page) => page.evaluate(() => storeForUi.store.getState().entities.hosts);

/** Waits until the open form of a page has stored all that was typed. */
export const untilSaved = (page: Page, sliderPage: "host" | "keychain" | "snippet" = "host") =>
  page.waitForFunction(
    (name) => storeForUi.store.getState().pageSliderFormPreview[name]?.formState.savingStatus === "saved",
    sliderPage,
  );

/** Keeps the page from starting long timers, so that no save happens merely because time has passed. */
export function holdAutosave(page: Page) {
  return page.evaluateHandle(() => {
    const { setTimeout } = window;
    window.setTimeout = ((work: () => void, delay = 0) =>
      delay < 1500 ? setTimeout(work, delay) : 0) as never;
    return { release: () => void Object.assign(window, { setTimeout }) };
  });
}

export const dispatchAll = (page: Page, actions: Action[]) =>
  page.evaluate(
    (all) => {
      for (const action of all) storeForUi.store.dispatch(action);
    },
    actions as { type: string }[],
  );

/** Listens from now on; `seen` settles with the next action of this type that the window hears. */
export async function expectAction(page: Page, type: string): Promise<{ seen: () => Promise<Action> }> {
  const listening = await page.evaluateHandle((pattern) => {
    const take = { "@@redux-saga/IO": true, combinator: false, type: "TAKE", payload: { pattern } };
    return storeForUi.runner.run(function* () {
      return yield take;
    });
  }, type);
  return { seen: () => listening.evaluate((task) => task.toPromise()) };
}

export const backgroundPid = (program: Program): number =>
  Number(execFileSync("pgrep", ["-P", String(program.process.pid), "-f", "start-background"]));
