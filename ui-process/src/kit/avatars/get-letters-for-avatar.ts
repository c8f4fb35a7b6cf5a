interface AvatarOwner {
  email: string;
  fullName?: string;
  /** How many letters an e-mail address gives at most. */
  letters?: number;
}

/** The letters that stand for a person: of the first and the last name, or of the parts of the address. */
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

/** A whole character, also where it takes two units of text. */
const firstCharacter = (text: string | undefined) => [...(text ?? "")][0] ?? "";
