import assert from "node:assert/strict";
import { test } from "node:test";
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";
import type { Action } from "#shared/actions/create-action.ts";
import type { BootData } from "#shared/boot-data.ts";
import { ACTION_CHANNEL, BOOT_CHANNEL, REPLICA_READY_CHANNEL } from "#shared/channels.ts";
import type { Link } from "#shared/link/link.ts";
import { rehydrate } from "#shared/state/lifecycle.ts";
import { toggleUiBlock } from "#shared/state/navigation.ts";
import { changeFontSize } from "#shared/state/terminal-settings.ts";
import { connectedLinks } from "#testing/connected-links.ts";
import { createMainStore } from "../application/main-store.ts";
import { ActionRetranslator } from "../relay/action-retranslator.ts";
import { AppWindow } from "./app-window.ts";

/** Opens a window whose page connects at once, and returns what the page receives. */
function openWindow() {
  const [mainEnd, page] = connectedLinks();
  const never = new Promise<void>(() => {});
  const onConnected = (listener: (link: Link) => void) => listener(mainEnd);
  const shellWindow = { id: 3, closed: never, loaded: never, onConnected } as unknown as ShellWindow;
  const actionRetranslator = new ActionRetranslator();
  const { store } = createMainStore(actionRetranslator);
  const getBootData = (windowId: number) => ({ windowId, environment: {}, deviceSettings: {} }) as BootData;
  const services = { store, actionRetranslator, getBootData, shell: undefined as never };
  new AppWindow(shellWindow, { ...services, type: "primary" });

  const actions: string[] = [];
  page.on(ACTION_CHANNEL, ({ type }: Action) => void actions.push(type));
  const state = new Promise<BootData["state"]>((resolve) => {
    page.on(BOOT_CHANNEL, (boot: BootData) => resolve(boot.state));
  });
  return { store, page, state, actions };
}

test("the first window opens with the stored settings and follows later changes", async () => {
  const { store, page, state, actions } = openWindow();
  store.dispatch(changeFontSize(20));
  store.dispatch(rehydrate({ ui: { theme: "dark" } }));
  store.dispatch(toggleUiBlock());
  const { ui, lifecycle, navigation } = await state;
  assert.deepEqual([ui.theme, lifecycle.hydrated, navigation.forceUnblockUi], ["dark", true, false]);

  page.emit(REPLICA_READY_CHANNEL);
  store.dispatch(changeFontSize(21));
  while (actions.length < 2) await new Promise(setImmediate);
  assert.deepEqual(actions, [toggleUiBlock.type, changeFontSize.type]);
});

test("a window still opens if the settings never arrive", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { state } = openWindow();
  t.mock.timers.runAll();
  assert.equal((await state).lifecycle.hydrated, false);
});
