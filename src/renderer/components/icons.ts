/** Every glyph of the page, by what it means there. A view names the meaning, never a drawing. */
import ArrowDown from '@lucide/svelte/icons/arrow-down';
import ArrowDownToLine from '@lucide/svelte/icons/arrow-down-to-line';
import ArrowUp from '@lucide/svelte/icons/arrow-up';
import Ban from '@lucide/svelte/icons/ban';
import Braces from '@lucide/svelte/icons/braces';
import Camera from '@lucide/svelte/icons/camera';
import Check from '@lucide/svelte/icons/check';
import ChevronDown from '@lucide/svelte/icons/chevron-down';
import ChevronRight from '@lucide/svelte/icons/chevron-right';
import ChevronsDownUp from '@lucide/svelte/icons/chevrons-down-up';
import ChevronsUpDown from '@lucide/svelte/icons/chevrons-up-down';
import Circle from '@lucide/svelte/icons/circle';
import CircleCheck from '@lucide/svelte/icons/circle-check';
import CircleDot from '@lucide/svelte/icons/circle-dot';
import CircleExclamationPoint from '@lucide/svelte/icons/circle-exclamation-point';
import CircleQuestionMark from '@lucide/svelte/icons/circle-question-mark';
import CircleX from '@lucide/svelte/icons/circle-x';
import CodeXml from '@lucide/svelte/icons/code-xml';
import Coffee from '@lucide/svelte/icons/coffee';
import Columns2 from '@lucide/svelte/icons/columns-2';
import Copy from '@lucide/svelte/icons/copy';
import Download from '@lucide/svelte/icons/download';
import EighthNote from '@lucide/svelte/icons/eighth-note';
import Ellipsis from '@lucide/svelte/icons/ellipsis';
import Eraser from '@lucide/svelte/icons/eraser';
import File from '@lucide/svelte/icons/file';
import FileText from '@lucide/svelte/icons/file-text';
import Folder from '@lucide/svelte/icons/folder';
import FolderOpen from '@lucide/svelte/icons/folder-open';
import Funnel from '@lucide/svelte/icons/funnel';
import GitBranch from '@lucide/svelte/icons/git-branch';
import GitCommitVertical from '@lucide/svelte/icons/git-commit-vertical';
import GitGraph from '@lucide/svelte/icons/git-graph';
import GitMerge from '@lucide/svelte/icons/git-merge';
import GitPullRequest from '@lucide/svelte/icons/git-pull-request';
import GitPullRequestArrow from '@lucide/svelte/icons/git-pull-request-arrow';
import GitPullRequestClosed from '@lucide/svelte/icons/git-pull-request-closed';
import GitPullRequestDraft from '@lucide/svelte/icons/git-pull-request-draft';
import Globe from '@lucide/svelte/icons/globe';
import Hammer from '@lucide/svelte/icons/hammer';
import Image from '@lucide/svelte/icons/image';
import ImagePlus from '@lucide/svelte/icons/image-plus';
import Info from '@lucide/svelte/icons/info';
import Keyboard from '@lucide/svelte/icons/keyboard';
import Laptop from '@lucide/svelte/icons/laptop';
import LayoutGrid from '@lucide/svelte/icons/layout-grid';
import ListChecks from '@lucide/svelte/icons/list-checks';
import ListTree from '@lucide/svelte/icons/list-tree';
import Lock from '@lucide/svelte/icons/lock';
import Maximize2 from '@lucide/svelte/icons/maximize-2';
import MessageCircle from '@lucide/svelte/icons/message-circle';
import MessageSquare from '@lucide/svelte/icons/message-square';
import MessagesCircle from '@lucide/svelte/icons/messages-circle';
import PanelBottom from '@lucide/svelte/icons/panel-bottom';
import PanelLeft from '@lucide/svelte/icons/panel-left';
import Pause from '@lucide/svelte/icons/pause';
import PencilLine from '@lucide/svelte/icons/pencil-line';
import PictureInPicture2 from '@lucide/svelte/icons/picture-in-picture-2';
import Pin from '@lucide/svelte/icons/pin';
import Play from '@lucide/svelte/icons/play';
import Plug from '@lucide/svelte/icons/plug';
import Plus from '@lucide/svelte/icons/plus';
import Power from '@lucide/svelte/icons/power';
import RefreshCw from '@lucide/svelte/icons/refresh-cw';
import RotateCcwClock from '@lucide/svelte/icons/rotate-ccw-clock';
import RotateCcwSquare from '@lucide/svelte/icons/rotate-ccw-square';
import RotateCwSquare from '@lucide/svelte/icons/rotate-cw-square';
import Rows2 from '@lucide/svelte/icons/rows-2';
import Search from '@lucide/svelte/icons/search';
import Send from '@lucide/svelte/icons/send';
import Settings from '@lucide/svelte/icons/settings';
import ShieldCheck from '@lucide/svelte/icons/shield-check';
import SlidersHorizontal from '@lucide/svelte/icons/sliders-horizontal';
import Smartphone from '@lucide/svelte/icons/smartphone';
import Square from '@lucide/svelte/icons/square';
import SquareArrowDownLeft from '@lucide/svelte/icons/square-arrow-down-left';
import SquareTerminal from '@lucide/svelte/icons/square-terminal';
import Star from '@lucide/svelte/icons/star';
import TextAlignStart from '@lucide/svelte/icons/text-align-start';
import Timer from '@lucide/svelte/icons/timer';
import Trash from '@lucide/svelte/icons/trash';
import Upload from '@lucide/svelte/icons/upload';
import UserPen from '@lucide/svelte/icons/user-pen';
import Video from '@lucide/svelte/icons/video';
import Volume1 from '@lucide/svelte/icons/volume-1';
import Volume2 from '@lucide/svelte/icons/volume-2';
import Wifi from '@lucide/svelte/icons/wifi';
import Wrench from '@lucide/svelte/icons/wrench';
import X from '@lucide/svelte/icons/x';

export const outlines = {
  project: ListTree,
  files: FolderOpen,
  info: Info,
  problem: CircleExclamationPoint,
  build: Hammer,
  tasks: ListChecks,
  run: Play,
  log: TextAlignStart,
  proxy: Globe,
  filter: Funnel,
  rules: SlidersHorizontal,
  pause: Pause,
  block: Ban,
  timer: Timer,
  recording: Circle,
  wifi: Wifi,
  laptop: Laptop,
  send: Send,
  export: Download,
  import: Upload,
  certificate: ShieldCheck,
  annotate: UserPen,
  'check-pass': CircleCheck,
  'check-fail': CircleX,
  'check-pending': CircleDot,
  stop: Square,
  terminal: SquareTerminal,
  search: Search,
  settings: Settings,
  close: X,
  check: Check,
  comment: MessageSquare,
  chat: MessagesCircle,
  'tool-read': FileText,
  'tool-edit': PencilLine,
  edit: PencilLine,
  'tool-web': Globe,
  'tool-other': Wrench,
  plug: Plug,
  'image-add': ImagePlus,
  image: Image,
  clear: Eraser,
  'to-end': ArrowDownToLine,
  up: ArrowUp,
  star: Star,
  down: ArrowDown,
  refresh: RefreshCw,
  folder: Folder,
  'folder-open': FolderOpen,
  file: File,
  chevron: ChevronRight,
  'chevron-down': ChevronDown,
  branch: GitBranch,
  commit: GitCommitVertical,
  graph: GitGraph,
  plus: Plus,
  collapse: ChevronsDownUp,
  expand: ChevronsUpDown,
  maximize: Maximize2,
  panel: PanelLeft,
  'panel-bottom': PanelBottom,
  'split-right': Columns2,
  'split-down': Rows2,
  grid: LayoutGrid,
  keyboard: Keyboard,
  code: Braces,
  'switch-code': CodeXml,
  'switch-chat': MessageCircle,
  chats: MessagesCircle,
  audio: EighthNote,
  pin: Pin,
  more: Ellipsis,
  help: CircleQuestionMark,
  history: RotateCcwClock,
  awake: Coffee,
  copy: Copy,
  'pull-request': GitPullRequest,
  'pull-open': GitPullRequestArrow,
  'pull-draft': GitPullRequestDraft,
  'pull-merged': GitMerge,
  'pull-closed': GitPullRequestClosed,
  trash: Trash,
  lock: Lock,
  phone: Smartphone,
  mirror: Smartphone,
  float: PictureInPicture2,
  dock: SquareArrowDownLeft,
  power: Power,
  'volume-up': Volume2,
  'volume-down': Volume1,
  'rotate-left': RotateCcwSquare,
  'rotate-right': RotateCwSquare,
  photo: Camera,
  record: Video,
};

/** Drawings of our own, on the same grid and with the same stroke. */
export const drawings = {
  notes: 'M8 3h8a5 5 0 0 1 5 5v8a5 5 0 0 1-5 5H8a5 5 0 0 1-5-5V8a5 5 0 0 1 5-5ZM8 10h8M8 14h5',
  'window-minimize': 'M6 12h12',
  'window-maximize': 'M8 6h8a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H8a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2Z',
  'record-stop': 'M8 5h8a3 3 0 0 1 3 3v8a3 3 0 0 1-3 3H8a3 3 0 0 1-3-3V8a3 3 0 0 1 3-3Z',
  'device-back': 'M16 5 7 12l9 7',
  'device-home': 'M12 4.5a7.5 7.5 0 1 0 0 15a7.5 7.5 0 1 0 0-15Z',
  'device-recents': 'M7 5h10a2 2 0 0 1 2 2v10a2 2 0 0 1-2 2H7a2 2 0 0 1-2-2V7a2 2 0 0 1 2-2Z',
  worktrees:
    'M12 2.5a2.5 2.5 0 1 0 0 5a2.5 2.5 0 1 0 0-5ZM12 7.5v9M5 16.5V14a2 2 0 0 1 2-2h10a2 2 0 0 1 2 2v2.5' +
    'M5 16.5a2.5 2.5 0 1 0 0 5a2.5 2.5 0 1 0 0-5ZM12 16.5a2.5 2.5 0 1 0 0 5a2.5 2.5 0 1 0 0-5Z' +
    'M19 16.5a2.5 2.5 0 1 0 0 5a2.5 2.5 0 1 0 0-5Z',
};

/** The marks of others: one filled outline in the colour of the text around it. */
export const marks = {
  claude: {
    box: '0 0 24 24',
    path:
      'M10.8 9.1V2.7A1.2 1.2 0 0 1 13.2 2.7V9.1A1.2 1.2 0 0 1 10.8 9.1ZM12.73 8.95L16.5 3.77A1.2 1.2 0 0 1 18.44 5.18L14.68 10.36A1.2 1.2 0 0 1 12.73 8.95Z' +
      'M14.39 9.96L20.47 7.98A1.2 1.2 0 0 1 21.22 10.27L15.13 12.25A1.2 1.2 0 0 1 14.39 9.96ZM15.13 11.75L21.22 13.73A1.2 1.2 0 0 1 20.47 16.02L14.39 14.04A1.2 1.2 0 0 1 15.13 11.75Z' +
      'M14.68 13.64L18.44 18.82A1.2 1.2 0 0 1 16.5 20.23L12.73 15.05A1.2 1.2 0 0 1 14.68 13.64ZM13.2 14.9V21.3A1.2 1.2 0 0 1 10.8 21.3V14.9A1.2 1.2 0 0 1 13.2 14.9Z' +
      'M11.27 15.05L7.5 20.23A1.2 1.2 0 0 1 5.56 18.82L9.32 13.64A1.2 1.2 0 0 1 11.27 15.05ZM9.61 14.04L3.53 16.02A1.2 1.2 0 0 1 2.78 13.73L8.87 11.75A1.2 1.2 0 0 1 9.61 14.04Z' +
      'M8.87 12.25L2.78 10.27A1.2 1.2 0 0 1 3.53 7.98L9.61 9.96A1.2 1.2 0 0 1 8.87 12.25ZM9.32 10.36L5.56 5.18A1.2 1.2 0 0 1 7.5 3.77L11.27 8.95A1.2 1.2 0 0 1 9.32 10.36Z',
  },
  codex: {
    box: '0 0 24 24',
    path:
      'M10.92 2.22Q12 1.6 13.08 2.22L19.93 6.18Q21.01 6.8 21.01 8.05V15.95Q21.01 17.2 19.93 17.82L13.08 21.78Q12 22.4 10.92 21.78L4.07 17.82Q2.99 17.2 2.99 15.95V8.05Q2.99 6.8 4.07 6.18Z' +
      'M8.4 8.2L12.2 12L8.4 15.8L9.8 17.2L15 12L9.8 6.8ZM13.2 15.2V17.2H17.4V15.2Z',
  },
  github: {
    box: '0 0 16 16',
    path: 'M8 0C3.58 0 0 3.58 0 8c0 3.54 2.29 6.53 5.47 7.59.4.07.55-.17.55-.38 0-.19-.01-.82-.01-1.49-2.01.37-2.53-.49-2.69-.94-.09-.23-.48-.94-.82-1.13-.28-.15-.68-.52-.01-.53.63-.01 1.08.58 1.23.82.72 1.21 1.87.87 2.33.66.07-.52.28-.87.51-1.07-1.78-.2-3.64-.89-3.64-3.95 0-.87.31-1.59.82-2.15-.08-.2-.36-1.02.08-2.12 0 0 .67-.21 2.2.82.64-.18 1.32-.27 2-.27s1.36.09 2 .27c1.53-1.04 2.2-.82 2.2-.82.44 1.1.16 1.92.08 2.12.51.56.82 1.27.82 2.15 0 3.07-1.87 3.75-3.65 3.95.29.25.54.73.54 1.48 0 1.07-.01 1.93-.01 2.2 0 .21.15.46.55.38A8.01 8.01 0 0 0 16 8c0-4.42-3.58-8-8-8Z',
  },
};

export type IconName = keyof typeof outlines | keyof typeof drawings | keyof typeof marks;
