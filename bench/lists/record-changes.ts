/*
 * Both functions run inside the page: they send a request to its store, wait until the result
 * shows, and return the milliseconds. Each sets up its watcher before it starts the clock, so that
 * a fast answer can't be missed.
 */
import type { Page } from "playwright-core";

/** The time from the request that renames the first host to its card. */
export const timeSave = (page: Page, label: string) =>
  page.evaluate(async (label) => {
    const { store } = storeForUi;
    const host = { ...store.getState().entities.hosts[0], label };
    const shown = Promise.withResolvers<void>();
    const observer = new MutationObserver(() => {
      // The label stands inside a quoted selector, so it must not contain double quotes. The first
      // host's card has to be on screen, or this never resolves.
      if (document.querySelector(`[role=option] [title="${label}"]`)) shown.resolve();
    });
    // The filter also switches on watching attributes, so a card that is kept and only gets a new
    // title is noticed too.
    observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ["title"] });
    const start = performance.now();
    const meta = { requestId: crypto.randomUUID() };
    store.dispatch({ type: "SAVE_HOST/request", payload: { host }, meta } as never);
    await shown.promise;
    observer.disconnect();
    return performance.now() - start;
  }, label);

/** The time from the request that a drop sends to the frame that shows the hosts in their new group. */
export const timeDrop = (page: Page, hostCount: number, groupIndex: number) =>
  page.evaluate(
    async ({ hostCount, groupIndex }) => {
      const { store } = storeForUi;
      const { hosts, groups } = store.getState().entities;
      const targetGroup = groups[groupIndex]!;
      // Takes hosts from the end of the list: 50 of 10,000 are those at 9,950 to 9,999.
      const payload = { hosts: hosts.slice(-hostCount), groups: [], targetGroup };
      const moved = Promise.withResolvers<void>();
      const unsubscribe = store.subscribe(() => {
        // The last host stands for all that were dropped, as it is among them for any count.
        if (store.getState().entities.hosts.at(-1)!.group?.local_id === targetGroup.local_id) moved.resolve();
      });
      const start = performance.now();
      const meta = { requestId: crypto.randomUUID() };
      store.dispatch({ type: "MOVE_HOSTS_AND_GROUPS_TO_GROUP/request", payload, meta } as never);
      await moved.promise;
      await new Promise(requestAnimationFrame);
      unsubscribe();
      return performance.now() - start;
    },
    { hostCount, groupIndex },
  );
