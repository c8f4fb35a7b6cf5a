import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { crashReporting } from "#shared/logger/logger.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import type { MainApplication } from "../application/main-application.ts";
import { openExternalLink } from "./open-external-link.ts";

test("only websites and mail addresses reach the system's opener", async (t) => {
  // In the Flatpak, websites go to the user's own browser, too.
  useTestEnvironment(t, { isOfficialFlatpak: true });
  t.after(crashReporting.start(() => {}));
  const folder = temporaryFolder(t);
  for (const name of ["xdg-open", "open"]) {
    writeFileSync(join(folder, name), `#!/bin/sh\necho "$1" >> "${folder}/opened"\n`, { mode: 0o755 });
  }
  process.env.PATH = `${folder}:${process.env.PATH}`;

  const allowed = ["https://example.com/", "http://example.com/", "mailto:ada@example.com"];
  const refused = ["file:///etc/passwd", "smb://example.com/a", "javascript:1", "/bin/sh", "--manual"];
  for (const url of [...refused, ...allowed]) {
    await openExternalLink({ isClosing: false } as MainApplication, { title: "", url });
  }
  assert.deepEqual(readFileSync(join(folder, "opened"), "utf8").trim().split("\n"), allowed);
});
