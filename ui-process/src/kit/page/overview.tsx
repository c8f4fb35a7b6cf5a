import { useState } from "react";
import { defineStyles } from "../define-styles.ts";
import { Typography } from "../text/typography.tsx";
import { sections } from "./sections.tsx";

const useStyles = defineStyles()({
  page: { display: "flex", height: "100%", background: "var(--main-bg)" },
  list: {
    width: 230,
    flexShrink: 0,
    padding: "20px 10px",
    overflowY: "auto",
    background: "var(--surface-base)",
  },
  link: {
    display: "block",
    padding: "5px 10px",
    borderRadius: "var(--corner-radius-small-medium)",
    color: "var(--text-primary)",
    textDecoration: "none",
    "&:hover": { background: "var(--surface-hover-basic)" },
    "&[aria-current=true]": { background: "var(--surface-accent)" },
  },
  frame: { flex: 1, minWidth: 0, border: "none" },
});

/** All sections by name, and the chosen one in both themes. */
export function Overview() {
  const { classes } = useStyles();
  const [chosen, choose] = useState(() => location.hash.slice(1) || sections[0]!.id);
  return (
    <div className={classes.page}>
      <nav className={classes.list}>
        {sections.map(({ id, title }) => (
          <a
            key={id}
            href={`#${id}`}
            aria-current={id === chosen}
            className={classes.link}
            onClick={() => choose(id)}
          >
            <Typography ellipsis>{title}</Typography>
          </a>
        ))}
      </nav>
      {["light", "dark"].map((theme) => (
        <iframe
          key={theme}
          title={theme}
          className={classes.frame}
          src={`?theme=${theme}&section=${chosen}`}
        />
      ))}
    </div>
  );
}
