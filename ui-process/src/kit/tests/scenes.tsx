/*
 * Mounts one named scene at a time in a React root of its own and collects, as strings, what the
 * scene's callbacks report, so that a test can drive the kit and compare a plain list. `show`
 * unmounts the previous scene, clears the list and resolves once the new one is drawn;
 * `takeEvents` then drains what has gathered. Root and list are shared by the whole module, so two
 * scenes can't be up together, and a call to `show` discards events not yet taken. The helpers
 * declared below the table are looked up only on rendering, when the module has finished loading.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import * as kit from "../index.ts";
import { PageWindow } from "../page/page-window.tsx";

// Small views for single behaviours, which tests mount over the kit page. What they report goes into `events`.
const events: string[] = [];
/**
 * Takes a single argument, so when it is handed over directly, as `onOk` or `onChange`, only the
 * first value the kit passes is recorded.
 */
const report = (event: unknown) => events.push(String(event));
let root: Root | undefined;

/**
 * Derived from the table, so a new entry there is at once a valid argument of `show`.
 */
export type SceneName = keyof typeof scenes;

/** Resolves when the scene has been rendered. */
export function show(name: SceneName): Promise<void> {
  // The kit page is hidden, not removed, and nothing here shows it again.
  document.querySelector("#root")?.setAttribute("hidden", "");
  // Unmounting comes before the clearing, so that anything the old scene reports while it is torn
  // down is dropped too.
  root?.unmount();
  events.length = 0;
  const place = document.body.appendChild(document.createElement("div"));
  place.style.padding = "20px";
  root = createRoot(place);
  // `Drawn` stands after the scene because React runs the effects of siblings in order: the
  // scene's own mount effects have run by the time the promise resolves.
  return new Promise((resolve) =>
    root?.render(
      <PageWindow>
        {createScene(name)}
        <Drawn report={resolve} />
      </PageWindow>,
    ),
  );
}

/**
 * Empties the shared array in place, so each call returns only what was reported since the last
 * one.
 */
export const takeEvents = () => events.splice(0);

/**
 * `report` is the prop here, not the module's function. It serves as the effect itself and so must
 * return nothing, since React would take a returned function for the clean-up.
 */
function Drawn({ report }: { report: () => void }) {
  useEffect(report, [report]);
  return null;
}

/**
 * The scene is rendered as a component and not called as a function, which gives it its own hook
 * state.
 */
function createScene(name: SceneName): ReactNode {
  const Scene = scenes[name];
  return <Scene />;
}

/** Records the keys that would reach the window's shortcuts or a terminal. */
function Outside({ children }: { children: ReactNode }) {
  kit.useWindowEventListener(({ key }) => report(`outside ${key}`), [], "keydown");
  return children;
}

const scenes = {
  forms: () => (
    <Outside>
      <kit.Form onEsc={() => report("esc")} onSubmit={() => report("submit")}>
        <kit.InputField label="First" />
        <kit.FormSaveButton size="large" />
      </kit.Form>
      <kit.Form handleEnterKey>
        <kit.InputField label="Second" />
      </kit.Form>
      <kit.InputField label="Secret" type="password" disabled defaultValue="x" />
    </Outside>
  ),

  question: () => (
    <Outside>
      <kit.ConfirmDialog title="Sure?" onOk={() => report("ok")} onClose={() => report("close")}>
        <input aria-label="Text" />
      </kit.ConfirmDialog>
    </Outside>
  ),

  removal: () => (
    <kit.ConfirmDialog
      title="Remove it?"
      cancelButtonTitle="Cancel"
      buttonColor="destructive"
      onOk={() => report("ok")}
      onClose={() => report("close")}
    />
  ),

  // OK makes the dialog busy. The first close after that only ends the busy state and reports
  // nothing; the next one reports `close`.
  busyQuestion: () => {
    const [isBusy, setBusy] = useState(false);
    return (
      <kit.ModalWrapper open>
        <div>
          <kit.ConfirmDialog
            title="Log out?"
            fetching={isBusy}
            onOk={() => setBusy(true)}
            onClose={() => (isBusy ? setBusy(false) : report("close"))}
          />
        </div>
      </kit.ModalWrapper>
    );
  },

  notice: () => (
    <kit.ModalWrapper open>
      <div>
        <kit.AlertDialog title="Done" onOk={() => report("ok")} onClose={() => report("close")} />
      </div>
    </kit.ModalWrapper>
  ),

  // Whatever the dialog hands to `onOk` becomes the event itself.
  input: () => <kit.InputDialog text="Name" onOk={report} onClose={() => report("close")} />,

  // `SliderState` reports while rendering, so the list shows the slider's states interleaved with
  // its four animation callbacks.
  slider: () => {
    const [isOpened, setOpened] = useState(false);
    return (
      <div style={{ display: "flex", height: 200 }}>
        <kit.Button onClick={() => setOpened(!isOpened)}>Toggle</kit.Button>
        <kit.RelativeSlider
          isOpened={isOpened}
          onOpenAnimationStarted={() => report("open started")}
          onOpenAnimationEnd={() => report("open ended")}
          onCloseAnimationStarted={() => report("close started")}
          onCloseAnimationEnd={() => report("close ended")}
        >
          <SliderState />
          <input aria-label="Inside" />
        </kit.RelativeSlider>
      </div>
    );
  },

  // `Leave` unmounts the button while its promise may still be pending, so a click can outlive its
  // component.
  handledClick: () => {
    const [isShown, setShown] = useState(true);
    return (
      <>
        <kit.Button onClick={() => setShown(false)}>Leave</kit.Button>
        {isShown && <Awaiting />}
      </>
    );
  },

  // Going from 2 to 20 rows grows the content but not the 100 pixel box, so a change of overflow
  // has to be noticed from the content.
  scrolling: () => {
    const list = useRef<HTMLDivElement>(null);
    const [rows, setRows] = useState(2);
    kit.useOverflowDetection(list, "vertical", (_, overflow) => report(overflow));
    // The padding of 10 on either side keeps the outer and inner widths of the box 20 pixels
    // apart, so the output would show a mix-up of the two.
    const { sizeObserverRef, width, contentWidth } = kit.useSize();
    return (
      <>
        <kit.Button onClick={() => setRows(20)}>More rows</kit.Button>
        <output>{`${width} ${contentWidth}`}</output>
        <div ref={sizeObserverRef} style={{ width: 200, padding: 10 }}>
          <div ref={list} data-testid="list" style={{ height: 100, overflowY: "auto" }}>
            {Array.from({ length: rows }, (_, row) => `Row ${row}`).map((name) => (
              <p key={name}>{name}</p>
            ))}
          </div>
        </div>
      </>
    );
  },

  // The first two paragraphs carry the same two classes in opposite order. Plain CSS goes by the
  // order of the rules and could not tell them apart, so they show whether `cx` goes by the order
  // of its arguments.
  styles: () => {
    const { classes, cx } = useSceneStyles({ color: "rgb(1, 2, 3)" });
    return (
      <>
        <p className={cx(classes.red, classes.blue)}>later wins</p>
        <p className={cx(classes.blue, classes.red, "plain")}>either way</p>
        <p className={classes.parameter}>by parameter</p>
        <div className={classes.frame}>
          <p className={classes.inner}>by another rule</p>
        </div>
        <kit.Typography variant="boldBody1">heavy</kit.Typography>
        <kit.Typography variant="mediumH2" bold>
          bold
        </kit.Typography>
        <kit.Typography color="main" className={classes.red}>
          of the caller
        </kit.Typography>
        <kit.Button className={classes.red}>button</kit.Button>
      </>
    );
  },

  // Focus opens the slider, so focus that returns to `Underneath` after a close would open it
  // again. `hasEntered` is never reset and tells only that the slider has entered at least once.
  rightSlider: () => {
    const [open, setOpen] = useState(false);
    const [hasEntered, setEntered] = useState(false);
    return (
      <div style={{ position: "relative", width: kit.sliderWidth, height: 200 }}>
        <output>{hasEntered && "entered"}</output>
        <kit.InputField label="Underneath" onFocus={() => setOpen(true)} />
        <kit.RightSlider open={open} onClose={() => setOpen(false)} onEntered={() => setEntered(true)}>
          <kit.InputField label="Inside" />
        </kit.RightSlider>
      </div>
    );
  },

  // One number holds the depth of the stack. `Ask twice` sets 2, which opens both levels together;
  // closing level 2 sets 1 and leaves the first open, while closing level 1 sets 0 and shuts both.
  stacked: () => {
    const [open, setOpen] = useState(0);
    const question = (level: number) => (
      <kit.ModalWrapper open={open >= level} closeOnEscape onClose={() => setOpen(level - 1)}>
        <div tabIndex={-1} style={{ padding: 40, background: "white" }}>
          <kit.InputField label={`Field ${level}`} />
          <kit.Select
            label={`Select ${level}`}
            value={1}
            onChange={report}
            items={[{ name: "One", value: 1 }]}
          />
        </div>
      </kit.ModalWrapper>
    );
    return (
      <Outside>
        <kit.InputField label="Field 0" />
        <kit.Button onClick={() => setOpen(2)}>Ask twice</kit.Button>
        {question(1)}
        {question(2)}
      </Outside>
    );
  },

  // The trigger sits 10 pixels from the right edge, which leaves a submenu little room on that
  // side. `Share` is disabled yet has a handler, so a `share` event would reveal that it ran.
  edge: () => {
    const { triggerRef, isOpened, openMenu, closeMenu } = kit.useContextMenu();
    const items = [
      { name: "Move to", items: [{ name: "Team", handler: () => report("team") }] },
      { name: "Off", disabled: true, items: [{ name: "Never" }] },
      { name: "Share", disabled: true, info: "Only owners share", handler: () => report("share") },
      { name: "Note", type: "footer" as const, handler: () => report("note") },
    ];
    // `triggerRef.current` is read while rendering: it is null the first time, but the button is
    // mounted before a click can open the menu.
    return (
      <>
        <kit.Button ref={triggerRef} onClick={openMenu} style={{ position: "fixed", right: 10 }}>
          Open
        </kit.Button>
        <kit.ContextMenu
          autoClose
          open={isOpened}
          onClose={closeMenu}
          anchorEl={triggerRef.current}
          anchorOrigin={{ vertical: "bottom", horizontal: "right" }}
          transformOrigin={{ vertical: "top", horizontal: "right" }}
          menuItems={items}
        />
        <kit.ContextMenu
          open
          anchorEl={document.body}
          menuItems={[{ name: "Only a footer", type: "footer" }]}
        />
      </>
    );
  },
};

/**
 * Naming `inner` in the type lets `frame` put its generated class into a selector. That selector
 * has two classes against the one of `inner`, so inside the frame green beats blue whatever the
 * order of the rules.
 */
const useSceneStyles = kit.defineStyles<{ color: string }, "inner">()((_theme, { color }, classes) => ({
  red: { color: "rgb(255, 0, 0)" },
  blue: { color: "rgb(0, 0, 255)" },
  parameter: { color },
  inner: { color: "rgb(0, 0, 255)" },
  frame: { [`& .${classes.inner}`]: { color: "rgb(0, 255, 0)" } },
}));

function SliderState() {
  const state = kit.useSliderState();
  report(state);
  return <p data-state>{state}</p>;
}

/**
 * Nothing here fulfils the promise, so a run stays pending until `Fail` rejects it. Before the
 * first run `settle` is undefined and `Fail` does nothing.
 */
function Awaiting() {
  const [settle, setSettle] = useState<PromiseWithResolvers<void>>();
  const { handleClick, status } = kit.useHandledClick({
    onClick: () => {
      const answer = Promise.withResolvers<void>();
      setSettle(answer);
      return answer.promise;
    },
  });
  // Reported on each render, so a status can appear more than once in a row.
  report(status);
  return (
    <>
      <kit.Button onClick={handleClick} progress={status === "loading"}>
        Run
      </kit.Button>
      <kit.Button onClick={() => settle?.reject(new Error("no"))}>Fail</kit.Button>
      <output>{status}</output>
    </>
  );
}
