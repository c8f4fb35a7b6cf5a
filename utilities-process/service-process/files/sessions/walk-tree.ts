import type { TransferEntry } from "#shared/files/file-entry.ts";
import type { TransferNode } from "#shared/files/transfer.ts";
import { isAnswer } from "../failure-reasons.ts";
import { limitConcurrency } from "../limit-concurrency.ts";

/** An entry and everything below it. A folder stands before the folders inside it. */
export interface DirectoryData {
  top: TransferNode;
  dirs: TransferNode[];
  /** Also the entries of any kind whose names are refused, or that could not be read: nothing below them is known. */
  files: TransferNode[];
  links: TransferNode[];
  /** The sum of the files' sizes. */
  length: number;
}

/** What is in a folder, or where it leads if it has turned out to be a link. */
export type Entered = { entries: TransferEntry[] } | { entries?: undefined; targetPath: string };

interface TreeReader {
  enter(path: string): Promise<Entered>;
  readLink(path: string, listedSize: number): Promise<string>;
  isPlainName(name: string): boolean;
  /** A folder or link that the system refuses to read is one item among the others. Else the walk fails. */
  toleratesUnread: boolean;
  signal?: AbortSignal;
}

/** A server can invent folder below folder for ever. */
const MAX_NODES = 3_000_000;

interface Branch {
  node: TransferNode;
  children: Branch[];
}

/** Walks the trees of some entries of one folder. Several folders are listed at once, but the order is fixed. */
export async function walkTrees(entries: TransferEntry[], reader: TreeReader): Promise<DirectoryData[]> {
  const limit = limitConcurrency();
  const failure = new AbortController();
  let count = 0;
  const read = <Value>(work: () => Promise<Value>) =>
    limit(() => {
      failure.signal.throwIfAborted();
      reader.signal?.throwIfAborted();
      return work();
    });

  /** Gives nothing if the node cannot be read. */
  const readNode = <Value>(node: TransferNode, work: () => Promise<Value>) =>
    read(work).catch((error) => {
      if (!reader.toleratesUnread || !isAnswer(error)) throw error;
      node.refusal = error.message;
      return undefined;
    });

  const readBranches = async (siblings: TransferEntry[], prefix: string): Promise<Branch[]> => {
    count += siblings.length;
    if (count > MAX_NODES) throw new Error("There are too many files and folders");
    const namesakes = Map.groupBy(siblings, ({ filename }) => filename);
    const branches = siblings.map(async (origin): Promise<Branch> => {
      const { filename, isDirectory, isLink } = origin;
      const node: TransferNode = { origin, path: prefix + filename };
      let children: Branch[] = [];
      // A hostile server could lead a copy out of its folder by such a name, or by a link and a file of one name.
      if (!reader.isPlainName(filename)) node.refusal = `The name ${JSON.stringify(filename)} is not allowed`;
      else if (namesakes.get(filename)!.length > 1) node.refusal = "The name is listed twice";
      else if (isLink)
        node.targetPath = await readNode(node, () => reader.readLink(node.path, origin.attrs.size));
      else if (isDirectory) {
        const entered = await readNode(node, () => reader.enter(node.path));
        if (entered?.entries) children = await readBranches(entered.entries, `${node.path}/`);
        else if (entered)
          Object.assign(node, entered, { origin: { ...origin, isDirectory: false, isLink: true } });
      }
      return { node, children };
    });
    return Promise.all(branches);
  };

  try {
    return (await readBranches(entries, "")).map(flatten);
  } catch (error) {
    failure.abort(error);
    throw error;
  }
}

function flatten(top: Branch): DirectoryData {
  const data: DirectoryData = { top: top.node, dirs: [], files: [], links: [], length: 0 };
  const stack = [top];
  for (let branch = stack.pop(); branch; branch = stack.pop()) {
    const { node, children } = branch;
    const { isDirectory, isLink, attrs } = node.origin;
    if (node.refusal || !(isDirectory || isLink)) {
      data.files.push(node);
      data.length += attrs.size;
    } else {
      (isLink ? data.links : data.dirs).push(node);
    }
    for (const child of children) stack.push(child);
  }
  return data;
}
