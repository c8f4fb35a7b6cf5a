import assert from "node:assert/strict";
import { once } from "node:events";
import { createReadStream, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { layCable } from "#testing/serial-cable.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { testConnection } from "#testing/ssh-connection.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { openShell } from "#testing/test-shell.ts";
import { listLinuxPorts } from "./list-serial-ports.ts";
import { serialBinding } from "./serial-binding.ts";
import { toSerialPortOptions } from "./serial-shell-provider.ts";

test("a serial line carries text both ways and tells when it is cut", async (t) => {
  const { ours, theirs, cable } = await layCable(t);
  const { client } = await (await startServiceHost(t)).connect();
  const serialOptions = { path: ours, baudRate: 0, charset: "KOI8-R" };
  const { connection, ends, log } = testConnection(t, {}, {}, { protocol: "serial", serialOptions });
  const shell = await openShell(client, connection);
  assert.ok(log.includes(`👤 Connection to "${ours}" established`));

  // The last read fails when the line is cut.
  const reader = createReadStream(theirs).on("error", () => {});
  const received = once(reader, "data");
  shell.sendData("да");
  assert.deepEqual(await received, [Buffer.from([0xc4, 0xc1])]);
  writeFileSync(theirs, Buffer.from([0xce, 0xc5, 0xd4]));
  await shell.waitFor("нет");

  cable.kill();
  await shell.done;
  assert.equal(shell.finished, 1);
  assert.equal(ends.length, 1);
  assert.match(ends[0]!, /^error: /);
});

test("a line that is cut between two reads is noticed, too", async (t) => {
  const { ours, cable } = await layCable(t);
  const port = await serialBinding.open({ path: ours, baudRate: 9600 });
  cable.kill();
  await once(cable, "exit");
  await assert.rejects(port.read(Buffer.alloc(1), 0, 1));
  await port.close();
});

test("a line that can not be opened says why", async (t) => {
  const { client } = await (await startServiceHost(t)).connect();
  const missing = testConnection(t, {}, {}, { protocol: "serial", serialOptions: { path: "/dev/none" } });
  await assert.rejects(openShell(client, missing.connection));
  assert.match(missing.ends.join(), /^error: .*No such file/);
  assert.ok(missing.log.some((line) => line.startsWith("😨 Connection can not be established: ")));

  const none = testConnection(t, {}, {}, { protocol: "serial" });
  await assert.rejects(openShell(client, none.connection));
  assert.deepEqual(none.ends, ["error: No serial options"]);
});

test("serial options have defaults", () => {
  const plain = { baudRate: 9600, stopBits: 1, dataBits: 8, parity: "none" };
  const linesOn = { dsr: true, dtr: true, rts: true };
  const cases = [
    [{ baudRate: 0 }, { rtscts: false, xon: false, xoff: false }, linesOn],
    [{ controlFlow: "none" }, { rtscts: false, xon: false, xoff: false }, linesOn],
    [{ controlFlow: "rtscts" }, { rtscts: true, xon: false, xoff: false }, undefined],
    [{ controlFlow: "xonxoff" }, { rtscts: false, xon: true, xoff: true }, linesOn],
    [{ controlFlow: "dsrdtr" }, { rtscts: false, xon: false, xoff: false }, linesOn],
  ] as const;
  for (const [options, flow, lineSettings] of cases) {
    assert.deepEqual(toSerialPortOptions({ path: "/dev/ttyS0", ...options }), {
      openOptions: { ...plain, ...flow },
      lineSettings,
    });
  }
});

test("only ports that the machine has are listed", (t) => {
  const folder = temporaryFolder(t);
  for (const name of ["tty1", "ttyS0/device", "ttyS1/device", "ttyUSB0/device"]) {
    mkdirSync(join(folder, name), { recursive: true });
  }
  writeFileSync(join(folder, "ttyS0/type"), "4\n");
  writeFileSync(join(folder, "ttyS1/type"), "0\n");
  assert.deepEqual(listLinuxPorts(folder), ["/dev/ttyS0", "/dev/ttyUSB0"]);
});
