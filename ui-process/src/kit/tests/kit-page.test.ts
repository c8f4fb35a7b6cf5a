/*
 * Checks the example page as a whole: that it draws the exported components, and that colour
 * tokens have the right values in each theme. The first test walks through React's internal tree,
 * the second reads computed colours from small probes. Both do their work inside the browser and
 * return plain data to compare.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startKitPage } from "./open-kit-page.ts";

const { open } = await startKitPage();

test("every exported component has an example on the page, in both themes", async () => {
  for (const theme of ["light", "dark"] as const) {
    const page = await open(theme);
    const missing = await page.evaluate(() => {
      const { exported } = kitTests;
      const root = document.querySelector("#root")!;
      const drawn = new Set<unknown>();
      // React keeps its root under a property whose name ends in random characters, so it is found
      // by its beginning.
      const waiting = [Object.entries(root).find(([key]) => key.startsWith("__reactContainer$"))![1]];
      while (waiting.length > 0) {
        const fiber = waiting.pop();
        if (!fiber) continue;
        // For a memoized component, `type` can be the inner function while `elementType` is the
        // exported wrapper, so both count as drawn.
        drawn.add(fiber.type).add(fiber.elementType);
        waiting.push(fiber.child, fiber.sibling);
      }
      return Object.keys(exported).filter((name) => {
        const value = exported[name];
        // Classes are functions too and are told apart by their source text. Wrapped components
        // are objects, recognized below by `$$typeof`.
        const isClass = typeof value === "function" && /^class /.test(String(value));
        const isComponent =
          typeof value === "function" || Boolean((value as { $$typeof?: symbol })?.$$typeof);
        return /^[A-Z]/.test(name) && isComponent && !isClass && !drawn.has(value);
      });
    });
    assert.deepEqual(missing, []);
  }
});

test("tokens follow the nearest theme, and nothing but the theme", async () => {
  const page = await open("light", "text");
  // The second argument is the number of nested dark elements around the probe; with 0 it sits
  // directly in the body.
  const read = (tokens: string[], wrappers: number) =>
    page.evaluate(
      ([names, depth]) => {
        let place: HTMLElement = document.body;
        for (let level = 0; level < depth; level++) {
          place = place.appendChild(document.createElement("div"));
          place.className = "vellmar-dark-theme";
        }
        const probe = place.appendChild(document.createElement("i"));
        return names.map((name) => {
          // A token that isn't defined falls back to transparent, which is how the table expects
          // `--sidebar-accent` outside the dark theme.
          probe.style.backgroundColor = `var(${name}, transparent)`;
          return getComputedStyle(probe).backgroundColor;
        });
      },
      [tokens, wrappers] as const,
    );

  // Token, light, dark, dark within dark.
  const none = "rgba(0, 0, 0, 0)";
  const table = [
    ["--text-primary", "rgb(20, 23, 41)", "rgb(255, 255, 255)", "rgb(255, 255, 255)"],
    ["--c-border", "rgb(213, 221, 224)", "rgb(20, 23, 41)", "rgb(20, 23, 41)"],
    ["--text-success", "rgb(0, 204, 116)", "rgb(0, 204, 116)", "rgb(0, 204, 116)"],
    ["--input-border-focused", "rgb(32, 145, 246)", "rgb(0, 204, 116)", "rgb(0, 204, 116)"],
    [
      "--universal-danger-light",
      "rgba(242, 94, 97, 0.1)",
      "rgba(242, 94, 97, 0.2)",
      "rgba(242, 94, 97, 0.2)",
    ],
    ["--dark-grey-1-a40", "rgba(20, 23, 41, 0.6)", "rgba(20, 23, 41, 0.6)", "rgba(20, 23, 41, 0.6)"],
    ["--white-a75", "rgba(255, 255, 255, 0.753)", "rgba(255, 255, 255, 0.753)", "rgba(255, 255, 255, 0.753)"],
    ["--sidebar-accent", none, "rgb(32, 145, 246)", "rgb(33, 181, 104)"],
  ];
  const names = table.map(([name]) => name!);
  const colors = [await read(names, 0), await read(names, 1), await read(names, 2)];
  assert.deepEqual(
    names.map((name, row) => [name, ...colors.map((column) => column[row])]),
    table,
  );

  // With the class on the body, depth 0 must give the dark column and depth 1 the one for dark
  // within dark. `--sidebar-accent` thus goes from blue to green.
  await page.evaluate(() => document.body.classList.add("vellmar-dark-theme"));
  assert.deepEqual(
    await read(names, 0),
    table.map((row) => row[2]),
  );
  assert.deepEqual(
    await read(names, 1),
    table.map((row) => row[3]),
  );
});
