import type { ChildProcess } from "node:child_process";

const children = new Set<ChildProcess>();

process.on("exit", () => {
  for (const child of children) child.kill();
});
// Whoever ends the tests early sends this signal, which by default would skip the clean-up above.
process.on("SIGTERM", () => process.exit(1));

/** Kills a child when this process exits at the latest, because an aborted test does not run its own clean-up. */
export function endWithTests<Child extends ChildProcess>(child: Child): Child {
  children.add(child);
  child.on("exit", () => children.delete(child));
  return child;
}
