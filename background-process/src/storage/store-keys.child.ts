import { legacyPasswordCryptor } from "../encryption/legacy-cryptor.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import { MigrationCryptor } from "../encryption/migration-cryptor.ts";
import { SessionLogCleaner } from "../history/session-log-cleaner.ts";
import { Store } from "./store.ts";

// Migrates a store to its local key and blocks halfway, until the test kills the process.
const [databasePath = "", logs = "", localKey = "", password = ""] = process.argv.slice(2);
const salt = Buffer.alloc(8).toString("base64");
const legacy = legacyPasswordCryptor(salt, salt, password);

class StoppingCryptor extends LocalCryptoSystem {
  #count = 0;

  protected override encryptText(plain: string) {
    if (++this.#count === 8) {
      process.stdout.write("half-way\n");
      // The process exits by itself if the test never kills it.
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
