/*
 * Draws the way of a rule's traffic as an SVG picture, and on the wizard's type step as a
 * repeating film. `drawings` says which machines a rule type has, and each machine lists the
 * wizard steps during which it stays lit while other parts are dimmed. The film adds animation
 * classes to the same elements, so the still picture is simply what remains without them. Its
 * fades and drawn lines are cut from one shared length, which keeps them in step as they repeat.
 */
import { type CSSObject, keyframes } from "@emotion/react";
import { mdiDatabase, mdiLaptop, mdiServer, mdiWeb } from "@mdi/js";
import { defineStyles } from "../kit/index.ts";
import type { RuleType, WizardStep } from "./wizard/wizard-steps.ts";

/**
 * The `name` serves both as the caption under the tile and as its `data-part` attribute.
 */
interface Machine {
  name: string;
  icon: string;
  color: string;
  /** The steps that ask about it. */
  steps: WizardStep[];
}

const device: Machine = { name: "This device", icon: mdiLaptop, color: "var(--blue)", steps: ["local_port"] };
/**
 * The looks that both kinds of server share; they differ in name and in the steps that light them.
 */
const server = { icon: mdiServer, color: "var(--blueberry)" };
const intermediate: Machine = { ...server, name: "Intermediate host", steps: ["service_host"] };
/**
 * For a Remote rule this machine is the SSH host and also the one whose port is opened, so it
 * stays lit during both steps.
 */
const remote: Machine = { ...server, name: "Remote host", steps: ["service_host", "remote_port"] };
const target: Machine = {
  name: "Target host",
  icon: mdiDatabase,
  color: "var(--green)",
  steps: ["destination"],
};

/** Traffic runs from left to right: in at the near machine, through the firewall to the far one, and onwards. */
const drawings: Record<RuleType, { near: Machine; far: Machine; end?: Machine; description: string }> = {
  local: {
    near: device,
    far: intermediate,
    end: target,
    description: "This device reaches a target host through an intermediate host",
  },
  remote: {
    near: remote,
    far: device,
    end: target,
    description: "A remote host reaches a target host through this device",
  },
  dynamic: {
    near: device,
    far: intermediate,
    description: "This device reaches the internet through an intermediate host",
  },
};

/**
 * Centres in the 250 by 112 view. With tiles 44 wide, the near one spans 9 to 53 and the far one
 * 107 to 151, which puts the firewall at 80, midway in the gap.
 */
const [NEAR_X, FIREWALL_X, FAR_X, END_X, MIDDLE_Y] = [31, 80, 129, 219, 54];
/**
 * The paths below use half of this, 22, as a plain number to start and end at the edges of the
 * tiles, so the two must change together.
 */
const TILE = 44;
/**
 * Puts the two globes at 33 and 75. With a radius of 16 they leave a gap of 10 between them.
 */
const GLOBE_OFFSET = 21;
/**
 * Works out to `M53 54H107`, from edge to edge.
 */
const tunnel = `M${NEAR_X + 22} ${MIDDLE_Y}H${FAR_X - 22}`;
/**
 * An array of one, so that the drawing can map over it just as over the two curves.
 */
const toTarget = [`M${FAR_X + 22} ${MIDDLE_Y}H${END_X - 22}`];
/**
 * For the upper globe the curve starts at (151, 47) and goes 53 right and 14 up, to (204, 33).
 * That is the globe's height, just inside its left edge at 203.
 */
const toInternet = [-GLOBE_OFFSET, GLOBE_OFFSET].map(
  (offset) => `M${FAR_X + 22} ${MIDDLE_Y + offset / 3}c28 0 24 ${offset / 1.5} 53 ${offset / 1.5}`,
);

/** The film plays again after this many seconds. */
const FILM_SECONDS = 9;

/** A part of the film, from its looks at given seconds. It holds the first look before and the last one after. */
function film(...looks: [second: number, look: CSSObject][]): string {
  // Seconds become percentages of the film: 4.5 gives 50%. A look given at second 0 meets the
  // added one under the same key, and as both are the same look, nothing is lost. At least one
  // look is required.
  const all = [[0, looks[0]![1]] as const, ...looks, [FILM_SECONDS, looks.at(-1)![1]] as const];
  const frames = Object.fromEntries(all.map(([second, look]) => [`${(second / FILM_SECONDS) * 100}%`, look]));
  return `${keyframes(frames)} ${FILM_SECONDS}s ease-in-out infinite`;
}

/**
 * `appearing(2)` is hidden until 2 s, full at 2.5 s, and gone at 8.5 s, so the next round starts
 * from an empty scene. The fade-in must end before 8 s or the frames would overlap.
 */
const appearing = (second: number) =>
  film([second, { opacity: 0 }], [second + 0.5, { opacity: 1 }], [8, { opacity: 1 }], [8.5, { opacity: 0 }]);
/**
 * Works on paths with a `pathLength` of 1 and dashes of "1 2": at offset 1 the gap covers the
 * whole path, at 0 the dash does, so the line seems to be drawn from its start.
 */
const drawn = (from: number, to: number) =>
  film([from, { strokeDashoffset: 1 }], [to, { strokeDashoffset: 0 }]);
const turningGreen = film([4.5, { stroke: "var(--blue)" }], [5, { stroke: "var(--green)" }]);
/**
 * The offset of 10 is one full period of the "3 7" dashes, so the repeat has no visible jump. Two
 * steps make the dashes hop by 5 instead of gliding.
 */
const flowing = `${keyframes({ to: { strokeDashoffset: -10 } })} 1.5s steps(2) infinite`;
/**
 * The animations are joined into one value, since a second `animation` property would replace the
 * first. They can run together because they change different properties. Where less motion is
 * asked for, the still picture remains.
 */
const playing = (...animations: string[]): CSSObject => ({
  "@media (prefers-reduced-motion: no-preference)": { animation: animations.join(", ") },
});

const useStyles = defineStyles()({
  picture: { flexShrink: 0, alignSelf: "center", maxWidth: "100%", overflow: "visible" },
  part: { transition: "opacity 0.3s" },
  dimmed: { opacity: 0.3 },
  caption: { fill: "var(--text-primary)", fontSize: 10, fontWeight: 500, textAnchor: "middle" },
  firewall: {
    fill: "none",
    stroke: "var(--red)",
    strokeWidth: 2,
    strokeLinecap: "round",
    strokeDasharray: "1 2",
  },
  firewallCaption: { fill: "var(--red)", fontSize: 9, textAnchor: "middle" },
  border: { fill: "none", stroke: "var(--border-strong)", strokeWidth: 11, strokeDasharray: "1 2" },
  centre: {
    fill: "none",
    stroke: "var(--green)",
    strokeWidth: 3,
    strokeLinecap: "round",
    strokeDasharray: "3 7",
  },
});

/**
 * The order of the story: the firewall comes up and fades by 2 s, then the far machine appears,
 * the tunnel is drawn to it, and the line goes onwards. At 4.5 s the centres begin to turn from
 * blue to green. The near machine and the end of the way have no entry and stay visible
 * throughout.
 */
const useFilmStyles = defineStyles()({
  firewall: playing(
    film([0, { opacity: 0 }], [0.3, { opacity: 1 }], [1.5, { opacity: 1 }], [2, { opacity: 0 }]),
  ),
  firewallLine: playing(drawn(0, 1), film([0, { stroke: "var(--blue)" }], [1, { stroke: "var(--red)" }])),
  far: playing(appearing(2)),
  lines: playing(appearing(2.25)),
  tunnelBorder: playing(drawn(2.5, 3.25)),
  onwardBorder: playing(drawn(3, 4.75)),
  tunnelCentre: playing(appearing(3.5), turningGreen, flowing),
  onwardCentre: playing(appearing(4.5), turningGreen, flowing),
});

function Glyph({ icon, x, y, fill }: { icon: string; x: number; y: number; fill: string }) {
  // The icon paths are drawn in a 24 by 24 box, so moving by 12 less puts their middle at `x`,
  // `y`.
  return <path d={icon} fill={fill} transform={`translate(${x - 12} ${y - 12})`} />;
}

function Tile({ machine, x, className }: { machine: Machine; x: number; className: string }) {
  return (
    <g className={className} data-part={machine.name}>
      <rect
        x={x - TILE / 2}
        y={MIDDLE_Y - TILE / 2}
        width={TILE}
        height={TILE}
        rx={12}
        fill={machine.color}
      />
      <Glyph icon={machine.icon} x={x} y={MIDDLE_Y} fill="var(--white)" />
      <text x={x} y={MIDDLE_Y + 50} className={useStyles().classes.caption}>
        {machine.name}
      </text>
    </g>
  );
}

/** The way that a rule's traffic takes. The part that `step` asks about stands out; on "pf_type" it plays as a film. */
export function PortForwardingRuleIllustration({ type, step }: { type: RuleType; step?: WizardStep }) {
  const { classes, cx } = useStyles();
  const { classes: filmClasses } = useFilmStyles();
  const { near, far, end, description } = drawings[type];
  // Outside the film this is empty, so each lookup gives `undefined` and `cx` leaves it out.
  const animated: Partial<typeof filmClasses> = step === "pf_type" ? filmClasses : {};
  // These steps ask about no single machine, so nothing is dimmed.
  const isAllLit = step === undefined || step === "label" || step === "pf_type";
  // Dims a part unless its machine belongs to the current step. For a Local rule on
  // "service_host", the intermediate host stays lit while the device and the target fade. Parts
  // without a machine, such as the firewall and the lines, are dimmed on those steps too.
  const part = (machine?: Machine, animation?: string) =>
    cx(classes.part, !isAllLit && !machine?.steps.includes(step) && classes.dimmed, animation);
  // Two strokes on one path: a wide border below and a dashed centre on top. Just the border has
  // `pathLength`, because its dashes count whole paths, while those of the centre are in units of
  // the view.
  const line = (path: string, border?: string, centre?: string) => (
    <g key={path}>
      <path d={path} pathLength={1} className={cx(classes.border, border)} />
      <path d={path} className={cx(classes.centre, centre)} />
    </g>
  );
  return (
    // The key starts the film from its beginning for another type.
    <svg
      key={type}
      width={250}
      viewBox="0 0 250 112"
      role="img"
      aria-label={description}
      className={classes.picture}
    >
      <g className={part(undefined, animated.firewall)}>
        <text x={FIREWALL_X} y={13} className={classes.firewallCaption}>
          Firewall
        </text>
        <path
          d={`M${FIREWALL_X} 20V88`}
          pathLength={1}
          className={cx(classes.firewall, animated.firewallLine)}
        />
      </g>
      <g className={part(undefined, animated.lines)}>
        {line(tunnel, animated.tunnelBorder, animated.tunnelCentre)}
        {(end ? toTarget : toInternet).map((path) =>
          line(path, animated.onwardBorder, animated.onwardCentre),
        )}
      </g>
      <Tile machine={near} x={NEAR_X} className={part(near)} />
      <Tile machine={far} x={FAR_X} className={part(far, animated.far)} />
      {end ? (
        <Tile machine={end} x={END_X} className={part(end)} />
      ) : (
        <g className={part()}>
          {[MIDDLE_Y - GLOBE_OFFSET, MIDDLE_Y + GLOBE_OFFSET].map((y) => (
            <g key={y}>
              <circle cx={END_X} cy={y} r={16} fill="var(--green)" />
              <Glyph icon={mdiWeb} x={END_X} y={y} fill="var(--white)" />
            </g>
          ))}
          <text x={END_X} y={MIDDLE_Y + 50} className={classes.caption}>
            Internet
          </text>
        </g>
      )}
    </svg>
  );
}
