import type { Page } from "playwright-core";
import { field, panel } from "#testing/forms.ts";
import { card, grid } from "#testing/lists.ts";
import { nextFrames } from "#testing/tab-bar.ts";
import { judge } from "../support/judge.ts";
import { memoryOf } from "../support/page-memory.ts";

const FEW_FORMS = 20;
const MANY_FORMS = 200;

async function openForm(page: Page, label: string): Promise<void> {
  await card(page, label).click();
  await page.keyboard.press("e");
  await field(page, "Label").waitFor();
}

async function closeForm(page: Page): Promise<void> {
  await panel(page).getByRole("button", { name: "close-form" }).click();
  await panel(page).waitFor({ state: "detached" });
}

/** Counts the cells that React renders for a keystroke in a form, also those whose output stays the same. */
export async function judgeCellRedraws(page: Page): Promise<void> {
  await openForm(page, "Host 2");
  await field(page, "Label").click();
  // The end of the panel's slide gives every cell a new width.
  await page.waitForFunction(() => document.getAnimations().length === 0);
  await nextFrames(page);
  const counting = await grid(page).evaluateHandle((list) => {
    // React keeps an element's props on it, and replaces that object with every rendering.
    const propsOfCells = () =>
      [...list.querySelectorAll("[role=option]")].map(
        (cell) => Object.entries(cell).find(([key]) => key.startsWith("__reactProps$"))![1],
      );
    const before = new Set(propsOfCells());
    // Counted two frames after the keystroke: the save that follows later brings new lists.
    const rendered = new Promise<number>((resolve) => {
      const count = () => resolve(propsOfCells().filter((props) => !before.has(props)).length);
      addEventListener("input", () => requestAnimationFrame(() => requestAnimationFrame(count)), {
        once: true,
      });
    });
    return { rendered };
  });
  await page.keyboard.press("x");
  const rendered = await counting.evaluate(({ rendered }) => rendered);
  await counting.dispose();
  await grid(page).getByTitle("Host 2x").waitFor();
  judge("cells that a keystroke in a form renders", [rendered, 1], 1, "cells");
  await page.keyboard.press("Backspace");
  await closeForm(page);
}

export async function judgeFormsMemory(page: Page): Promise<void> {
  const memoryAfter = async (count: number) => {
    for (let form = 0; form < count; form++) {
      await openForm(page, `Host ${3 + (form % 3)}`);
      await closeForm(page);
    }
    return memoryOf(page);
  };
  const few = await memoryAfter(FEW_FORMS);
  const many = await memoryAfter(MANY_FORMS - FEW_FORMS);
  judge(`memory after ${MANY_FORMS} forms against ${FEW_FORMS}`, [many, few], 1.1, "MB");
}
