import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { SerialPort } from "serialport";

const LINUX_PORTS = "/sys/class/tty";

/** Paths of this machine's serial ports. */
export async function listSerialPorts(): Promise<string[]> {
  // On Linux the library runs an external program that many systems lack.
  if (process.platform === "linux") return listLinuxPorts();
  return (await SerialPort.list()).map(({ path }) => path);
}

/** The terminals that are backed by a device. */
export function listLinuxPorts(folder = LINUX_PORTS): string[] {
  return readdirSync(folder)
    .filter((name) => existsSync(join(folder, name, "device")) && !isEmptySlot(join(folder, name, "type")))
    .map((name) => `/dev/${name}`);
}

/** The system reserves names for built-in ports that the machine does not have. */
function isEmptySlot(typeFile: string): boolean {
  return existsSync(typeFile) && readFileSync(typeFile, "utf8").trim() === "0";
}
