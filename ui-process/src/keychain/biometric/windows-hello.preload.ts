import { windowsHello } from "#native/windows-hello/windows-hello.ts";
import { CancelledByUser, WindowsHelloUnavailable } from "#shared/fido/errors.ts";

// Preloaded into the program's processes: a Windows Hello that refuses by the label that it is given.

windowsHello.isAvailable = async () => true;
windowsHello.createKey = async (label) => {
  if (label === "cancelled") throw new CancelledByUser();
  if (label === "unavailable") throw new WindowsHelloUnavailable();
  return { credentialId: `id of ${label}`, publicKey: `public key of ${label}` };
};
windowsHello.removeKey = async (credentialId) => console.log(`Windows Hello has removed ${credentialId}`);
