// Takes the README's pictures of the real program, with hosts that are made up: node tools/take-screenshots.ts
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Group } from "#shared/records/group.ts";
import { openHosts, saveRecord } from "#testing/connection-flow.ts";
import { trustServer } from "#testing/saved-host.ts";
import { switchAutocomplete } from "#testing/session-logs.ts";
import { openSftpScreen, sftpPanel } from "#testing/sftp-screen.ts";
import { paneOf, splitWith, tabOf } from "#testing/tab-bar.ts";
import { untilConnected } from "#testing/terminal-tabs.ts";
import { cleanUp } from "../bench/support/bench-host.ts";
import { changeTheme, saveHost, showVaults, startForPictures } from "./support/made-up-program.ts";
import { type MadeUpFiles, startMadeUpServer } from "./support/made-up-server.ts";

const LARGEST_PICTURE_BYTES = 150 * 1024;
const size = { width: 1120, height: 640 };
const pictures = join(import.meta.dirname, "../docs/screenshots");

const [red, green, yellow, blue, grey] = [91, 92, 93, 94, 90].map(
  (colour) => (text: string) => `\x1b[${colour}m${text}\x1b[0m`,
) as [Paint, Paint, Paint, Paint, Paint];
type Paint = (text: string) => string;
const prompt = (host: string, folder = "~") => `${green(`ada@${host}`)}:${blue(folder)}$ `;

const webScreen = `${prompt("web-1")}systemctl status nginx | head -5
${green("●")} nginx.service - A high performance web server
     Loaded: loaded (/lib/systemd/system/nginx.service)
     Active: ${green("active (running)")} since Mon 07:12 UTC; 3 days
   Main PID: 812 (nginx)
      Tasks: 9 (limit: 9482)
${prompt("web-1")}tail -f /var/log/nginx/access.log
${[
  ["203.0.113.24", "GET /", "200", 5120],
  ["203.0.113.24", "GET /assets/site.css", "200", 18211],
  ["198.51.100.7", "POST /api/orders", "201", 342],
  ["198.51.100.7", "GET /api/orders/4711", "200", 517],
  ["192.0.2.80", "GET /favicon.ico", "304", 0],
  ["203.0.113.9", "GET /old-page", "404", 162],
  ["198.51.100.7", "GET /api/orders?page=2", "200", 9034],
  ["203.0.113.61", "GET /pricing", "200", 7419],
  ["203.0.113.61", "GET /assets/plans.svg", "200", 2870],
  ["192.0.2.15", "POST /api/login", "401", 48],
  ["192.0.2.15", "POST /api/login", "200", 733],
  ["192.0.2.15", "GET /account", "200", 6205],
]
  .map(([address, request, status, bytes]) => {
    const paint = String(status) < "400" ? green : yellow;
    return `${grey(String(address).padEnd(13))} ${String(request).padEnd(24)} ${paint(String(status))} ${bytes}`;
  })
  .join("\n")}
`;

const databaseScreen = `${prompt("db-1")}psql shop
shop=> select status, count(*) from orders group by 1;
  status   | count
-----------+-------
 delivered | 48213
 shipped   |   961
 paid      |   274
 open      |    38
(4 rows)

shop=> `;

const buildScreen = `${prompt("ci-1", "~/shop")}git log --oneline --graph -5
* ${yellow("9f2c1ab")} ${blue("(HEAD -> main)")} Send receipts in the buyer's language
*   ${yellow("41d07e3")} Merge branch 'faster-search'
${red("|")}${green("\\")}
${red("|")} * ${yellow("c83b5f0")} Search orders by an index
* ${green("|")} ${yellow("7ae9d12")} Show the carrier's name
${prompt("ci-1", "~/shop")}make test
${green("✓")} 412 tests passed in 18.3 s
${prompt("ci-1", "~/shop")}`;

const siteFiles: MadeUpFiles = [
  ["assets", "2026-03-09T14:02Z"],
  ["blog", "2026-03-02T08:31Z"],
  ["errors", "2025-11-18T16:20Z"],
  ["index.html", "2026-03-09T14:02Z", 5120],
  ["pricing.html", "2026-02-24T10:47Z", 7419],
  ["robots.txt", "2025-09-30T07:05Z", 68],
  ["site.css", "2026-03-09T13:58Z", 18211],
  ["sitemap.xml", "2026-03-09T14:02Z", 3302],
  ["terms.pdf", "2025-12-01T09:00Z", 214_016],
];
const backupFiles: MadeUpFiles = [
  ["2025", "2025-12-31T23:10Z"],
  ["site-2026-01.tar.gz", "2026-01-31T23:10Z", 48_234_496],
  ["site-2026-02.tar.gz", "2026-02-28T23:10Z", 51_380_224],
  ["shop-2026-02.sql.gz", "2026-02-28T23:20Z", 318_767_104],
  ["checksums.txt", "2026-02-28T23:31Z", 412],
];

try {
  const page = await startForPictures(size);
  // Drawn at twice the size, the pictures stay sharp on every screen.
  const browser = await page.context().newCDPSession(page);
  await browser.send("Emulation.setDeviceMetricsOverride", { ...size, deviceScaleFactor: 2, mobile: false });
  await switchAutocomplete(page, "DISABLED");

  /** Saves a host whose connections reach a made-up server. */
  async function saveServer(label: string, os_name: string, tags: string[], content: object) {
    const server = await startMadeUpServer(content);
    await trustServer(page, server as never);
    const ssh_config = { port: server.port, identity: { is_visible: false, username: "ada", password: "-" } };
    return saveHost(page, label, os_name, { address: "127.0.0.1", tags, ssh_config });
  }
  const web = await saveServer("Company site", "ubuntu", ["web", "production"], {
    screen: webScreen,
    folder: "/srv/www",
    files: siteFiles,
  });
  const database = await saveServer("Database", "debian", ["production"], { screen: databaseScreen });
  const builds = await saveServer("Build runner", "fedora", ["ci"], { screen: buildScreen });
  await saveServer("Backups", "freebsd", ["storage"], { folder: "/backups", files: backupFiles });

  const groups: Record<string, [label: string, os_name: string, tag: string][]> = {
    Customers: [["Staging", "centos", "web"]],
    Offices: [
      ["Router", "routeros", "network"],
      ["Reception desk", "windows", "office"],
    ],
    "Home lab": [
      ["Media server", "raspbian", "home"],
      ["Notebook", "arch", "home"],
    ],
  };
  for (const [label, hosts] of Object.entries(groups)) {
    const group = await saveRecord<Group>(page, "SAVE_GROUP", new Group({ label, ssh_config: {} }));
    for (const [label, os_name, tag] of hosts) await saveHost(page, label, os_name, { group, tags: [tag] });
  }
  for (const [label, os_name, tag] of [
    ["Mail relay", "alpine", "mail"],
    ["Edge cache", "rocky", "web"],
    ["Monitoring", "suse", "production"],
  ] as const)
    await saveHost(page, label, os_name, { tags: [tag] });

  async function take(name: string, theme: "light" | "dark"): Promise<void> {
    await changeTheme(page, theme);
    await page.mouse.move(1, 1);
    // Movements and fading scroll bars end.
    await page.waitForTimeout(2000);
    const { data } = await browser.send("Page.captureScreenshot", { format: "webp", quality: 80 });
    const picture = Buffer.from(data, "base64");
    if (picture.length > LARGEST_PICTURE_BYTES) throw new Error(`The picture "${name}" is too large.`);
    writeFileSync(join(pictures, `${name}.webp`), picture);
  }

  mkdirSync(pictures, { recursive: true });
  await showVaults(page);
  await take("hosts", "light");

  await openHosts(page, web, database, builds);
  await untilConnected(page);
  await tabOf(page, "Company site").click();
  await splitWith(page, "Database", "right");
  await splitWith(page, "Build runner", "bottom", paneOf(page, "Database"));
  await paneOf(page, "Company site").click();
  await take("terminals", "dark");

  await openSftpScreen(page);
  await sftpPanel(page, "left").choose("Company site");
  await sftpPanel(page, "left").untilIdle();
  await sftpPanel(page, "right").choose("Backups");
  await sftpPanel(page, "right").untilIdle();
  await sftpPanel(page, "left").select("index.html", "site.css");
  await take("sftp", "dark");
} finally {
  await cleanUp();
}
