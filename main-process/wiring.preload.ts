import { registerHooks } from "node:module";

// Preloaded into the program's processes. A request whose id begins with "probe" is refused just before its handler
// would run, so a test can send every request there is without any of them doing its work.

const handlerCall = "yield* call(() => handler(";
const refusal = 'if (request.meta?.requestId?.startsWith("probe")) throw new Error("Refused by a test.");';

registerHooks({
  load(url, context, nextLoad) {
    const loaded = nextLoad(url, context);
    if (!url.endsWith("/shared/actions/requests.ts")) return loaded;
    const parts = String(loaded.source).split(`return (${handlerCall}`);
    if (parts.length !== 2) throw new Error("The call of the handlers has changed: adapt this test.");
    return { ...loaded, source: parts.join(`${refusal} return (${handlerCall}`) };
  },
});
