// What the dialogs of teams and enterprises are put together from.
import { type CSSProperties, type ReactNode, useEffect } from "react";
import { DoneEmblem } from "../../kit/icons/emblems.tsx";
import {
  Button,
  CircularProgress,
  DialogFooter,
  DialogPanel,
  defineStyles,
  Typography,
} from "../../kit/index.ts";
import { scrollingArea } from "../../kit/shared-rules.ts";
import { StepLayer } from "../../sign-in/parts/step.tsx";

const size = { width: 720, height: 540 };

/** For pictures, which make room in a low window. */
const hiddenWhenLow = { "@media (max-height: 519px)": { display: "none" } };

const useStyles = defineStyles()({
  frame: { padding: 0, overflow: "hidden", "@media (max-height: 500px)": { padding: 0 } },
  screen: { display: "flex", flexDirection: "column", width: "100%", height: "100%" },
  body: {
    display: "flex",
    flex: 1,
    flexDirection: "column",
    minHeight: 0,
    padding: "30px 30px 20px",
    ...scrollingArea,
  },
  // Unlike centring by the parent, the margin lets a column that is too high scroll to its top.
  column: { display: "flex", flexDirection: "column", gap: 20, width: "100%", margin: "auto" },
  atTop: { marginTop: 0 },
  header: {
    display: "flex",
    flexDirection: "column",
    alignItems: "center",
    gap: 5,
    textAlign: "center",
    textWrap: "balance",
    overflowWrap: "anywhere",
  },
  picture: { display: "flex", marginBottom: 10, ...hiddenWhenLow },
  footer: { height: 74, paddingTop: 0, paddingBottom: 0 },
  spinner: { margin: "auto", color: "var(--button-accent)" },
});

interface WizardFrameProps {
  /** The dialog's accessible name. */
  label: string;
  style?: CSSProperties;
  children: ReactNode;
}

export function WizardFrame({ label, style, children }: WizardFrameProps) {
  const content = { className: useStyles().classes.frame };
  return (
    <div style={style}>
      <DialogPanel size={size} ariaLabel={label} content={children} slotProps={{ content }} />
    </div>
  );
}

interface ScreensProps<Name extends string> {
  current: NoInfer<Name>;
  screens: Record<Name, ReactNode>;
}

/** Cross-fades to the current screen. A screen exists only while it shows, so it starts afresh each time. */
export function Screens<Name extends string>({ current, screens }: ScreensProps<Name>) {
  return Object.entries<ReactNode>(screens).map(([name, screen]) => (
    <StepLayer key={name} in={name === current} aria-hidden={name !== current}>
      {screen}
    </StepLayer>
  ));
}

interface FooterProps {
  left?: ReactNode;
  right?: ReactNode;
}

/** A screen whose content the caller lays out, over a row of buttons. A submit button among them calls `onSubmit`. */
export function WizardForm({
  left,
  right,
  onSubmit,
  children,
}: FooterProps & { onSubmit?(): void; children: ReactNode }) {
  const { classes } = useStyles();
  return (
    <form
      noValidate
      className={classes.screen}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit?.();
      }}
    >
      {children}
      {(left || right) && <DialogFooter left={left} right={right} className={classes.footer} />}
    </form>
  );
}

interface WizardScreenProps extends FooterProps {
  picture?: ReactNode;
  title?: ReactNode;
  description?: ReactNode;
  /** Of the column, in pixels. */
  width?: number;
  /** For content that grows: the heading then stays in its place. */
  isAtTop?: boolean;
  onSubmit?(): void;
  children?: ReactNode;
}

/** A screen of one centred column under a heading. */
export function WizardScreen({
  picture,
  title,
  description,
  width = 480,
  isAtTop,
  children,
  ...form
}: WizardScreenProps) {
  const { classes, cx } = useStyles();
  return (
    <WizardForm {...form}>
      <div className={classes.body}>
        <div className={cx(classes.column, isAtTop && classes.atTop)} style={{ maxWidth: width }}>
          <div className={classes.header}>
            {picture && <div className={classes.picture}>{picture}</div>}
            {title && (
              <Typography component="h2" variant="h2" color="primary">
                {title}
              </Typography>
            )}
            {description && <Typography color="secondary">{description}</Typography>}
          </div>
          {children}
        </div>
      </div>
    </WizardForm>
  );
}

/** While work is under way, Escape must not close the wizard that is to show its outcome. */
export function useKeptOpen(isBusy: boolean): void {
  useEffect(() => {
    if (!isBusy) return;
    const keep = (event: KeyboardEvent) => event.key === "Escape" && event.stopPropagation();
    addEventListener("keydown", keep, true);
    return () => removeEventListener("keydown", keep, true);
  }, [isBusy]);
}

export function LoadingScreen({ size = 205 }: { size?: number }) {
  const { classes } = useStyles();
  useKeptOpen(true);
  return <CircularProgress aria-label="Loading" size={size} thickness={2} className={classes.spinner} />;
}

interface DoneScreenProps {
  title: string;
  description?: string;
  onDone(): void;
}

export function DoneScreen({ onDone, ...texts }: DoneScreenProps) {
  const done = (
    <Button color="accent" autoFocus onClick={() => onDone()}>
      Done
    </Button>
  );
  return <WizardScreen {...texts} picture={<DoneEmblem />} right={done} />;
}
