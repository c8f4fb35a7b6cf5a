interface AvatarOwner {
  email: string;
  fullName?: string;
  /** How many letters an e-mail address gives at most. */
  letters?: number;
}

/** A person's initials, from the first and last name or from the parts of the e-mail address. */
export function getLettersForAvatar({ email, fullName, letters = 2 }: AvatarOwner): string {
  if (fullName) {
    const names = fullName.split(" ");
    const initials = names.length > 1 ? [names[0], names.at(-1)] : names;
    return initials.map(firstCharacter).join("");
  }
  const [localPart = ""] = email.split("@");
  const parts = localPart.split(/[.\-_+]/).filter(Boolean);
  return parts.slice(0, letters).map(firstCharacter).join("");
}

/** A whole code point, even if it takes two UTF-16 units. */
const firstCharacter = (text: string | undefined) => [...(text ?? "")][0] ?? "";
