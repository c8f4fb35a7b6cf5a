import { find } from "linkifyjs";
import type { ReactNode } from "react";
import { openExternal } from "../../base/desktop/open-external.ts";

/** A comment whose web addresses are links. A teammate may have written it, so no other kind of address is one. */
export function CommentText({ comment }: { comment: string }): ReactNode {
  const links = find(comment, "url", { defaultProtocol: "https" }).filter(({ href }) =>
    /^https?:\/\//i.test(href),
  );
  const pieces = links.flatMap(({ start, value, href }, index) => [
    comment.slice(links[index - 1]?.end ?? 0, start),
    <a
      key={start}
      href={href}
      draggable={false}
      onAuxClick={(event) => event.preventDefault()}
      onClick={(event) => {
        event.preventDefault();
        event.stopPropagation();
        openExternal({ title: "External link in bookmark", url: href });
      }}
    >
      {value}
    </a>,
  ]);
  return [...pieces, comment.slice(links.at(-1)?.end ?? 0)];
}
