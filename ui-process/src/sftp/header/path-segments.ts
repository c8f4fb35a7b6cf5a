interface PathSegment {
  label: string;
  tooltip: string;
  target: string;
}

const MOST_SEGMENTS = 4;

/**
 * The clickable steps to a folder. A long path keeps its first and its last three. The empty first segment of an
 * absolute path is only kept where it carries the menu of drives.
 */
export function pathSegments(path: string, hasDrives: boolean): PathSegment[] {
  // The root of a drive ends with a slash.
  const parts = path.replace(/(?<=:)\/$/, "").split("/");
  const all = parts.map((name, index) => ({
    label: name || "/",
    tooltip: name,
    target: parts.slice(0, index + 1).join("/"),
  }));
  const shown =
    all.length > MOST_SEGMENTS ? [all[0]!, { ...all.at(-4)!, label: "..." }, ...all.slice(-3)] : all;
  if (hasDrives) return path === "/" ? shown.slice(0, 1) : shown;
  return parts[0] === "" ? shown.slice(1) : shown;
}
