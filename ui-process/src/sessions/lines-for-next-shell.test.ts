import assert from "node:assert/strict";
import { test } from "node:test";
import { splitByShell } from "./lines-for-next-shell.ts";

test("a script is split behind each line that only opens a shell", () => {
  const opening = [
    "sudo -i",
    "sudo -iu postgres",
    "sudo -u postgres -s  # its own shell",
    "sudo su - ada",
    "su -",
    "ssh web2",
    "ssh -p 2222 -i ~/.ssh/web ada@web2",
    "ssh web2 -A",
    "docker exec -it web /bin/bash",
    "docker compose exec web bash",
    "kubectl exec -it web -- sh",
    "exec zsh -l",
  ];
  const others = [
    "sudo apt update",
    "sudo -v",
    "sudo -u postgres psql",
    "su - ada -c id",
    "ssh web2 uptime",
    "ssh web2 <<END",
    "ssh -N -L 80:web:80 web2",
    "  ssh web2",
    "ssh web2; uptime",
    "docker exec web sh -c id",
    "docker run -d web-ui sh",
    "bash install.sh",
  ];
  for (const line of opening) assert.deepEqual(splitByShell(`cd /\n${line}\nid\n`), [`cd /\n${line}`, "id"]);
  for (const line of others) assert.deepEqual(splitByShell(`${line}\nid`), [`${line}\nid`]);
});
