import type { ShellType } from "./service-provider.ts";

/** Prints the name of the system; on Linux all that the release files say, in one line. */
export const detectOSDefaultShellScript = `HISTFILE=;
SA_OS_TYPE="Linux"
REAL_OS_NAME=\`uname\`
if [ "$REAL_OS_NAME" != "$SA_OS_TYPE" ] ;
then
echo \`uname\`
else
DISTRIB_ID=\\"\`cat /etc/*release\`\\"
echo $DISTRIB_ID;
fi;
exit;
`;

export const detectOSFishShellScript = `if test (uname) = "Linux"
    cat /etc/*release
else
    uname
end
`;

export const detectRouterOSScript = ":put [/system resource get platform]\n";

/** What a system says of itself, and the id of its icon. The first word that fits counts. */
const osTypesMap = new Map([
  ["raspbian", "raspbian"],
  ["centos", "centos"],
  ["darwin", "osx"],
  ["ubuntu", "ubuntu"],
  ["openbsd", "openbsd"],
  ["netbsd", "netbsd"],
  ["freebsd", "freebsd"],
  ["suse", "suse"],
  ["fedora", "fedora"],
  ["mageia", "mageia"],
  ["arch", "arch"],
  ["gentoo", "gentoo"],
  ["debian", "debian"],
  ["linux", "linux"],
  ["android", "android"],
  ["mikrotik", "routeros"],
  ["routeros", "routeros"],
  ["redhat", "redhat"],
  ["red", "redhat"],
  ["msys_nt", "windows"],
  ["win", "windows"],
  ["windows", "windows"],
  ["cisco", "cisco"],
  ["gloria-ops-agent", "gloria_ops_agent"],
  ["rocky", "rocky"],
  ["almalinux", "alma"],
  ["alpine", "alpine"],
  ["amazon", "amazon"],
]);

/** From the line that an SSH server introduces itself with. */
export function getOsFromSoftwareVersion(softwareVersion: string): string | null {
  const text = softwareVersion.toLowerCase();
  for (const [word, os] of osTypesMap) if (text.includes(word)) return os;
  return null;
}

export function getDetectOSScriptByShellType({ name, echoSupported }: ShellType): string {
  if (!echoSupported) return detectRouterOSScript;
  return name.includes("fish") ? detectOSFishShellScript : detectOSDefaultShellScript;
}

/** From what one of the scripts has printed. */
export function parseOS(output: string): string | null {
  const text = output.trim();
  const whole = osTypesMap.get(text.toLowerCase());
  if (whole) return whole;
  for (const piece of text.replace(/Linux\r?\n/g, "").split(/\s+/)) {
    const [name, value, ...rest] = piece.replaceAll('"', "").split("=");
    const os = name === "NAME" && value && rest.length === 0 && osTypesMap.get(value.toLowerCase());
    if (os) return os;
  }
  return text.toLowerCase().includes("msys_nt") ? "windows" : null;
}
