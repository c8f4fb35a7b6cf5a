/*
 * Binds the C functions of libfido2 through koffi and hands them out as one object of typed calls.
 * Nothing is loaded on import: the first call of `libfido2` opens the shared library, declares the
 * prototypes and initialises it, and later calls get the same object. Devices, credentials and
 * assertions are opaque pointers that the caller has to free. What they hold is read with a `Ptr`
 * and a `Len` call, and `copyBytes` must take the bytes before the owner is freed.
 */
import koffi from "koffi";
import { FIDO2_LIBRARY_MISSING } from "#shared/fido/devices.ts";

/**
 * A failing call does not throw but returns another number, so callers have to compare the status
 * themselves.
 */
export const OK = 0;
/** The values of an option of a request; 0 would leave the choice to the device. */
export const NO = 1;
/**
 * These are not C booleans: 1, which reads as true, means no. A condition has to be mapped, as
 * `sign` does with `flags & TOUCH_REQUIRED ? YES : NO`.
 */
export const YES = 2;

function openLibrary() {
  try {
    // Without a directory in the name, the system's loader searches its usual places. The 1 is the
    // library's binary interface version, which the prototypes in `load` have to match.
    return koffi.load(process.platform === "darwin" ? "libfido2.1.dylib" : "libfido2.so.1");
  } catch (cause) {
    // Whatever stopped the loading, the message is the same one; the loader's own words survive
    // only in `cause`.
    throw new Error(FIDO2_LIBRARY_MISSING, { cause });
  }
}

/**
 * Looks up each symbol at once, so a library that lacks a single one of them makes the whole load
 * fail, not just the call that needs it.
 */
function load() {
  const library = openLibrary();
  // koffi trusts these prototypes, so a wrong type corrupts memory instead of raising an error. An
  // `_Out_` or `_Inout_` pointer takes an array of one element, such as `[0]` for a count or
  // `[device]` for a free. Each function also has an `.async` form that runs on another thread,
  // for calls that wait for a device.
  const calls = {
    devInfoNew: library.func("void *fido_dev_info_new(size_t n)"),
    devInfoManifest: library.func(
      "int fido_dev_info_manifest(void *list, size_t length, _Out_ size_t *found)",
    ),
    devInfoPtr: library.func("void *fido_dev_info_ptr(void *list, size_t index)"),
    devInfoPath: library.func("const char *fido_dev_info_path(void *info)"),
    devInfoManufacturer: library.func("const char *fido_dev_info_manufacturer_string(void *info)"),
    devInfoProduct: library.func("const char *fido_dev_info_product_string(void *info)"),
    devInfoFree: library.func("void fido_dev_info_free(_Inout_ void **list, size_t n)"),
    devNew: library.func("void *fido_dev_new()"),
    devOpen: library.func("int fido_dev_open(void *device, const char *path)"),
    devClose: library.func("int fido_dev_close(void *device)"),
    devFree: library.func("void fido_dev_free(_Inout_ void **device)"),
    devSetTimeout: library.func("int fido_dev_set_timeout(void *device, int milliseconds)"),
    devCancel: library.func("int fido_dev_cancel(void *device)"),
    devHasPin: library.func("bool fido_dev_has_pin(void *device)"),
    devSupportsPin: library.func("bool fido_dev_supports_pin(void *device)"),
    devSupportsCredProt: library.func("bool fido_dev_supports_cred_prot(void *device)"),
    devGetRetryCount: library.func("int fido_dev_get_retry_count(void *device, _Out_ int *retries)"),
    devGetTouchBegin: library.func("int fido_dev_get_touch_begin(void *device)"),
    devGetTouchStatus: library.func(
      "int fido_dev_get_touch_status(void *device, _Out_ int *touched, int milliseconds)",
    ),
    devMakeCred: library.func("int fido_dev_make_cred(void *device, void *credential, const char *pin)"),
    credNew: library.func("void *fido_cred_new()"),
    credFree: library.func("void fido_cred_free(_Inout_ void **credential)"),
    credSetType: library.func("int fido_cred_set_type(void *credential, int algorithm)"),
    credSetClientDataHash: library.func(
      "int fido_cred_set_clientdata_hash(void *credential, const uint8_t *hash, size_t length)",
    ),
    credSetRp: library.func("int fido_cred_set_rp(void *credential, const char *id, const char *name)"),
    credSetUser: library.func(
      "int fido_cred_set_user(void *credential, const uint8_t *id, size_t length, const char *name, const char *displayName, const char *icon)",
    ),
    credSetProt: library.func("int fido_cred_set_prot(void *credential, int protection)"),
    credIdPtr: library.func("const uint8_t *fido_cred_id_ptr(void *credential)"),
    credIdLen: library.func("size_t fido_cred_id_len(void *credential)"),
    credPubkeyPtr: library.func("const uint8_t *fido_cred_pubkey_ptr(void *credential)"),
    credPubkeyLen: library.func("size_t fido_cred_pubkey_len(void *credential)"),
    devGetAssert: library.func("int fido_dev_get_assert(void *device, void *assert, const char *pin)"),
    assertNew: library.func("void *fido_assert_new()"),
    assertFree: library.func("void fido_assert_free(_Inout_ void **assert)"),
    assertSetClientDataHash: library.func(
      "int fido_assert_set_clientdata_hash(void *assert, const uint8_t *hash, size_t length)",
    ),
    assertSetRp: library.func("int fido_assert_set_rp(void *assert, const char *id)"),
    assertAllowCred: library.func(
      "int fido_assert_allow_cred(void *assert, const uint8_t *id, size_t length)",
    ),
    assertSetUp: library.func("int fido_assert_set_up(void *assert, int presence)"),
    assertSetUv: library.func("int fido_assert_set_uv(void *assert, int verification)"),
    assertSigPtr: library.func("const uint8_t *fido_assert_sig_ptr(void *assert, size_t index)"),
    assertSigLen: library.func("size_t fido_assert_sig_len(void *assert, size_t index)"),
    assertFlags: library.func("uint8_t fido_assert_flags(void *assert, size_t index)"),
    assertSigCount: library.func("uint32_t fido_assert_sigcount(void *assert, size_t index)"),
  };
  // libfido2 wants this before its other functions are used, so it is called here and not offered
  // to callers. Flags of 0 leave its debug output off.
  library.func("void fido_init(int flags)")(0);
  return calls;
}

let loaded: ReturnType<typeof load> | undefined;

/** The system's libfido2; throws where it is not installed. */
export function libfido2(): ReturnType<typeof load> {
  // A `load` that throws assigns nothing, so the next call tries again.
  loaded ??= load();
  return loaded;
}

/** Copies bytes out of the library's memory. */
export const copyBytes = (pointer: unknown, length: number | bigint): Buffer =>
  Buffer.from(koffi.decode(pointer, "uint8_t", Number(length)) as number[]);
