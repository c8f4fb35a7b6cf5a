import assert from "node:assert/strict";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { settled, startDevice } from "../../account/test-program.ts";

test("the database is whole in one file after a quit, and named when it is damaged", async (t) => {
  const device = await startDevice(t, undefined);
  await settled(device);
  await device.ask("SAVE_HOST", { host: { label: "web", address: "192.0.2.1" } });
  await device.program.quit();
  const { userDataPath } = device.program;
  const file = join(userDataPath, "store", "records.sqlite");
  assert.deepEqual(readdirSync(dirname(file)), ["records.sqlite"]);

  const backup = readFileSync(file);
  writeFileSync(file, Buffer.from(backup).fill("damage", 4096));
  const again = await startDevice(t, undefined, { userDataPath });
  await again.page.getByText(`The database ${file} cannot be used`).waitFor();
  writeFileSync(file, backup);
  await again.page.getByRole("button", { name: "Try again" }).click();
  await again.showsHosts("web");
});
