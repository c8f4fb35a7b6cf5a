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

const detectOSFishShellScript = `if test (uname) = "Linux"
    cat /etc/*release
else
    uname
end
`;

const detectRouterOSScript = ":put [/system resource get platform]\n";

/** Maps words in a system's self-description to the id of its icon. The first match wins. */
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

/** Detects the system from an SSH server's identification line. */
export function getOsFromSoftwareVersion(softwareVersion: string): string | null {
  const text = softwareVersion.toLowerCase();
  for (const [word, os] of osTypesMap) if (text.includes(word)) return os;
  return null;
}

export function getDetectOSScriptByShellType({ name, echoSupported }: ShellType): string {
  if (!echoSupported) return detectRouterOSScript;
  return name.includes("fish") ? detectOSFishShellScript : detectOSDefaultShellScript;
}

/** Detects the system from the output of one of the scripts. */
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
