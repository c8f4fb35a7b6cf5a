import {
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";

/** By path: "folder" for an empty one, "-> target" for a link, else a file's text; "#!" makes it executable. */
export type FileTree = Record<string, string>;

export function writeTree(folder: string, tree: FileTree): void {
  for (const [name, content] of Object.entries(tree)) {
    const path = join(folder, name);
    mkdirSync(content === "folder" ? path : dirname(path), { recursive: true });
    if (content.startsWith("-> ")) symlinkSync(content.slice(3), path);
    else if (content !== "folder")
      writeFileSync(path, content, { mode: content.startsWith("#!") ? 0o755 : 0o644 });
  }
}

/** The reverse of `writeTree`. A file whose mode is not the one that `writeTree` gives has it before its text. */
export function readTree(folder: string, below = ""): FileTree {
  const tree: FileTree = {};
  for (const name of readdirSync(join(folder, below)).map((name) => join(below, name))) {
    const path = join(folder, name);
    const stats = lstatSync(path);
    if (stats.isSymbolicLink()) {
      tree[name] = `-> ${readlinkSync(path)}`;
    } else if (stats.isDirectory()) {
      Object.assign(tree, readdirSync(path).length > 0 ? readTree(folder, name) : { [name]: "folder" });
    } else {
      const [text, mode] = [readFileSync(path, "utf8"), stats.mode & 0o7777];
      tree[name] = mode === (text.startsWith("#!") ? 0o755 : 0o644) ? text : `${mode.toString(8)}: ${text}`;
    }
  }
  return tree;
}
