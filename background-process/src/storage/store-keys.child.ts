import { legacyPasswordCryptor } from "../encryption/legacy-cryptor.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import { MigrationCryptor } from "../encryption/migration-cryptor.ts";
import { SessionLogCleaner } from "../history/session-log-cleaner.ts";
import { Store } from "./store.ts";

// Moves a store to its local key and stops in the midst of it, until the test kills the process.
const [databasePath = "", logs = "", localKey = "", password = ""] = process.argv.slice(2);
const salt = Buffer.alloc(8).toString("base64");
const legacy = legacyPasswordCryptor(salt, salt, password);

class StoppingCryptor extends LocalCryptoSystem {
  #count = 0;

  protected override encryptText(plain: string) {
    if (++this.#count === 8) {
      process.stdout.write("half-way\n");
      // Should nobody kill it, it ends by itself.
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 60_000);
    }
    return super.encryptText(plain);
  }
}

const store = new Store({ databasePath }, new SessionLogCleaner(logs));
await store.initWithCryptor(legacy);
const local = new StoppingCryptor(localKey);
await store.updateCryptor(new MigrationCryptor(legacy, local));
await store.updateCryptor(local, true);
