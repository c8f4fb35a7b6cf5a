import { XMLParser, XMLValidator } from "fast-xml-parser";

export interface XmlElement {
  name: string;
  attributes: Partial<Record<string, string>>;
  /** Its own text, without that of its children, exactly as written. */
  text: string;
  children: XmlElement[];
}

const ATTRIBUTES = ":@";
const TEXT = "#text";

type ParsedNode = Record<string, unknown>;

const parser = new XMLParser({
  preserveOrder: true,
  ignoreAttributes: false,
  attributeNamePrefix: "",
  ignoreDeclaration: true,
  ignorePiTags: true,
  // Without these, the password " 007" would become the number 7.
  parseTagValue: false,
  trimValues: false,
  // This also turns on numeric character references.
  htmlEntities: true,
});

/** The root element. Fails for text that is not well-formed, which the parser alone would accept. */
export function readXml(text: string): XmlElement {
  const [root] = XMLValidator.validate(text) === true ? elementsOf(parser.parse(text)) : [];
  if (!root) throw new Error("The text is not XML.");
  return root;
}

/** The elements that are reached from this one by the names, each name one level deeper. */
export function findAll(element: XmlElement | undefined, ...names: string[]): XmlElement[] {
  return names.reduce(
    (parents, name) => parents.flatMap(({ children }) => children.filter((child) => child.name === name)),
    element ? [element] : [],
  );
}

export const findText = (element: XmlElement | undefined, ...names: string[]): string | undefined =>
  findAll(element, ...names)[0]?.text;

function elementsOf(nodes: ParsedNode[]): XmlElement[] {
  return nodes
    .filter((node) => !(TEXT in node))
    .map((node) => {
      const name = Object.keys(node).find((key) => key !== ATTRIBUTES)!;
      const content = node[name] as ParsedNode[];
      return {
        name,
        attributes: (node[ATTRIBUTES] ?? {}) as XmlElement["attributes"],
        text: content.map((child) => child[TEXT] ?? "").join(""),
        children: elementsOf(content),
      };
    });
}
