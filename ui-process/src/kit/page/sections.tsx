import { Section, type SectionContent } from "./section.tsx";
import { buttons } from "./sections/buttons.tsx";
import { text } from "./sections/text.tsx";

export const sections: SectionContent[] = [text, buttons];

/** One section, or every one below the other. */
export function Sections({ only }: { only: string | null }) {
  const shown = only ? sections.filter(({ id }) => id === only) : sections;
  return (
    <main style={{ height: "100%", overflowY: "auto" }}>
      {shown.map((section) => (
        <Section key={section.id} {...section} />
      ))}
    </main>
  );
}
