import koffi from "koffi";

function load() {
  const library = koffi.load(process.platform === "darwin" ? "libfido2.1.dylib" : "libfido2.so.1");
  const calls = {
    devInfoNew: library.func("void *fido_dev_info_new(size_t n)"),
    devInfoManifest: library.func(
      "int fido_dev_info_manifest(void *list, size_t length, _Out_ size_t *found)",
    ),
    devInfoPtr: library.func("void *fido_dev_info_ptr(void *list, size_t index)"),
    devInfoPath: library.func("const char *fido_dev_info_path(void *info)"),
    devInfoFree: library.func("void fido_dev_info_free(_Inout_ void **list, size_t n)"),
    devNew: library.func("void *fido_dev_new()"),
    devOpen: library.func("int fido_dev_open(void *device, const char *path)"),
    devClose: library.func("int fido_dev_close(void *device)"),
    devFree: library.func("void fido_dev_free(_Inout_ void **device)"),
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
    /** 0 leaves the choice to the device, 1 is no, 2 is yes. */
    assertSetUp: library.func("int fido_assert_set_up(void *assert, int presence)"),
    assertSetUv: library.func("int fido_assert_set_uv(void *assert, int verification)"),
    assertSigPtr: library.func("const uint8_t *fido_assert_sig_ptr(void *assert, size_t index)"),
    assertSigLen: library.func("size_t fido_assert_sig_len(void *assert, size_t index)"),
    assertFlags: library.func("uint8_t fido_assert_flags(void *assert, size_t index)"),
    assertSigCount: library.func("uint32_t fido_assert_sigcount(void *assert, size_t index)"),
  };
  library.func("void fido_init(int flags)")(0);
  return calls;
}

let loaded: ReturnType<typeof load> | undefined;

/** The system's libfido2; throws where it is not installed. */
export function libfido2(): ReturnType<typeof load> {
  loaded ??= load();
  return loaded;
}
