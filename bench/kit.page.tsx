/*
 * Draws the same rows and menus once with the app's own kit and once with Material UI, and puts
 * the measuring functions on globalThis, where a script outside the page calls them by name. Every
 * timing comes from draw, which mounting and opening wrap with a fresh root and the clearing away
 * that must not be counted. Those two feed compare, which alternates the sides and takes medians.
 * The overlays root is different: it lives as long as the page, so that whatever openAndClose
 * leaves behind adds up.
 */
import { mdiDotsHorizontal, mdiServer } from "@mdi/js";
import Avatar from "@mui/material/Avatar";
import IconButton from "@mui/material/IconButton";
import LibraryList from "@mui/material/List";
import ListItem from "@mui/material/ListItem";
import ListItemAvatar from "@mui/material/ListItemAvatar";
import ListItemIcon from "@mui/material/ListItemIcon";
import ListItemText from "@mui/material/ListItemText";
import LibraryMenu from "@mui/material/Menu";
import LibraryMenuItem from "@mui/material/MenuItem";
import SvgIcon from "@mui/material/SvgIcon";
import type { ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import {
  ContextMenu,
  EntityItem,
  ItemLayout,
  ItemMenu,
  KitDialog,
  List,
  PencilIcon,
  StyleProvider,
  Typography,
  VellmarEntityIcon,
} from "../ui-process/src/kit/index.ts";

const rows = Array.from({ length: 1000 }, (_, row) => `web-${row}`);
const entries = Array.from({ length: 30 }, (_, entry) => `Entry ${entry}`);
const doNothing = () => {};

/**
 * Created once and reused for each mount, so a measurement covers rendering the components but not
 * building this list of elements.
 */
const ownRows = (
  <List>
    {rows.map((name) => (
      <EntityItem key={name}>
        <ItemLayout
          icon={<VellmarEntityIcon icon="ubuntu" />}
          title={name}
          subtitle="ssh, deploy"
          endAdornment={<ItemMenu onMenu={doNothing} />}
        />
      </EntityItem>
    ))}
  </List>
);

/**
 * Mirrors the rows above piece by piece, with an icon, two lines of text and a button, so that
 * both sides draw a comparable amount.
 */
const libraryRows = (
  <LibraryList>
    {rows.map((name) => (
      <ListItem
        key={name}
        secondaryAction={
          <IconButton aria-label="More">
            <SvgIcon>
              <path d={mdiDotsHorizontal} />
            </SvgIcon>
          </IconButton>
        }
      >
        <ListItemAvatar>
          <Avatar variant="rounded">
            <SvgIcon>
              <path d={mdiServer} />
            </SvgIcon>
          </Avatar>
        </ListItemAvatar>
        <ListItemText primary={name} secondary="ssh, deploy" />
      </ListItem>
    ))}
  </LibraryList>
);

const menuItems = entries.map((name) => ({ name, icon: <PencilIcon />, handler: doNothing }));
const ownMenu = (open: boolean) => (
  <ContextMenu open={open} onClose={doNothing} anchorEl={document.body} menuItems={menuItems} />
);

/**
 * A duration of 0 switches off the library's transition, so that a closing menu doesn't linger
 * into the next measurement.
 */
const libraryMenu = (open: boolean) => (
  <LibraryMenu open={open} onClose={doNothing} anchorEl={document.body} transitionDuration={0}>
    {entries.map((name) => (
      <LibraryMenuItem key={name}>
        <ListItemIcon>
          <SvgIcon>
            <path d={mdiServer} />
          </SvgIcon>
        </ListItemIcon>
        <ListItemText>{name}</ListItemText>
      </LibraryMenuItem>
    ))}
  </LibraryMenu>
);

const dialog = (open: boolean) => (
  <KitDialog open={open} onClose={doNothing}>
    <Typography>Text</Typography>
  </KitDialog>
);

/** Renders and lays out the content, and returns how long that took. */
function draw(root: ReturnType<typeof createRoot>, content: ReactNode): number {
  const start = performance.now();
  // A plain render call only schedules the work and returns; flushSync makes React finish it
  // before the clock is read.
  flushSync(() => root.render(<StyleProvider>{content}</StyleProvider>));
  // Asking for a size forces the browser to compute styles and layout now. Without it, that cost
  // would fall after the measurement.
  document.body.getBoundingClientRect();
  return performance.now() - start;
}

const newRoot = () => createRoot(document.body.appendChild(document.createElement("div")));
/**
 * Gives the event loop time for effects, timers and painting, so that the leftovers of one
 * measurement don't run into the next.
 */
const breathe = (time = 20) => new Promise((resolve) => setTimeout(resolve, time));
/**
 * Sorts the given array in place, with a comparison because the default order is that of strings.
 * For an even count it takes the upper of the two middle values: of 40 times, the one at index 20.
 */
const median = (times: number[]) => times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!;

/** Our median and the library's, measured alternately so that both see the same machine load. */
async function compare(own: () => Promise<number>, library: () => Promise<number>, rounds: number) {
  // The results of these first runs are dropped, because they also pay for code and styles that
  // are used for the first time.
  await own();
  await library();
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    times[0].push(await own());
    times[1].push(await library());
  }
  const [ownTime, libraryTime] = times.map(median) as [number, number];
  return { own: ownTime, library: libraryTime };
}

const mounting = (content: ReactNode) => async () => {
  const root = newRoot();
  const time = draw(root, content);
  root.unmount();
  await breathe();
  return time;
};

/**
 * Mounts the menu closed before the clock starts, so that the figure holds only the change to open
 * and not the mounting of the root.
 */
const opening = (menu: (open: boolean) => ReactNode) => async () => {
  const root = newRoot();
  draw(root, menu(false));
  await breathe();
  const time = draw(root, menu(true));
  draw(root, menu(false));
  root.unmount();
  await breathe();
  return time;
};

const overlays = newRoot();

Object.assign(globalThis, {
  compareRows: () => compare(mounting(ownRows), mounting(libraryRows), 15),
  compareMenus: () => compare(opening(ownMenu), opening(libraryMenu), 40),
  async openAndClose(times: number) {
    for (let round = 0; round < times; round++) {
      // Even rounds take the dialog and odd ones the menu, so 50 rounds open each of them 25
      // times.
      const overlay = round % 2 ? ownMenu : dialog;
      draw(overlays, overlay(true));
      draw(overlays, overlay(false));
      // Pauses after rounds 0, 10, 20 and so on, which lets pending work finish without slowing
      // each round.
      if (round % 10 === 0) await breathe();
    }
  },
  /** Counts React's commits during a theme switch, after everything else has settled. */
  async countCommitsOfThemeSwitch(): Promise<number> {
    const root = newRoot();
    draw(root, ownRows);
    const hook = (globalThis as unknown as { __REACT_DEVTOOLS_GLOBAL_HOOK__: { commits: number } })
      .__REACT_DEVTOOLS_GLOBAL_HOOK__;
    // The hook must be in place before React loads. If it were not, the count would stay at 0 and
    // look like a perfect result, so the rows drawn above have to have left a commit.
    if (hook.commits === 0) throw new Error("React's work is not counted.");
    let before: number;
    // Repeats until 200 ms pass without a commit. The last value of "before" is then the settled
    // count that the switches are measured from.
    do {
      before = hook.commits;
      await breathe(200);
    } while (hook.commits !== before);
    // Ten switches are an even number, so the page ends in the theme that it began with. One
    // commit per switch would give 10, and a switch made by CSS alone gives 0.
    for (let round = 0; round < 10; round++) {
      document.body.classList.toggle("vellmar-dark-theme");
      await breathe();
    }
    const commits = hook.commits - before;
    root.unmount();
    return commits;
  },
});
