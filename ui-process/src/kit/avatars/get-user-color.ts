/** Colours on which white letters can be read. */
const userColors = [
  "var(--blue)",
  "var(--green)",
  "var(--red)",
  "var(--orange)",
  "var(--blueberry)",
  "var(--raspberry)",
  "var(--vivid-purple)",
  "var(--dark-blue-solid)",
];

/** One colour for a person, the same on every device. */
export function getUserColor(email: string, userId: number): string {
  let hash = 0;
  for (const character of `${email}${userId}`) hash = (hash * 31 + character.codePointAt(0)!) >>> 0;
  return userColors[hash % userColors.length]!;
}
