import { promisify } from "node:util";
import { logger } from "#shared/logger/logger.ts";

/** Where Linux keeps a file's access list, which rules beside its mode who may use it. */
const ATTRIBUTE = "system.posix_acl_access";
/** On macOS, what is to be copied of a file. */
const ONLY_THE_LIST = 1;

type SystemCalls = (from: string, to: string) => Promise<void>;

/** Gives one file the access list of another, or none if that has none. Node has no call for this. */
export async function copyAccessList(from: string, to: string): Promise<void> {
  calls ??= loadCalls().catch((error) => void logger.exception("Access lists cannot be kept", error));
  await (await calls)?.(from, to);
}

let calls: Promise<SystemCalls | undefined> | undefined;

async function loadCalls(): Promise<SystemCalls | undefined> {
  if (process.platform !== "linux" && process.platform !== "darwin") return undefined;
  const { default: koffi } = await import("koffi");
  const system = koffi.load(null);
  // On a thread of its own, since the disk may be a distant one.
  const call = (declaration: string) =>
    promisify(system.func(declaration).async) as (...args: unknown[]) => Promise<number>;
  if (process.platform === "darwin") {
    const copy = call("int copyfile(const char *from, const char *to, void *state, uint32_t flags)");
    return async (from, to) => void (await copy(from, to, null, ONLY_THE_LIST));
  }
  const get = call("int64_t lgetxattr(const char *path, const char *name, void *value, size_t size)");
  const set = call(
    "int lsetxattr(const char *path, const char *name, const void *value, size_t size, int flags)",
  );
  const remove = call("int lremovexattr(const char *path, const char *name)");
  return async (from, to) => {
    const size = await get(from, ATTRIBUTE, null, 0);
    // The new file may have inherited a list from its folder.
    if (size <= 0) return void (await remove(to, ATTRIBUTE));
    const list = Buffer.alloc(size);
    const hasRead = (await get(from, ATTRIBUTE, list, size)) === size;
    if (hasRead && (await set(to, ATTRIBUTE, list, size, 0)) === 0) return;
    throw Object.assign(new Error("The access list cannot be kept"), { code: "EPERM" });
  };
}
