import { readdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { Marked } from "marked";
import type { Plugin } from "vite";
import { DOCUMENTATION_FOLDER } from "./pages-folder.ts";

const folder = join(import.meta.dirname, "../docs");
const fontFolder = join(import.meta.dirname, "../node_modules/@fontsource/figtree/files");

/** The program's own font, by weight. */
const fonts = [400, 700].map((weight) => ({ weight, file: `figtree-latin-${weight}-normal.woff2` }));

const style = `
${fonts.map(({ weight, file }) => `@font-face { font-family: Figtree; font-weight: ${weight}; src: url(${file}) }`).join("\n")}
:root { color-scheme: light dark; background: light-dark(#edf1f2, #141729); color: light-dark(#141729, #fff) }
body { max-width: 760px; margin: 0 auto; padding: 24px 20px 60px; font: 16px/1.6 Figtree, system-ui, sans-serif }
nav { display: flex; flex-wrap: wrap; gap: 6px 20px; padding-bottom: 14px; border-bottom: 1px solid #8884 }
h1 { margin: 32px 0 8px; font-size: 28px; line-height: 1.25 }
h2 { margin: 32px 0 8px; font-size: 20px; line-height: 1.25 }
a { color: light-dark(#1b62d6, #8ab4ff) }
a[aria-current] { color: inherit; font-weight: 700; text-decoration: none }
code { padding: 1px 4px; border-radius: 4px; background: #8882; font-size: 14px; overflow-wrap: anywhere }
pre { overflow-x: auto; padding: 12px; border-radius: 8px; background: #8882 }
pre code { padding: 0; background: none; overflow-wrap: normal }
table { border-collapse: collapse }
th, td { padding: 6px 12px 6px 0; border-bottom: 1px solid #8884; text-align: left; vertical-align: top }
`;

const markdown = new Marked({
  renderer: {
    // The files link to each other's headings in the way in which code forges name them.
    heading({ tokens, depth, text }) {
      const id = text
        .toLowerCase()
        .replace(/[^\w\s-]/g, "")
        .replaceAll(" ", "-");
      return `<h${depth} id="${id}">${this.parser.parseInline(tokens)}</h${depth}>\n`;
    },
    link({ href, tokens }) {
      return `<a href="${href.replace(/\.md(?=#|$)/, ".html")}">${this.parser.parseInline(tokens)}</a>`;
    },
  },
});

/** Builds a page of each file under `docs/`, so that the program can show its own documentation. */
export const documentationPages: Plugin = {
  name: "documentation-pages",
  generateBundle() {
    for (const { file } of fonts) {
      const source = readFileSync(join(fontFolder, file));
      this.emitFile({ type: "asset", fileName: `${DOCUMENTATION_FOLDER}/${file}`, source });
    }
    const files = readdirSync(folder).filter((name) => name.endsWith(".md"));
    const documents = files.map((file) => {
      const text = readFileSync(join(folder, file), "utf8");
      return { name: `${basename(file, ".md")}.html`, text, title: /^# (.+)/.exec(text)?.[1] ?? file };
    });
    for (const { name, title, text } of documents) {
      const links = documents.map(
        (other) =>
          `<a href="${other.name}"${other.name === name ? ' aria-current="page"' : ""}>${other.title}</a>`,
      );
      const source = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>${style}</style>
<nav>${links.join("\n")}</nav>
${markdown.parse(text)}</html>
`;
      this.emitFile({ type: "asset", fileName: `${DOCUMENTATION_FOLDER}/${name}`, source });
    }
  },
};
