import { type ReactNode, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import * as kit from "../index.ts";
import { PageWindow } from "../page/page-window.tsx";

// Small views for single behaviours, which tests mount over the kit page. What they report goes into `events`.
const events: unknown[] = [];
const report = (event: unknown) => events.push(event);
let root: Root | undefined;

export function show(name: keyof typeof scenes): void {
  document.querySelector("#root")?.setAttribute("hidden", "");
  const place = document.body.appendChild(document.createElement("div"));
  place.style.padding = "20px";
  root = createRoot(place);
  root.render(<PageWindow>{createScene(name)}</PageWindow>);
}

export const leave = () => root?.unmount();
export const takeEvents = () => events.splice(0);

function createScene(name: keyof typeof scenes): ReactNode {
  const Scene = scenes[name];
  return <Scene />;
}

/** Hears what the window's shortcuts and a terminal would hear. */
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

  input: () => <kit.InputDialog text="Name" onOk={report} onClose={() => report("close")} />,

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
        </kit.RelativeSlider>
      </div>
    );
  },

  handledClick: () => {
    const [isShown, setShown] = useState(true);
    return (
      <>
        <kit.Button onClick={() => setShown(false)}>Leave</kit.Button>
        {isShown && <Awaiting />}
      </>
    );
  },

  edge: () => {
    const { triggerRef, isOpened, openMenu, closeMenu } = kit.useContextMenu();
    const items = [
      { name: "Move to", items: [{ name: "Team", handler: () => report("team") }] },
      { name: "Off", disabled: true, items: [{ name: "Never" }] },
      { name: "Edit", handler: () => report("edit") },
      { name: "Note", type: "footer" as const, handler: () => report("note") },
    ];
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

function SliderState() {
  const state = kit.useSliderState();
  report(state);
  return null;
}

function Awaiting() {
  const [settle, setSettle] = useState<PromiseWithResolvers<void>>();
  const { handleClick, status } = kit.useHandledClick({
    onClick: () => {
      const answer = Promise.withResolvers<void>();
      setSettle(answer);
      return answer.promise;
    },
  });
  report(status);
  return (
    <>
      <kit.Button onClick={handleClick} progress={status === "loading"}>
        Run
      </kit.Button>
      <kit.Button onClick={() => settle?.reject(new Error("no"))}>Fail</kit.Button>
    </>
  );
}
