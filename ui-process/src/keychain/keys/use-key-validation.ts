import { useEffect, useRef, useState } from "react";
import { getSecurityKeyApplication, validatePrivateKeyFormat } from "#native/libvellmar/key-reader.ts";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { KEYS_MODULE } from "#shared/channels.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import { isCertificateValid } from "./key-form-rules.ts";

const CHECK_DELAY_MS = 1000;

/** Judges the key once the user pauses, so that half-typed text is not marked. */
export function useKeyValidation(key: SshKey) {
  const [checked, setChecked] = useState(key);
  const latest = useRef(key);
  latest.current = key;
  const checkKey = () => setChecked(latest.current);
  const certificate = key.certificates[0]?.certificate;
  useEffect(() => {
    const timer = setTimeout(checkKey, CHECK_DELAY_MS);
    return () => clearTimeout(timer);
  }, [key.private_key, certificate]);
  return {
    isKeyInvalid: checked.private_key !== "" && !validatePrivateKeyFormat(checked.private_key),
    isCertificateInvalid: !isCertificateValid(checked),
    checkKey,
  };
}

/** Whether the key is on a security key, but was made for another application than ours. */
export function useSKKeyWarning(privateKey: string): boolean {
  const application = getSecurityKeyApplication(privateKey);
  const [ours, setOurs] = useState<string>();
  useEffect(() => {
    if (application !== undefined) void loadFromBridge(KEYS_MODULE).getSecurityKeyApplication().then(setOurs);
  }, [application]);
  return application !== undefined && ours !== undefined && application !== ours;
}
