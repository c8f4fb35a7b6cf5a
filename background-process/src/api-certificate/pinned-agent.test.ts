/*
 * Checks certificate pinning against real TLS servers on the local machine. Two certificate chains
 * are made with the openssl command, which must be installed, and each is served by its own HTTPS
 * server. One agent that trusts both roots but pins a key of only one chain then connects to them
 * in turn, while a request counter and the store's failure flag show what happened.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { createHash, X509Certificate } from "node:crypto";
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { createServer, get, type Server } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { configureStore } from "@reduxjs/toolkit";
import { SSLVerificationError } from "#shared/errors.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { createPinnedAgent } from "./pinned-agent.ts";

interface Chain {
  key: string;
  /** The server's certificate and that of its issuer. */
  cert: string;
  /**
   * Given to the agent as a trusted authority, not sent by the server.
   */
  root: string;
  middle: string;
}

/** A root, a certificate authority below it, and a server's certificate below that. */
function makeChain(folder: string, name: string): Chain {
  const file = (kind: string) => join(folder, `${name}-${kind}`);
  const openssl = (...args: string[]) => execFileSync("openssl", args, { stdio: "ignore" });
  // Issues one certificate and returns it as PEM text. The issuer's files must already exist in
  // the folder, so the calls go from the root downwards.
  const make = (kind: string, subject: string, extension: string, issuer?: string) => {
    writeFileSync(file(`${kind}.ext`), extension);
    const key = [
      "-newkey",
      "ec",
      "-pkeyopt",
      "ec_paramgen_curve:P-256",
      "-nodes",
      "-keyout",
      file(`${kind}.key`),
    ];
    openssl("req", "-new", ...key, "-subj", `/CN=${subject}`, "-out", file(`${kind}.csr`));
    // Without an issuer the certificate is signed with its own key, which makes it a root.
    const signer = issuer
      ? ["-CA", file(`${issuer}.crt`), "-CAkey", file(`${issuer}.key`), "-CAcreateserial"]
      : ["-signkey", file(`${kind}.key`)];
    const request = [
      "-in",
      file(`${kind}.csr`),
      "-extfile",
      file(`${kind}.ext`),
      "-out",
      file(`${kind}.crt`),
    ];
    openssl("x509", "-req", "-days", "2", ...request, ...signer);
    return readFileSync(file(`${kind}.crt`), "utf8");
  };
  const root = make("root", `${name} root`, "basicConstraints=critical,CA:TRUE");
  const middle = make("middle", `${name} middle`, "basicConstraints=critical,CA:TRUE", "root");
  // The agent also compares the host name, so the name must match for a failure to be down to the
  // pin alone.
  const leaf = make("leaf", "localhost", "subjectAltName=DNS:localhost", "middle");
  // The server's own certificate has to come first in the chain that it presents, followed by its
  // issuer.
  return { key: readFileSync(file("leaf.key"), "utf8"), cert: leaf + middle, root, middle };
}

/**
 * Has to match how the agent computes its digests: SHA-256 over the DER form of the public key, in
 * hexadecimal.
 */
const pinOf = (certificate: string) =>
  createHash("sha256")
    .update(new X509Certificate(certificate).publicKey.export({ type: "spki", format: "der" }))
    .digest("hex");

async function serve(t: TestContext, { key, cert }: Chain, onRequest: () => void): Promise<Server> {
  const server = createServer({ key, cert }, (_, response) => {
    onRequest();
    response.end("served");
  });
  server.on("tlsClientError", () => {});
  // Port 0 lets the system choose a free port, which the test reads back from the server's
  // address.
  server.listen(0, "localhost");
  await once(server, "listening");
  t.after(() => server.close());
  return server;
}

test("no request is sent to a cloud service whose certificate lacks a pinned key", async (t) => {
  const folder = temporaryFolder(t);
  const known = makeChain(folder, "known");
  const strange = makeChain(folder, "strange");
  const store = configureStore({ reducer: rootReducer });
  // The pin is that of the middle certificate, so a match requires walking up from the server's
  // certificate.
  const server = { host: "localhost", pins: [pinOf(known.middle)] };
  // Both roots are trusted, so ordinary verification accepts either server and only the pin can
  // tell them apart.
  const agent = createPinnedAgent(server, store, { ca: [known.root, strange.root] });
  t.after(() => agent.destroy());
  t.after(crashReporting.start(() => {}));
  let requests = 0;
  const servers = await Promise.all([known, strange].map((chain) => serve(t, chain, () => (requests += 1))));
  const ask = async (index: number) => {
    const { port } = servers[index]!.address() as AddressInfo;
    const [response] = await once(get({ host: "localhost", port, agent }), "response");
    // Drains the body, so that the response can end and release its socket.
    response.resume();
    return response.statusCode;
  };
  const hasFailed = () => store.getState().apiCertificate.failed;

  assert.deepEqual([await ask(0), hasFailed()], [200, false]);
  // The second attempt shows that a failure isn't a one-time matter. The counter stays at 1, from
  // the first successful request, which proves that the strange server's handler never ran.
  for (const _attempt of [1, 2]) {
    await assert.rejects(ask(1), SSLVerificationError);
    assert.deepEqual([requests, hasFailed()], [1, true]);
  }
  // A good connection clears the failure flag again.
  assert.deepEqual([await ask(0), hasFailed()], [200, false]);
});
