import {
  mdiFile,
  mdiFileCode,
  mdiFileCog,
  mdiFileDocument,
  mdiFileImage,
  mdiFileKey,
  mdiFileLink,
  mdiFileMusic,
  mdiFilePdfBox,
  mdiFileTable,
  mdiFileVideo,
  mdiFolder,
  mdiZipBox,
} from "@mdi/js";
import { createPathIcon } from "../kit/icons/create-icon.tsx";

const SIZE = 20;

const kinds: [drawing: string, color: string, extensions: string][] = [
  [mdiFolder, "blue-light", "folder"],
  [mdiFileLink, "teal", "link"],
  [mdiFileDocument, "text-secondary", "txt md rst log rtf doc docx odt"],
  [mdiFileCode, "blueberry", "sh bash zsh py js mjs ts tsx jsx c h cpp go rs rb php java html css sql"],
  [mdiFileCog, "text-secondary", "conf cfg ini toml yaml yml json xml env service"],
  [mdiFileTable, "green", "csv tsv xls xlsx ods"],
  [mdiFileImage, "green", "png jpg jpeg gif svg webp ico bmp"],
  [mdiFileMusic, "raspberry", "mp3 wav flac ogg m4a"],
  [mdiFileVideo, "raspberry", "mp4 mkv mov avi webm"],
  [mdiFilePdfBox, "red", "pdf"],
  [mdiZipBox, "orange", "zip tar gz tgz bz2 xz zst 7z rar deb rpm iso"],
  [mdiFileKey, "yellow", "pem key pub crt cer ppk"],
];

const makeKind = (drawing: string, color: string) => ({
  Icon: createPathIcon("FileIcon", drawing, SIZE),
  style: { color: `var(--file-icon-color, var(--${color}))`, flexShrink: 0 },
});

const otherFile = makeKind(mdiFile, "light-grey-3");
const kindByExtension = new Map(
  kinds.flatMap(([drawing, color, extensions]) => {
    const kind = makeKind(drawing, color);
    return extensions.split(" ").map((extension) => [extension, kind] as const);
  }),
);

/** The icon of a kind of file. `--file-icon-color` on an ancestor replaces its colour. */
export function FileIcon({ extension }: { extension: string }) {
  const { Icon, style } = kindByExtension.get(extension) ?? otherFile;
  return <Icon style={style} />;
}

export const SftpIcon = createPathIcon("SftpIcon", mdiFolder);
