import { spawnSync } from "node:child_process";

/** Options for a test that mounts something for its own processes only. Some containers allow nobody to do so. */
export const needsMounts = {
  skip: spawnSync("unshare", ["--mount", "true"]).status !== 0 && "This machine allows no mounts.",
};
