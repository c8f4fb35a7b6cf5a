/*
 * Builds two sections of the kit page about dialogs: ready-made questions and messages, and the
 * frames that dialogs are put into. Examples that stand in the page are placed in stages of a
 * fixed size and get callbacks that do nothing, so they stay open. Examples that cover the window
 * are opened by a button and keep their open flag in local state. The last example swaps a fading
 * screen for its result once that screen reports back.
 */
import { useState } from "react";
import {
  AlertDialog,
  Bar,
  Button,
  CloseAndBackDialogSection,
  ConfirmDialog,
  DialogFooter,
  DialogPanel,
  DialogPanelActions,
  InputDialog,
  KitDialog,
  type KitDialogProps,
  MessageDialog,
  ModalWrapper,
  type TransitionScreenChildProps,
  Typography,
  useFadeIn,
  withFullscreenStyleWrapper,
  withStyleWrapper,
  withTransitionScreen,
} from "../../index.ts";
import { Examples, longText, type SectionContent, Stage } from "../section.tsx";

/**
 * The names are matched to the wrapped dialogs by position, so both lists must keep the same
 * order. Wrapping happens once at module level: a wrapper made during render would be a new
 * component type each time, and React would remount the dialog and lose its state.
 */
const [Confirm, Alert, Input, Message] = [
  withStyleWrapper(ConfirmDialog),
  withStyleWrapper(AlertDialog),
  withStyleWrapper(InputDialog),
  withStyleWrapper(MessageDialog),
];

/**
 * Passed where a dialog wants a callback but has to stay on the page, so pressing "Remove" or
 * "Cancel" in a standing example changes nothing here.
 */
const doNothing = () => {};

/**
 * Centres a dialog in a stage 410 wide. The inner box needs the full height, since otherwise it
 * would be only as tall as its content and there would be nothing to centre in vertically.
 */
const InStage = ({ height, children }: { height: number; children: React.ReactNode }) => (
  <Stage width={410} height={height}>
    <div style={{ display: "flex", alignItems: "center", justifyContent: "center", height: "100%" }}>
      {children}
    </div>
  </Stage>
);

export const dialogs: SectionContent = {
  id: "dialogs",
  title: "Questions and messages",
  // The Confirm dialogs here get noAutoFocus because they stand in the page among other examples;
  // the one in OpenModal, which opens on a click, goes without it. The second Confirm combines
  // fetching with an error text to show both at once.
  Content: () => (
    <>
      <Examples title="Questions">
        <InStage height={250}>
          <Confirm
            noAutoFocus
            title="Remove host"
            text="Are you sure you want to remove “web-1”? This can't be undone."
            buttonColor="destructive"
            confirmButtonTitle="Remove"
            cancelButtonTitle="Cancel"
            onOk={doNothing}
            onClose={doNothing}
          />
        </InStage>
        <InStage height={250}>
          <Confirm
            noAutoFocus
            title="Log out"
            text="Your data stays on this device."
            fetching
            submitErrorText="Check your connection and try again."
            onOk={doNothing}
            onClose={doNothing}
          />
        </InStage>
        <InStage height={310}>
          <Input title="New folder" text="Name" value="uploads" onOk={doNothing} onClose={doNothing} />
        </InStage>
        <InStage height={310}>
          <Input
            title="Rename"
            text="Name"
            description="Everybody in the vault sees this name."
            titleButton="Rename"
            onOk={doNothing}
            onClose={doNothing}
          />
        </InStage>
      </Examples>
      <Examples title="Messages">
        <InStage height={200}>
          <Alert title="Import finished" text="12 hosts and 3 keys were added." onClose={doNothing} />
        </InStage>
        <InStage height={200}>
          <Alert type="error" title="Import failed" text={longText} onClose={doNothing} />
        </InStage>
        <InStage height={200}>
          <Message
            dark
            title="Always dark"
            text="With buttons"
            actionButtons={[{ label: "One" }, { label: "Two" }]}
          />
        </InStage>
        <InStage height={200}>
          <Message textTheme="secondary" text="Without a title" />
        </InStage>
      </Examples>
      <Examples title="Title rows" top>
        <div style={{ width: 410 }}>
          <Bar title="Plain" endAdornment="close" />
          <Bar
            title="With a way back"
            subtitle="And a second line"
            startAdornment="back"
            endAdornment="Done"
          />
        </div>
        <div style={{ width: 410 }}>
          <Bar title="Primary" color="primary" endAdornment="close" />
          <Bar title={longText} color="error" endAdornment="close" />
        </div>
      </Examples>
    </>
  ),
};

/**
 * The layout prop is optional, so its type includes undefined. NonNullable strips that, which lets
 * the code below read layout.type without a check.
 */
type Layout = NonNullable<KitDialogProps["layout"]>;

/**
 * The type of a layout is used as React key and as button text, so each type should occur once in
 * this list.
 */
const layouts: Layout[] = [
  { type: "centered", maxWidth: 480 },
  { type: "bottom", maxWidth: 480 },
  { type: "stretched", isEdgeToEdge: true },
];

/**
 * Indexed by the screen state in OpenKitDialog, which switches between 0 and 1 only. A third entry
 * would never be reached without changing that switch and the "of 2" in the footer.
 */
const screens = ["First screen", "Second screen"];

/**
 * Only the centered layout gets a header here; the others pass undefined. StandingDialog does it
 * the other way round and gives one to the bottom layout, so both forms can be seen with and
 * without a header.
 */
function OpenKitDialog({ layout }: { layout: Layout }) {
  const [isOpen, setOpen] = useState(false);
  // "Continue" computes 1 - screen, so 0 becomes 1 and 1 becomes 0 again, and the footer shows
  // step 1 or 2. The same number is the screenKey that tells the dialog its content has changed.
  // The state lives outside KitDialog and closing does not reset it, so a dialog closed on the
  // second screen opens there again.
  const [screen, setScreen] = useState(0);
  return (
    <>
      <Button onClick={() => setOpen(true)}>Open: {layout.type}</Button>
      <KitDialog
        open={isOpen}
        onClose={() => setOpen(false)}
        layout={layout}
        ariaLabel="Example"
        screenKey={screen}
        header={layout.type === "centered" ? { title: "Set up two-factor", color: "primary" } : undefined}
        footer={
          <DialogFooter
            left={<Typography color="secondary">Step {screen + 1} of 2</Typography>}
            right={
              <Button color="accent" onClick={() => setScreen(1 - screen)}>
                Continue
              </Button>
            }
          />
        }
      >
        <div style={{ padding: 30 }}>
          <Typography variant="h3">{screens[screen]}</Typography>
          <Typography>The old screen leaves before the new one comes.</Typography>
        </div>
      </KitDialog>
    </>
  );
}

/** Shows a dialog permanently open inside the page. */
function StandingDialog({ layout }: { layout: Layout }) {
  // Holds the element in state and not in a ref, because the dialog needs it as container. The
  // first render has null and leaves the dialog out; once the div is mounted, setStage triggers a
  // second render that has the element. A plain ref would not cause that render.
  const [stage, setStage] = useState<HTMLElement | null>(null);
  return (
    <Stage width={410} height={280}>
      <div ref={setStage} style={{ position: "relative", height: "100%" }} />
      {stage && (
        <KitDialog
          open
          container={stage}
          onClose={doNothing}
          layout={layout}
          ariaLabel="Example"
          header={layout.type === "bottom" ? { title: "Block access", color: "error" } : undefined}
          footer={
            <DialogFooter
              left={<Typography color="secondary">Step 1 of 2</Typography>}
              right={<Button color="accent">Continue</Button>}
            />
          }
        >
          <div style={{ padding: 30 }}>
            <Typography variant="h3">Check your email</Typography>
            <Typography>Enter the code from the message that we have sent you.</Typography>
          </div>
        </KitDialog>
      )}
    </Stage>
  );
}

/**
 * Whether the question is open depends on isOpen alone. Confirming, cancelling and the wrapper's
 * own closing all set it to false, so the answer given makes no difference here.
 */
function OpenModal() {
  const [isOpen, setOpen] = useState(false);
  // The state handed to the hook is constant, so only the opening fade is asked for. The result is
  // used as the style of the div around the question.
  const fade = useFadeIn({ dialogState: "opening", onDialogOpened: doNothing, onDialogClosed: doNothing });
  return (
    <>
      <Button onClick={() => setOpen(true)}>Open a question</Button>
      <ModalWrapper open={isOpen} onClose={() => setOpen(false)}>
        <div style={fade}>
          <Confirm
            title="Go on?"
            text="Escape and a click beside it close it."
            cancelButtonTitle="Cancel"
            onOk={() => setOpen(false)}
            onClose={() => setOpen(false)}
          />
        </div>
      </ModalWrapper>
    </>
  );
}

/**
 * All props are optional because withTransitionScreen supplies them, hence the onOk?.() call. The
 * wrapper steers the fade through opacity, which is reduced to 1 or 0 here, and gets the end of
 * the CSS transition through onTransitionEnd. Without the transition style there would be no such
 * event to pass on.
 */
function Welcome({
  opacity,
  containerRef,
  onTransitionEndContainer,
  onOk,
}: Partial<TransitionScreenChildProps>) {
  return (
    <div
      ref={containerRef}
      onTransitionEnd={onTransitionEndContainer}
      style={{ padding: 20, opacity: opacity ? 1 : 0, transition: "opacity 0.3s" }}
    >
      <Typography variant="h3">A screen that fades in and out</Typography>
      <Button onClick={() => onOk?.("done")}>Leave</Button>
    </div>
  );
}

/**
 * Created once at module level, so that the component type stays the same across renders of
 * LeavingScreen.
 */
const WelcomeScreen = withTransitionScreen(Welcome);
const Fullscreen = withFullscreenStyleWrapper(Typography);

function LeavingScreen() {
  // The result also decides what is shown, by its truthiness. "Leave" passes "done", which ends as
  // "Gone: done", and closing stores "closed". An empty string or 0 would keep the welcome screen
  // in place. Nothing resets the result, so the screen returns only after a remount.
  const [result, setResult] = useState<unknown>();
  return result ? (
    <Fullscreen>Gone: {String(result)}</Fullscreen>
  ) : (
    <WelcomeScreen onOk={setResult} onClose={() => setResult("closed")} />
  );
}

export const dialogFrames: SectionContent = {
  id: "dialog-frames",
  title: "Frames of dialogs",
  // The panel's size is given twice and both must agree: 580 by 300 for the wrapper and for
  // DialogPanel. With a margin of 20 on each side this fills the stage exactly, as 580 + 40 = 620
  // and 300 + 40 = 340. A new size means changing all three places.
  Content: () => (
    <>
      <Examples title="Over the whole window">
        {layouts.map((layout) => (
          <OpenKitDialog key={layout.type} layout={layout} />
        ))}
        <OpenModal />
      </Examples>
      <Examples title="Standing open">
        <StandingDialog layout={{ type: "centered", maxWidth: 360 }} />
        <StandingDialog layout={{ type: "bottom", maxWidth: 360 }} />
      </Examples>
      <Examples title="A panel of a fixed size">
        <Stage width={620} height={340}>
          <div style={{ position: "relative", margin: 20, width: 580, height: 300 }}>
            <DialogPanel
              size={{ width: 580, height: 300 }}
              content={
                <>
                  <CloseAndBackDialogSection useBackButton onClose={doNothing} onBack={doNothing} />
                  <Typography variant="h3" align="center">
                    Invite your team
                  </Typography>
                  <Typography align="center" color="secondary">
                    Everybody sees the records of the vaults that you share.
                  </Typography>
                </>
              }
              actions={
                <DialogPanelActions
                  start={<Button variant="ghost">Skip</Button>}
                  end={<Button color="accent">Continue</Button>}
                />
              }
            />
          </div>
        </Stage>
      </Examples>
      <Examples title="A whole window that fades">
        <Stage width={400} height={100}>
          <LeavingScreen />
        </Stage>
      </Examples>
    </>
  ),
};
