import { read } from "node:fs";
import { promisify } from "node:util";
import type { LinuxBindingInterface } from "@serialport/bindings-cpp";
import { unixRead } from "@serialport/bindings-cpp/dist/unix-read.js";
import { SerialPort } from "serialport";

const readAsync = promisify(read);

/** An unplugged line returns zero bytes over and over, whereas a quiet one blocks its reader. */
const readFromDevice: typeof readAsync = async (...args: Parameters<typeof readAsync>) => {
  const result = await readAsync(...args);
  if (result.bytesRead === 0) throw new Error("The device has gone");
  return result;
};

const binding = SerialPort.binding as LinuxBindingInterface;

/** The library's binding, extended to notice when a device was unplugged between two reads. */
export const serialBinding: LinuxBindingInterface = {
  ...binding,
  async open(options) {
    const port = await binding.open(options);
    if (process.platform !== "win32") {
      port.read = (buffer, offset, length) =>
        unixRead({ binding: port, buffer, offset, length, fsReadAsync: readFromDevice });
    }
    return port;
  },
};
