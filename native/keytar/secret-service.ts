/*
 * Stores, finds and removes passwords by calling libsecret and GLib through koffi. Public
 * operations pass through `#connected`, which queues them, and `#connect`, which opens the bus
 * connection, builds the native schema and attributes and releases them afterwards. Calls that may
 * block go through `callInBackground`, which turns native errors into `LibraryError`; those that
 * mean an absent service become `NoKeyStoreError`. Native objects are not garbage collected, so
 * whoever obtains a pointer here must also release it.
 */
import { existsSync } from "node:fs";
import koffi, { type LibraryHandle } from "koffi";
import { failureOf } from "#shared/failure.ts";
import { NoKeyStoreError } from "./keytar.ts";

export interface StoredPassword {
  account: string;
  password: string;
}

type Pointer = bigint | null;
type NativeFunction = ReturnType<LibraryHandle["func"]>;

const SESSION_BUS = 2;
const NO_FLAGS = 0;
const TEXT_ATTRIBUTE = 0;
/**
 * Adds up to 14: return all matches rather than the first, try to unlock them, and load their
 * secrets along with them.
 */
const ALL_UNLOCKED_WITH_SECRETS = (1 << 1) | (1 << 2) | (1 << 3);

/** The Secret Service of the user's session (GNOME Keyring, KWallet and others), through libsecret. */
export class SecretService {
  /**
   * Loaded while constructing, so a missing library makes `new SecretService()` throw.
   */
  #library = loadLibrary();
  /**
   * The tail of the queue. It never rejects, or one failure would block all later operations.
   */
  #lastOperation: Promise<unknown> = Promise.resolve();

  /**
   * Returns every matching entry. An entry that stays locked is an error, so that it is not mistaken for a missing
   * one.
   */
  search(service: string, account?: string): Promise<StoredPassword[]> {
    const { search, listLength, listItem, releaseObject, freeList } = this.#library;
    return this.#connected(service, account, async (schema, attributes) => {
      const list = await callInBackground<Pointer>(
        search,
        schema,
        attributes,
        ALL_UNLOCKED_WITH_SECRETS,
        null,
      );
      // Freeing the list frees only its links, so the item pointers are copied out first and each
      // item is released separately below. No match gives a null list, whose length is 0.
      const items: Pointer[] = Array.from({ length: listLength(list) }, (_, index) => listItem(list, index));
      freeList(list);
      try {
        const found: StoredPassword[] = [];
        for (const item of items) found.push(await this.#read(item));
        return found;
      } finally {
        // Runs for all items even if reading one of them failed.
        for (const item of items) releaseObject(item);
      }
    });
  }

  async store(service: string, account: string, password: string): Promise<void> {
    // Null selects the default collection. An entry with the same service and account is replaced,
    // not duplicated.
    const defaultCollection = null;
    const label = `${service}/${account}`;
    await this.#connected(service, account, (schema, attributes) =>
      callInBackground(this.#library.store, schema, attributes, defaultCollection, label, password, null),
    );
  }

  /** False when there was nothing to remove. */
  remove(service: string, account: string): Promise<boolean> {
    return this.#connected(service, account, (schema, attributes) =>
      callInBackground<boolean>(this.#library.clear, schema, attributes, null),
    );
  }

  async #read(item: Pointer): Promise<StoredPassword> {
    const { retrieveSecret, secretText, releaseSecret, getAttributes, lookUp, releaseTable } = this.#library;
    const secret = await callInBackground<Pointer>(retrieveSecret, item, null);
    // A locked entry yields no secret and no native error, so `callInBackground` resolves with
    // null.
    if (!secret) throw new Error("The key store keeps the entry locked.");
    const attributes: Pointer = getAttributes(item);
    // Results declared as `str` arrive as JavaScript strings, so they outlive the table and the
    // secret released next.
    const stored = { account: lookUp(attributes, "account"), password: secretText(secret) };
    releaseTable(attributes);
    releaseSecret(secret);
    return stored;
  }

  /** Runs one operation at a time, because the library shares a session between them and fails on concurrent use. */
  #connected<Result>(
    service: string,
    account: string | undefined,
    operation: (schema: Pointer, attributes: Pointer) => Promise<Result>,
  ): Promise<Result> {
    const result = this.#lastOperation.then(() => this.#connect(service, account, operation));
    // Only the queue ignores the failure; the caller still receives it through `result`.
    this.#lastOperation = result.catch(() => {});
    return result;
  }

  /**
   * Every operation gets its own connection. A cached one would keep talking to a service that has been restarted,
   * and would terminate this process when the session bus goes away.
   */
  async #connect<Result>(
    service: string,
    account: string | undefined,
    operation: (schema: Pointer, attributes: Pointer) => Promise<Result>,
  ): Promise<Result> {
    if (!hasSessionBus()) throw new NoKeyStoreError("There is no session bus, and so no key store.");
    const library = this.#library;
    const connection = await callInBackground<Pointer>(library.connect, SESSION_BUS, null).catch((cause) => {
      throw new NoKeyStoreError(failureOf(cause).message, { cause });
    });
    // A connection obtained this way ends the process on closing unless told otherwise, so this
    // comes before any work on it.
    library.setExitOnClose(connection, 0);

    // Variadic arguments need a koffi type before each value: "str", "service", "int", 0, then the
    // same for "account". The null string at the end of the call terminates the list.
    const types = ["service", "account"].flatMap((name) => ["str", name, "int", TEXT_ATTRIBUTE]);
    const schema = library.newSchema("org.freedesktop.Secret.Generic", NO_FLAGS, ...types, "str", null);
    // Without an account the attribute is left out, so the search matches every account of the
    // service. An empty account is still a value and is kept.
    const wanted = { service, ...(account !== undefined && { account }) };
    const values = Object.entries(wanted).flatMap(([name, value]) => ["str", name, "str", value]);
    const attributes = library.buildAttributes(schema, ...values, "str", null);
    try {
      // The `await` is needed: without it, `finally` would release the attributes while the native
      // call still uses them.
      return await operation(schema, attributes);
    } catch (error) {
      // Codes are unique only within a domain, and GLib assigns the domain's number at run time,
      // so it has to be asked for.
      const isAbsent = error instanceof LibraryError && error.domain === library.busErrors();
      if (isAbsent && absentServiceCodes.includes(error.code)) throw new NoKeyStoreError(error.message);
      throw error;
    } finally {
      library.releaseTable(attributes);
      library.releaseSchema(schema);
      // Drops the service object that libsecret keeps, so that the next operation does not reuse
      // it with this connection.
      library.disconnect();
      library.releaseObject(connection);
    }
  }
}

/** Checked first, because the library would start its own bus if there is a display. */
function hasSessionBus(): boolean {
  const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = process.env;
  // For example, with only XDG_RUNTIME_DIR=/run/user/1000 set, there is a bus if
  // /run/user/1000/bus exists.
  return Boolean(DBUS_SESSION_BUS_ADDRESS || (XDG_RUNTIME_DIR && existsSync(`${XDG_RUNTIME_DIR}/bus`)));
}

/**
 * Fields must keep the order and types of GLib's C struct, because `koffi.decode` reads them by
 * position.
 */
const GError = koffi.struct({ domain: "uint32", code: "int", message: "str" });

/**
 * Keeps domain and code, by which `#connect` tells an absent service from other failures.
 */
class LibraryError extends Error {
  domain: number;
  code: number;

  constructor({ domain, code, message }: { domain: number; code: number; message: string }) {
    super(message);
    this.domain = domain;
    this.code = code;
  }
}

/** The bus knows no such service, and none that it could start. */
const absentServiceCodes = [2, 3];

/** Unlocking may wait for the user, so the call runs on another thread. */
function callInBackground<Result>(call: NativeFunction, ...args: unknown[]): Promise<Result> {
  const { promise, resolve, reject } = Promise.withResolvers<Result>();
  // Receives the error pointer. It is appended as the last argument, so every function called this
  // way must declare its `_Out_` error last.
  const failure: [Pointer] = [null];
  call.async(...args, failure, (callError: unknown, result: Result) => {
    // `callError` means that the call itself failed; `failure[0]` is set when the library reports
    // an error. The result counts only if neither is there, and may still be null.
    if (callError) reject(callError);
    else if (failure[0]) reject(new LibraryError(koffi.decode(failure[0], GError)));
    else resolve(result);
  });
  return promise;
}

/** Throws if libsecret is not installed. */
function loadLibrary() {
  const secret = koffi.load("libsecret-1.so.0");
  const gio = koffi.load("libgio-2.0.so.0");
  const glib = koffi.load("libglib-2.0.so.0");
  const gobject = koffi.load("libgobject-2.0.so.0");
  return {
    connect: gio.func("void *g_bus_get_sync(int type, void *cancellable, _Out_ void **error)"),
    setExitOnClose: gio.func("void g_dbus_connection_set_exit_on_close(void *connection, int exit)"),
    busErrors: gio.func("uint32 g_dbus_error_quark()"),
    disconnect: secret.func("void secret_service_disconnect()"),
    releaseObject: gobject.func("void g_object_unref(void *object)"),

    newSchema: secret.func("void *secret_schema_new(str name, int flags, ...)"),
    releaseSchema: secret.func("void secret_schema_unref(void *schema)"),
    buildAttributes: secret.func("void *secret_attributes_build(void *schema, ...)"),
    lookUp: glib.func("str g_hash_table_lookup(void *table, str key)"),
    releaseTable: glib.func("void g_hash_table_unref(void *table)"),

    search: secret.func(
      "void *secret_password_searchv_sync(void *schema, void *attributes, int flags, void *cancellable, _Out_ void **error)",
    ),
    listLength: glib.func("uint g_list_length(void *list)"),
    listItem: glib.func("void *g_list_nth_data(void *list, uint index)"),
    freeList: glib.func("void g_list_free(void *list)"),
    getAttributes: secret.func("void *secret_retrievable_get_attributes(void *item)"),
    retrieveSecret: secret.func(
      "void *secret_retrievable_retrieve_secret_sync(void *item, void *cancellable, _Out_ void **error)",
    ),
    secretText: secret.func("str secret_value_get_text(void *secret)"),
    releaseSecret: secret.func("void secret_value_unref(void *secret)"),

    store: secret.func(
      "bool secret_password_storev_sync(void *schema, void *attributes, str collection, str label, str password, void *cancellable, _Out_ void **error)",
    ),
    clear: secret.func(
      "bool secret_password_clearv_sync(void *schema, void *attributes, void *cancellable, _Out_ void **error)",
    ),
  };
}
