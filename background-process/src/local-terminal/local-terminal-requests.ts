import { detectRunnableShells } from "#native/local-shells/detect-shells.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { attempt, valueOr } from "#shared/result.ts";
import { detectShells } from "#shared/state/local-terminal-path.ts";
import { refreshLocalhost, removeLocalhost, setLocalhost } from "#shared/state/localhost.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { orRaise } from "../encryption/crypto-error.ts";

/** Serves what a local terminal starts from: the machine's shells or, in a sandbox, the login to this machine. */
export function* serveLocalTerminalRequests({ localData }: ApiFacade): Workflow {
  yield* serveRequests(detectShells, detectRunnableShells);
  yield* serveRequests(refreshLocalhost, () => {
    const sealed = LocalStorage.getDeprecatedLocalhost();
    if (typeof sealed !== "string") return null;
    // A record that cannot be read counts as none, so that the user is asked again.
    return valueOr(
      attempt(() => JSON.parse(orRaise(localData.cryptor.decrypt(sealed)))),
      null,
    );
  });
  yield* serveRequests(setLocalhost, (credentials) => {
    LocalStorage.setDeprecatedLocalhost(orRaise(localData.cryptor.encrypt(JSON.stringify(credentials))));
    return credentials;
  });
  yield* serveRequests(removeLocalhost, () => LocalStorage.removeDeprecatedLocalhost());
}
