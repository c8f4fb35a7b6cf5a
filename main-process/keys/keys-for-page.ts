import { windowsHello } from "#native/windows-hello/windows-hello.ts";
import type { Keys } from "#shared/bridge-modules.ts";
import { endpoints } from "#shared/endpoints.ts";
import { readSshKeyFromFile } from "#shared/node/key-files.ts";
import type { MainApplication } from "../application/main-application.ts";
import { chooseSshFile } from "./choose-ssh-file.ts";

/** What the page of one window may ask about keys. Node's cryptography is loaded when it is first needed. */
export function keysForPage(app: MainApplication, windowId: number): Keys {
  return {
    chooseKeyFile: () => chooseSshFile(app, windowId, "Select a key file"),
    readSshKeyFromFile,
    derivePublicKey: async (privateKey, passphrase) =>
      (await import("#native/libvellmar/public-key.ts")).derivePublicKey(privateKey, passphrase),
    getSecurityKeyApplication: () => endpoints.securityKeyApplication,
    isWindowsHelloAvailable: () => windowsHello.isAvailable(),
    createWindowsHelloKey: (label) => windowsHello.createKey(label),
  };
}
