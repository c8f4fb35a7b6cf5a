import { useEffect, useState } from "react";
import { deviceSettings } from "#shared/device-settings/device-settings.ts";
import { LocalStorage, OLDER_KNOWN_HOSTS_KEY } from "#shared/device-settings/local-storage.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { buildEntityLocalPath } from "#shared/records/local-path.ts";

/** A key that was accepted before known hosts were records. It lies in the device's settings, under its name. */
export class OlderKnownHost extends KnownHost {
  override get entityLocalPath(): string {
    return buildEntityLocalPath("olderKnownHost", this.hostnames);
  }
}

const readAll = () =>
  Object.keys(LocalStorage.getAllKnownHosts() ?? {}).map((hostnames) => new OlderKnownHost({ hostnames }));

export function useOlderKnownHosts(): OlderKnownHost[] {
  const [knownHosts, setKnownHosts] = useState(readAll);
  useEffect(
    () =>
      deviceSettings.onChange(({ key }) => {
        if (key === OLDER_KNOWN_HOSTS_KEY) setKnownHosts(readAll);
      }),
    [],
  );
  return knownHosts;
}
