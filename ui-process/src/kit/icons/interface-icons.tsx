/*
 * Defines the small icons of the interface, either from library paths or as hand-drawn shapes.
 * Most take currentColor and so follow the text around them, while a few status marks have fixed
 * colours. Shapes that refer to a mask are written as functions that receive an id maker, and the
 * others as plain nodes. At the end a table maps a handful of names to these components, which
 * Hint uses when it is given a name in place of a component.
 */
import {
  mdiAlert,
  mdiAlertCircleOutline,
  mdiArrowLeft,
  mdiCheckCircle,
  mdiCloseCircle,
  mdiCloudOffOutline,
  mdiCodeBraces,
  mdiContentCopy,
  mdiContentDuplicate,
  mdiDotsHorizontal,
  mdiEyeOffOutline,
  mdiEyeOutline,
  mdiHelpCircleOutline,
  mdiInformation,
  mdiLaptop,
  mdiLinkVariantOff,
  mdiMagnify,
  mdiOpenInNew,
  mdiPencil,
  mdiServer,
  mdiShieldKeyOutline,
  mdiTrashCanOutline,
  mdiTrayArrowDown,
} from "@mdi/js";
import { createIcon, createPathIcon, type Icon } from "./create-icon.tsx";

/** Even strokes on whole pixels, for the icons that appear in nearly every control. */
const line = {
  stroke: "currentColor",
  strokeWidth: 1.5,
  strokeLinecap: "round",
  strokeLinejoin: "round",
} as const;

/**
 * The width after the spread replaces the 1.5 of the shared strokes. The arms run from 2 to 12,
 * and with round caps of radius 1 they reach 1 to 13, inside the box of 14.
 */
export const PlusIcon = createIcon(
  "PlusIcon",
  { width: 14, height: 14 },
  <path d="M7 2v10M2 7h10" {...line} strokeWidth={2} />,
);
/**
 * The strokes stay 1 unit from the border, because their round caps stick out by 0.75 and would be
 * cut off closer to it.
 */
export const CloseIcon = createIcon(
  "CloseIcon",
  { width: 10, height: 10 },
  <path d="M1 1l8 8M9 1l-8 8" {...line} />,
);
/**
 * The tip lies at y = 5 and the stroke adds up to 0.75 below it, which still fits the height of 6.
 */
export const DownArrowIcon = createIcon(
  "DownArrowIcon",
  { width: 10, height: 6 },
  <path d="M1 1l4 4 4-4" {...line} />,
);
export const CheckIcon = createIcon(
  "CheckIcon",
  { width: 14, height: 14 },
  <path d="M2 7.5l3.5 3.5L12 3.5" {...line} strokeWidth={2} />,
);
/**
 * From here on, icons without a third argument take the default size of createPathIcon.
 */
export const BackArrowIcon = createPathIcon("BackArrowIcon", mdiArrowLeft);
export const SnippetIcon = createPathIcon("SnippetIcon", mdiCodeBraces);
export const UnlinkIcon = createPathIcon("UnlinkIcon", mdiLinkVariantOff);
export const HelpIcon = createPathIcon("HelpIcon", mdiHelpCircleOutline);
export const DuplicateIcon = createPathIcon("DuplicateIcon", mdiContentDuplicate);
export const NewWindowIcon = createPathIcon("NewWindowIcon", mdiOpenInNew);
export const LaptopIcon = createPathIcon("LaptopIcon", mdiLaptop);
export const EyeIcon = createPathIcon("EyeIcon", mdiEyeOutline);
export const EyeOffIcon = createPathIcon("EyeOffIcon", mdiEyeOffOutline);
/**
 * Same path as NewWindowIcon, under a separate name so that either one can change alone.
 */
export const ExternalLinkIcon = createPathIcon("ExternalLinkIcon", mdiOpenInNew);
export const PencilIcon = createPathIcon("PencilIcon", mdiPencil);
export const TrashIcon = createPathIcon("TrashIcon", mdiTrashCanOutline);
export const ImportIcon = createPathIcon("ImportIcon", mdiTrayArrowDown);
export const CopyIcon = createPathIcon("CopyIcon", mdiContentCopy);
export const MoreIcon = createPathIcon("MoreIcon", mdiDotsHorizontal);
export const SearchIcon = createPathIcon("SearchIcon", mdiMagnify);
export const InfoIcon = createPathIcon("InfoIcon", mdiInformation);
export const WarningIcon = createPathIcon("WarningIcon", mdiAlert);
export const CloudErrorIcon = createPathIcon("CloudErrorIcon", mdiCloudOffOutline);
export const DismissIcon = createPathIcon("DismissIcon", mdiCloseCircle);
/**
 * This one and the next two set their own size, as their last argument.
 */
export const WarningCircleIcon = createPathIcon("WarningCircleIcon", mdiAlertCircleOutline, 24);
export const CircleCheckIcon = createPathIcon("CircleCheckIcon", mdiCheckCircle, 20);
export const HostsIcon = createPathIcon("HostsIcon", mdiServer, 20);

/**
 * Three rows of a small square and a bar. Rows start at 0, 5.33 and 10.67 and are 3.33 high, which
 * leaves gaps of 2 and ends at 14; across, 3.33 + 2 + 8.67 also makes 14.
 */
export const ListViewIcon = createIcon(
  "ListViewIcon",
  { width: 14, height: 14, fill: "currentColor" },
  [0, 5.33, 10.67].map((y) => (
    <g key={y}>
      <rect y={y} width={3.33} height={3.33} rx={1} />
      <rect x={5.33} y={y} width={8.67} height={3.33} rx={1} />
    </g>
  )),
);

/**
 * Red and white are fixed, so the colour of the surrounding text has no effect. The disc has to
 * come first, since later shapes are painted over it.
 */
export const WarningDotIcon = createIcon(
  "WarningDotIcon",
  { width: 10, height: 10 },
  <>
    <circle cx={5} cy={5} r={5} fill="#F25E61" />
    <path d="M5 2.25v3" stroke="white" strokeWidth={1.25} strokeLinecap="round" />
    <circle cx={5} cy={7.4} r={0.75} fill="white" />
  </>,
);

/**
 * Shows only a disc of diameter 8 in the middle of the box: a mask hides whatever it does not
 * paint white, so the rest of the rectangle disappears. The centre at 8.5 is half of the uneven
 * height of 17.
 */
export const RadioDotIcon = createIcon("RadioDotIcon", { width: 16, height: 17 }, (id) => (
  <>
    <mask id={id("dot")}>
      <circle cx={8} cy={8.5} r={4} fill="white" />
    </mask>
    <rect width={16} height={17} fill="currentColor" mask={`url(#${id("dot")})`} />
  </>
));

/**
 * The hands are holes in the disc, not strokes on it, so the background shows through them in any
 * theme. The white rectangle in the mask keeps the disc visible; without it the whole icon would
 * be hidden.
 */
export const TimeIcon = createIcon("TimeIcon", { width: 20, height: 20 }, (id) => (
  <>
    <mask id={id("hands")}>
      <rect width={20} height={20} fill="white" />
      <path
        d="M10 5v5.5l3.5 2"
        stroke="black"
        strokeWidth={2}
        strokeLinecap="round"
        strokeLinejoin="round"
        fill="none"
      />
    </mask>
    <circle cx={10} cy={10} r={9} fill="currentColor" mask={`url(#${id("hands")})`} />
  </>
));

/**
 * The outline is left open on its right side between y = 4 and y = 12, and the arrow passes
 * through that gap at y = 8.
 */
export const KeyExportIcon = createIcon(
  "KeyExportIcon",
  { width: 14, height: 16 },
  <path
    d="M9 4V3a1.5 1.5 0 0 0-1.5-1.5h-5A1.5 1.5 0 0 0 1 3v10a1.5 1.5 0 0 0 1.5 1.5h5A1.5 1.5 0 0 0 9 13v-1M5 8h8M10.5 5.5 13 8l-2.5 2.5"
    {...line}
  />,
);

/**
 * The arc goes clockwise from the right, nearly all the way round, and stops at about (15.8, 8),
 * where the corner of the arrowhead sits. Moving one means moving the other.
 */
export const ReconnectIcon = createIcon(
  "ReconnectIcon",
  { width: 24, height: 24 },
  <>
    <rect width={24} height={24} rx={5} fill="transparent" />
    <path d="M17.5 12a5.5 5.5 0 1 1-1.7-4M16.25 4.5v3.75H12.5" {...line} strokeWidth={1.75} />
  </>,
);

/** Marks who owns a team. */
export const KeyloomIcon = createPathIcon("KeyloomIcon", mdiShieldKeyOutline);

/**
 * Gold is fixed here, so a text colour does not change it.
 */
export const CrownIcon = createIcon(
  "CrownIcon",
  { width: 16, height: 16 },
  <path
    d="M2 5.2a.75.75 0 0 1 1.2-.6l2.3 1.75L7.4 3.3a.7.7 0 0 1 1.2 0l1.9 3.05 2.3-1.75a.75.75 0 0 1 1.2.6l-.85 6.6a1 1 0 0 1-1 .9H3.85a1 1 0 0 1-1-.9Z"
    fill="#F2C94C"
  />,
);

/** Icons that are asked for by name. */
export const kitIcons: Record<string, Icon> = {
  info: InfoIcon,
  warning: WarningIcon,
  error: WarningCircleIcon,
  success: CircleCheckIcon,
  time: TimeIcon,
  search: SearchIcon,
};
