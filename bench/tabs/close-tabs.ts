import type { Page } from "playwright-core";

export async function closeTabs(page: Page): Promise<void> {
  await page.evaluate(() => {
    for (const { id } of storeForUi.store.getState().terminals.tabs) {
      storeForUi.store.dispatch({ type: "CLOSE_TAB", payload: id } as never);
    }
  });
  await page.waitForFunction(() => singletonsForUi.controllerMap.size === 0);
}
