/*
 * Turns path strings from two icon packages into icon components and files them, with their
 * background colours, in two lookup tables. The factories run while the module loads, so each
 * entry holds one component that stays the same from render to render. One table is keyed by names
 * such as a system or a kind of tab, the other by the entity name of a record. Both share the same
 * entry objects, and the second reads one entry out of the first, so it has to be declared after
 * it.
 */
import {
  mdiAccessPoint,
  mdiAccountCircle,
  mdiAws,
  mdiCodeBraces,
  mdiConsoleLine,
  mdiCreation,
  mdiFingerprint,
  mdiFolder,
  mdiHistory,
  mdiKeyVariant,
  mdiLan,
  mdiLightningBolt,
  mdiMicrosoftAzure,
  mdiMicrosoftWindows,
  mdiPackageVariantClosed,
  mdiPlus,
  mdiSafeSquareOutline,
  mdiSerialPort,
  mdiServer,
  mdiSwapHorizontalBold,
  mdiTransferLeft,
  mdiTransferRight,
  mdiUsbFlashDrive,
  mdiViewSplitVertical,
  mdiWindowRestore,
} from "@mdi/js";
import {
  siAlmalinux,
  siAlpinelinux,
  siAndroid,
  siApple,
  siArchlinux,
  siCentos,
  siCisco,
  siDebian,
  siDigitalocean,
  siFedora,
  siFreebsd,
  siGentoo,
  siLinux,
  siMikrotik,
  siNetbsd,
  siOpenbsd,
  siRaspberrypi,
  siRedhat,
  siRockylinux,
  siSuse,
  siUbuntu,
} from "simple-icons";
import { createIcon, createPathIcon, type Icon } from "./create-icon.tsx";

/**
 * An entry without a colour is drawn on the default square of ShapedIcon, which suits the plain
 * symbols; brand entries bring their own.
 */
export interface IconEntry {
  /**
   * A component, not an element, so whoever looks it up renders it and the entry itself can be
   * shared.
   */
  icon: Icon;
  /** Background of a brand's icon. */
  color?: string;
  /** The background is too bright for a white drawing. */
  isBright?: boolean;
}

/**
 * Leaves out the colour on purpose of the fallback: EntityIcon then passes undefined on, and
 * ShapedIcon's default background applies. Callers that want another one spread the result, as
 * connected_local_pf does with the accent colour.
 */
const symbol = (path: string): IconEntry => ({ icon: createPathIcon("EntityIcon", path, 20) });
/** Logos with fine lines need more room than the others. */
const brand = (path: string, token: string, size = 20): IconEntry => ({
  icon: createPathIcon("LogoIcon", path, size),
  color: `var(--system-${token})`,
});

/**
 * Draws a path in a 24 by 24 view box at 20 pixels, so it is scaled by 20/24, and cuts off
 * whatever reaches past the box. The clip path and the reference to it must ask for the same
 * id("square"), or the clipping is lost.
 */
const createLogo = (name: string, path: string) =>
  createIcon(name, { width: 20, height: 20, viewBox: "0 0 24 24" }, (id) => (
    <>
      <clipPath id={id("square")}>
        <rect width={24} height={24} />
      </clipPath>
      <path d={path} fill="currentColor" clipPath={`url(#${id("square")})`} />
    </>
  ));

/**
 * These three are exported as components of their own; their entries in the table add the colour
 * that brand would otherwise supply.
 */
export const FreebsdIcon = createLogo("FreebsdIcon", siFreebsd.path);
export const GentooIcon = createLogo("GentooIcon", siGentoo.path);
export const RouterosIcon = createLogo("RouterosIcon", siMikrotik.path);

/**
 * Also the entry EntityIcon falls back to for a name that is not in the table, so the key
 * "unknown" must stay there.
 */
const unknown = symbol(mdiServer);
const key = symbol(mdiKeyVariant);
/**
 * One entry under several keys: sep_key and fingerprint in the first table, hardwareKey and
 * knownHost in the second. A change here shows in all of them.
 */
const biometricKey = symbol(mdiFingerprint);
const securityKey = symbol(mdiUsbFlashDrive);
const identity = symbol(mdiAccountCircle);
/**
 * Serves sftp too, so a new drawing for groups also changes that icon.
 */
const group = symbol(mdiFolder);
const snippet = symbol(mdiCodeBraces);
const snippetsPackage = symbol(mdiPackageVariantClosed);
/**
 * Shared by local, prompt and terminal. As the component is identical, React keeps the mounted
 * drawing when an icon changes from one of these names to another.
 */
const terminal = symbol(mdiConsoleLine);

/** By the name that a host, a presenter, a tab or a command gives its icon. */
export const icons: Record<string, IconEntry> = {
  raspbian: brand(siRaspberrypi.path, "raspbian"),
  centos: brand(siCentos.path, "centos", 24),
  osx: brand(siApple.path, "macos"),
  ubuntu: brand(siUbuntu.path, "ubuntu"),
  openbsd: { ...brand(siOpenbsd.path, "openbsd", 26), isBright: true },
  netbsd: brand(siNetbsd.path, "netbsd", 24),
  freebsd: { icon: FreebsdIcon, color: "var(--system-freebsd)" },
  suse: brand(siSuse.path, "suse"),
  fedora: brand(siFedora.path, "fedora"),
  mageia: brand(mdiCreation, "mageia"),
  arch: brand(siArchlinux.path, "arch"),
  gentoo: { icon: GentooIcon, color: "var(--system-gentoo)" },
  debian: brand(siDebian.path, "debian"),
  linux: { ...brand(siLinux.path, "linux"), isBright: true },
  android: brand(siAndroid.path, "android"),
  routeros: { icon: RouterosIcon, color: "var(--system-routeros)" },
  redhat: brand(siRedhat.path, "redhat"),
  windows: brand(mdiMicrosoftWindows, "windows"),
  cisco: brand(siCisco.path, "cisco", 24),
  gloria_ops_agent: brand(mdiLan, "gloria"),
  rocky: brand(siRockylinux.path, "rockylinux"),
  alma: brand(siAlmalinux.path, "almaLinux"),
  alpine: brand(siAlpinelinux.path, "alpineLinux"),
  amazon: brand(mdiAws, "amazonLinux"),
  aws: brand(mdiAws, "aws"),
  azure: brand(mdiMicrosoftAzure, "windows"),
  digitalocean: brand(siDigitalocean.path, "digitalocean"),

  unknown,
  host: unknown,
  group,
  identity,
  key,
  sep_key: biometricKey,
  hardware_key: securityKey,
  snippet,
  snippets_package: snippetsPackage,
  fingerprint: biometricKey,
  local_pf: symbol(mdiTransferRight),
  remote_pf: symbol(mdiTransferLeft),
  dynamic_pf: symbol(mdiSwapHorizontalBold),
  connected_local_pf: { ...symbol(mdiTransferRight), color: "var(--button-accent)" },
  connected_remote_pf: { ...symbol(mdiTransferLeft), color: "var(--button-accent)" },
  connected_dynamic_pf: { ...symbol(mdiSwapHorizontalBold), color: "var(--button-accent)" },

  local: terminal,
  prompt: terminal,
  terminal,
  serial: symbol(mdiSerialPort),
  stream: symbol(mdiAccessPoint),
  broadcast: symbol(mdiAccessPoint),
  connect: symbol(mdiLightningBolt),
  workspace: symbol(mdiWindowRestore),
  splitView: symbol(mdiViewSplitVertical),
  "session-log": symbol(mdiHistory),
  "new-tab": symbol(mdiPlus),
  "vault-tab": symbol(mdiSafeSquareOutline),
  sftp: group,
};

/** By the entity name of a record. */
export const entityIcons: Record<string, IconEntry> = {
  host: unknown,
  group,
  identity,
  sshKey: key,
  hardwareKey: biometricKey,
  snippet,
  snippetsPackage,
  knownHost: biometricKey,
  portForwardingRule: icons.local_pf!,
};
