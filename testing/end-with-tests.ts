import type { ChildProcess } from "node:child_process";

const children = new Set<ChildProcess>();

process.on("exit", () => {
  for (const child of children) child.kill();
});
// So the runner ends a file that takes too long. By default nothing of the above would happen then.
process.on("SIGTERM", () => process.exit(1));

/** Ends a child with this process at the latest: a test that is broken off runs none of its own cleaning up. */
export function endWithTests<Child extends ChildProcess>(child: Child): Child {
  children.add(child);
  child.on("exit", () => children.delete(child));
  return child;
}
