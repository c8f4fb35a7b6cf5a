import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { installPackages, installSystemPackages, isOnPath } from "./tools/set-up.mjs";

/** What the tests start, by command, and the Debian packages that bring it. */
const testPrograms = {
  chromium: "chromium chromium-sandbox",
  Xvfb: "xvfb",
  xdotool: "xdotool",
  sshd: "openssh-server",
  zsh: "zsh",
  fish: "fish",
  openssl: "openssl",
  oathtool: "oathtool",
  "gnome-keyring-daemon": "gnome-keyring",
  tcsh: "tcsh",
  busybox: "busybox",
  "mosh-client": "mosh",
  socat: "socat",
  curl: "curl",
  puttygen: "putty-tools",
  microsocks: "microsocks",
  telnetd: "inetutils-telnetd",
  vim: "vim",
  setfacl: "acl",
  tmux: "tmux",
  proftpd: "proftpd-core proftpd-mod-crypto",
  dropbear: "dropbear-bin",
  mysecureshell: "mysecureshell",
};

/** Debian packages that bring no command of their own. */
const testPackages = ["gesftpserver", "python3-asyncssh", "python3-paramiko", "libnss-wrapper"];

const runtime = installPackages();
installSystemPackages([
  ...Object.entries(testPrograms).flatMap(([command, names]) => (isOnPath(command) ? [] : names.split(" "))),
  // Debian keeps the licence of every installed package there.
  ...testPackages.filter((name) => isOnPath("apt-get") && !existsSync(`/usr/share/doc/${name}/copyright`)),
]);

const check = fileURLToPath(new URL("tools/check.ts", import.meta.url));
const { status } = spawnSync(runtime, [check, ...process.argv.slice(2)], { stdio: "inherit" });
process.exit(status ?? 1);
