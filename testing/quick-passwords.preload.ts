import crypto from "node:crypto";
import { syncBuiltinESMExports } from "node:module";

// Loaded into every process of a test run. Deriving a key from a password is slow on purpose, and the accounts of the
// tests would spend minutes on it. Only the test of the format itself needs the real cost.
if (!process.argv[1]?.endsWith("libvellmar/crypto.test.ts")) {
  const { argon2 } = crypto;
  crypto.argon2 = (algorithm, parameters, callback) =>
    argon2(algorithm, { ...parameters, memory: 8 * parameters.parallelism, passes: 1 }, callback);
  syncBuiltinESMExports();
}
