import { existsSync } from "node:fs";
import { basename, delimiter } from "node:path";
import { promisify } from "node:util";
import type { Fido2Device, Fido2DeviceDetails } from "#shared/fido/devices.ts";
import { fidoError } from "./errors.ts";
import { libfido2, OK } from "./library.ts";

const MAX_DEVICES = 64;
/** A device that has stopped answering must not hold up all others for ever. */
const ANSWER_WITHIN_MS = 20_000;

/** The security keys that are plugged in. This does not open them, so it disturbs no other request. */
export function getDevicesInfo(): Fido2Device[] {
  return [...listSystemDevices(), ...listNamedDevices()];
}

export function getDetailedDeviceInfo(path: string): Promise<Fido2DeviceDetails> {
  const library = libfido2();
  return withDevice(path, async (device) => {
    if (!library.devHasPin(device)) {
      return { pinProtection: library.devSupportsPin(device) ? "unset" : "unsupported" };
    }
    const retries = [0];
    const status = await promisify(library.devGetRetryCount.async)(device, retries);
    if (status !== OK) throw fidoError(status);
    return { pinProtection: "set", pinAttempts: retries[0] };
  });
}

/** Keeps a device open for the work. */
export async function withDevice<Result>(
  path: string,
  work: (device: unknown) => Promise<Result>,
): Promise<Result> {
  const library = libfido2();
  if (!getDevicesInfo().some((device) => device.path === path)) throw new Error("Device not found");
  const device = library.devNew();
  try {
    library.devSetTimeout(device, ANSWER_WITHIN_MS);
    const status = await promisify(library.devOpen.async)(device, path);
    if (status !== OK) throw fidoError(status);
    return await work(device);
  } finally {
    library.devClose(device);
    library.devFree([device]);
  }
}

function listSystemDevices(): Fido2Device[] {
  const library = libfido2();
  const list = library.devInfoNew(MAX_DEVICES);
  try {
    const found = [0];
    const status = library.devInfoManifest(list, MAX_DEVICES, found);
    if (status !== OK) throw fidoError(status);
    return Array.from({ length: found[0]! }, (_, index) => {
      const info = library.devInfoPtr(list, index);
      return {
        path: library.devInfoPath(info),
        manufacturer: library.devInfoManufacturer(info) ?? "",
        product: library.devInfoProduct(info) ?? "",
      };
    });
  } finally {
    library.devInfoFree([list], MAX_DEVICES);
  }
}

/** Devices that the system does not list. They count as plugged in while their paths exist. */
function listNamedDevices(): Fido2Device[] {
  const paths = process.env.VELLMAR_FIDO_DEVICES?.split(delimiter) ?? [];
  return paths
    .filter((path) => existsSync(path))
    .map((path) => ({ path, manufacturer: "", product: basename(path) }));
}
