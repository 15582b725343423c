import { defineIcon, type IconComponent } from './define-icon.tsx'
import AiBrain01Figure from '@hugeicons/core-free-icons/AiBrain01Icon'
import AlarmClockFigure from '@hugeicons/core-free-icons/AlarmClockIcon'
import Alert02Figure from '@hugeicons/core-free-icons/Alert02Icon'
import AlertCircleFigure from '@hugeicons/core-free-icons/AlertCircleIcon'
import ArchiveFigure from '@hugeicons/core-free-icons/ArchiveIcon'
import ArrowDown01Figure from '@hugeicons/core-free-icons/ArrowDown01Icon'
import ArrowExpand01Figure from '@hugeicons/core-free-icons/ArrowExpand01Icon'
import ArrowLeft01Figure from '@hugeicons/core-free-icons/ArrowLeft01Icon'
import ArrowRight01Figure from '@hugeicons/core-free-icons/ArrowRight01Icon'
import ArrowUp02Figure from '@hugeicons/core-free-icons/ArrowUp02Icon'
import ArrowUpToLineFigure from '@hugeicons/core-free-icons/ArrowUpToLineIcon'
import Attachment01Figure from '@hugeicons/core-free-icons/Attachment01Icon'
import BellFigure from '@hugeicons/core-free-icons/BellIcon'
import BlocksFigure from '@hugeicons/core-free-icons/BlocksIcon'
import BookOpen01Figure from '@hugeicons/core-free-icons/BookOpen01Icon'
import BotFigure from '@hugeicons/core-free-icons/BotIcon'
import BoxFigure from '@hugeicons/core-free-icons/BoxIcon'
import BoxesFigure from '@hugeicons/core-free-icons/BoxesIcon'
import Bug01Figure from '@hugeicons/core-free-icons/Bug01Icon'
import Call02Figure from '@hugeicons/core-free-icons/Call02Icon'
import CallDisabled02Figure from '@hugeicons/core-free-icons/CallDisabled02Icon'
import Cancel01Figure from '@hugeicons/core-free-icons/Cancel01Icon'
import CancelCircleFigure from '@hugeicons/core-free-icons/CancelCircleIcon'
import ChartNoAxesCombinedFigure from '@hugeicons/core-free-icons/ChartNoAxesCombinedIcon'
import CheckmarkCircle01Figure from '@hugeicons/core-free-icons/CheckmarkCircle01Icon'
import CheckmarkCircle02Figure from '@hugeicons/core-free-icons/CheckmarkCircle02Icon'
import CircleDashedFigure from '@hugeicons/core-free-icons/CircleDashedIcon'
import Clock01Figure from '@hugeicons/core-free-icons/Clock01Icon'
import Clock03Figure from '@hugeicons/core-free-icons/Clock03Icon'
import CloudFigure from '@hugeicons/core-free-icons/CloudIcon'
import CodeFigure from '@hugeicons/core-free-icons/CodeIcon'
import CompassFigure from '@hugeicons/core-free-icons/CompassIcon'
import ComputerFigure from '@hugeicons/core-free-icons/ComputerIcon'
import ComputerTerminal01Figure from '@hugeicons/core-free-icons/ComputerTerminal01Icon'
import ContainerFigure from '@hugeicons/core-free-icons/ContainerIcon'
import CopyFigure from '@hugeicons/core-free-icons/CopyIcon'
import CornerDownLeftFigure from '@hugeicons/core-free-icons/CornerDownLeftIcon'
import CpuFigure from '@hugeicons/core-free-icons/CpuIcon'
import Cursor02Figure from '@hugeicons/core-free-icons/Cursor02Icon'
import DashboardSquare01Figure from '@hugeicons/core-free-icons/DashboardSquare01Icon'
import Delete02Figure from '@hugeicons/core-free-icons/Delete02Icon'
import Download01Figure from '@hugeicons/core-free-icons/Download01Icon'
import FileTextFigure from '@hugeicons/core-free-icons/FileTextIcon'
import Flag01Figure from '@hugeicons/core-free-icons/Flag01Icon'
import Folder01Figure from '@hugeicons/core-free-icons/Folder01Icon'
import FolderCodeFigure from '@hugeicons/core-free-icons/FolderCodeIcon'
import FolderGit2Figure from '@hugeicons/core-free-icons/FolderGit2Icon'
import FolderPlusFigure from '@hugeicons/core-free-icons/FolderPlusIcon'
import FullScreenFigure from '@hugeicons/core-free-icons/FullScreenIcon'
import GitBranchFigure from '@hugeicons/core-free-icons/GitBranchIcon'
import GitMergeFigure from '@hugeicons/core-free-icons/GitMergeIcon'
import GitPullRequestClosedFigure from '@hugeicons/core-free-icons/GitPullRequestClosedIcon'
import GitPullRequestDraftFigure from '@hugeicons/core-free-icons/GitPullRequestDraftIcon'
import GitPullRequestFigure from '@hugeicons/core-free-icons/GitPullRequestIcon'
import GithubFigure from '@hugeicons/core-free-icons/GithubIcon'
import Globe02Figure from '@hugeicons/core-free-icons/Globe02Icon'
import HelpCircleFigure from '@hugeicons/core-free-icons/HelpCircleIcon'
import InfoFigure from '@hugeicons/core-free-icons/InfoIcon'
import KeyRoundFigure from '@hugeicons/core-free-icons/KeyRoundIcon'
import LaptopFigure from '@hugeicons/core-free-icons/LaptopIcon'
import Layers01Figure from '@hugeicons/core-free-icons/Layers01Icon'
import Layout2ColumnFigure from '@hugeicons/core-free-icons/Layout2ColumnIcon'
import Link02Figure from '@hugeicons/core-free-icons/Link02Icon'
import LinkSquare02Figure from '@hugeicons/core-free-icons/LinkSquare02Icon'
import LoaderCircleFigure from '@hugeicons/core-free-icons/LoaderCircleIcon'
import LogOutFigure from '@hugeicons/core-free-icons/LogOutIcon'
import MagicWand01Figure from '@hugeicons/core-free-icons/MagicWand01Icon'
import Mail01Figure from '@hugeicons/core-free-icons/Mail01Icon'
import MessageCircleQuestionMarkFigure from '@hugeicons/core-free-icons/MessageCircleQuestionMarkIcon'
import MessageSquareFigure from '@hugeicons/core-free-icons/MessageSquareIcon'
import MessageSquarePlusFigure from '@hugeicons/core-free-icons/MessageSquarePlusIcon'
import MessageSquareTextFigure from '@hugeicons/core-free-icons/MessageSquareTextIcon'
import MessagesSquareFigure from '@hugeicons/core-free-icons/MessagesSquareIcon'
import Mic01Figure from '@hugeicons/core-free-icons/Mic01Icon'
import MicOff01Figure from '@hugeicons/core-free-icons/MicOff01Icon'
import MinimizeScreenFigure from '@hugeicons/core-free-icons/MinimizeScreenIcon'
import MinusFigure from '@hugeicons/core-free-icons/MinusIcon'
import MinusSignCircleFigure from '@hugeicons/core-free-icons/MinusSignCircleIcon'
import MoreHorizontalFigure from '@hugeicons/core-free-icons/MoreHorizontalIcon'
import NetworkFigure from '@hugeicons/core-free-icons/NetworkIcon'
import NoteEditFigure from '@hugeicons/core-free-icons/NoteEditIcon'
import PanelLeftFigure from '@hugeicons/core-free-icons/PanelLeftIcon'
import PanelRightFigure from '@hugeicons/core-free-icons/PanelRightIcon'
import PauseFigure from '@hugeicons/core-free-icons/PauseIcon'
import PencilLineFigure from '@hugeicons/core-free-icons/PencilLineIcon'
import PinFigure from '@hugeicons/core-free-icons/PinIcon'
import PinOffFigure from '@hugeicons/core-free-icons/PinOffIcon'
import PlayFigure from '@hugeicons/core-free-icons/PlayIcon'
import PlugSocketFigure from '@hugeicons/core-free-icons/PlugSocketIcon'
import PlugZapFigure from '@hugeicons/core-free-icons/PlugZapIcon'
import PlusFigure from '@hugeicons/core-free-icons/PlusIcon'
import Pulse01Figure from '@hugeicons/core-free-icons/Pulse01Icon'
import PuzzleFigure from '@hugeicons/core-free-icons/PuzzleIcon'
import RadioTowerFigure from '@hugeicons/core-free-icons/RadioTowerIcon'
import Refresh01Figure from '@hugeicons/core-free-icons/Refresh01Icon'
import RefreshCwFigure from '@hugeicons/core-free-icons/RefreshCwIcon'
import RepeatFigure from '@hugeicons/core-free-icons/RepeatIcon'
import Robot01Figure from '@hugeicons/core-free-icons/Robot01Icon'
import Search01Figure from '@hugeicons/core-free-icons/Search01Icon'
import SendFigure from '@hugeicons/core-free-icons/SendIcon'
import Settings02Figure from '@hugeicons/core-free-icons/Settings02Icon'
import Shield01Figure from '@hugeicons/core-free-icons/Shield01Icon'
import SlackFigure from '@hugeicons/core-free-icons/SlackIcon'
import SlidersHorizontalFigure from '@hugeicons/core-free-icons/SlidersHorizontalIcon'
import SparklesFigure from '@hugeicons/core-free-icons/SparklesIcon'
import SquareFigure from '@hugeicons/core-free-icons/SquareIcon'
import SquareLock01Figure from '@hugeicons/core-free-icons/SquareLock01Icon'
import SquareLock02Figure from '@hugeicons/core-free-icons/SquareLock02Icon'
import Task01Figure from '@hugeicons/core-free-icons/Task01Icon'
import TerminalFigure from '@hugeicons/core-free-icons/TerminalIcon'
import TextBoldFigure from '@hugeicons/core-free-icons/TextBoldIcon'
import TextItalicFigure from '@hugeicons/core-free-icons/TextItalicIcon'
import Tick02Figure from '@hugeicons/core-free-icons/Tick02Icon'
import TickDouble02Figure from '@hugeicons/core-free-icons/TickDouble02Icon'
import Undo03Figure from '@hugeicons/core-free-icons/Undo03Icon'
import UndoFigure from '@hugeicons/core-free-icons/UndoIcon'
import UserGroupFigure from '@hugeicons/core-free-icons/UserGroupIcon'
import UserRoundFigure from '@hugeicons/core-free-icons/UserRoundIcon'
import UsersFigure from '@hugeicons/core-free-icons/UsersIcon'
import ViewFigure from '@hugeicons/core-free-icons/ViewIcon'
import WorkflowFigure from '@hugeicons/core-free-icons/WorkflowIcon'
import ZapFigure from '@hugeicons/core-free-icons/ZapIcon'

/** Every icon of the application, by its role. */
export const iconRegistry = {
  Activity: defineIcon(Pulse01Figure, 'Activity'),
  Bug: defineIcon(Bug01Figure, 'Bug'),
  AlertCircle: defineIcon(AlertCircleFigure, 'AlertCircle'),
  AlertTriangle: defineIcon(Alert02Figure, 'AlertTriangle'),
  Archive: defineIcon(ArchiveFigure, 'Archive'),
  AlarmClock: defineIcon(AlarmClockFigure, 'AlarmClock'),
  ArrowDown: defineIcon(ArrowDown01Figure, 'ArrowDown'),
  ArrowLeft: defineIcon(ArrowLeft01Figure, 'ArrowLeft'),
  ArrowRight: defineIcon(ArrowRight01Figure, 'ArrowRight'),
  ArrowUp: defineIcon(ArrowUp02Figure, 'ArrowUp'),
  ArrowUpToLine: defineIcon(ArrowUpToLineFigure, 'ArrowUpToLine'),
  Bold: defineIcon(TextBoldFigure, 'Bold'),
  Blocks: defineIcon(BlocksFigure, 'Blocks'),
  BookOpen: defineIcon(BookOpen01Figure, 'BookOpen'),
  Bot: defineIcon(BotFigure, 'Bot'),
  Box: defineIcon(BoxFigure, 'Box'),
  Boxes: defineIcon(BoxesFigure, 'Boxes'),
  Phone: defineIcon(Call02Figure, 'Phone'),
  PhoneOff: defineIcon(CallDisabled02Figure, 'PhoneOff'),
  ChartNoAxesCombined: defineIcon(ChartNoAxesCombinedFigure, 'ChartNoAxesCombined'),
  Check: defineIcon(Tick02Figure, 'Check'),
  CheckCheck: defineIcon(TickDouble02Figure, 'CheckCheck'),
  CheckCircle2: defineIcon(CheckmarkCircle02Figure, 'CheckCircle2'),
  ChevronDown: defineIcon(ArrowDown01Figure, 'ChevronDown'),
  ChevronRight: defineIcon(ArrowRight01Figure, 'ChevronRight'),
  CircleAlert: defineIcon(AlertCircleFigure, 'CircleAlert'),
  CircleCheck: defineIcon(CheckmarkCircle01Figure, 'CircleCheck'),
  CircleDashed: defineIcon(CircleDashedFigure, 'CircleDashed'),
  CircleHelp: defineIcon(HelpCircleFigure, 'CircleHelp'),
  Clipboard: defineIcon(Task01Figure, 'Clipboard'),
  Clock: defineIcon(Clock01Figure, 'Clock'),
  Clock3: defineIcon(Clock03Figure, 'Clock3'),
  Cloud: defineIcon(CloudFigure, 'Cloud'),
  Code: defineIcon(CodeFigure, 'Code'),
  Columns2: defineIcon(Layout2ColumnFigure, 'Columns2'),
  Compass: defineIcon(CompassFigure, 'Compass'),
  Container: defineIcon(ContainerFigure, 'Container'),
  Copy: defineIcon(CopyFigure, 'Copy'),
  CornerDownLeft: defineIcon(CornerDownLeftFigure, 'CornerDownLeft'),
  Cpu: defineIcon(CpuFigure, 'Cpu'),
  Download: defineIcon(Download01Figure, 'Download'),
  ExternalLink: defineIcon(LinkSquare02Figure, 'ExternalLink'),
  Eye: defineIcon(ViewFigure, 'Eye'),
  PencilLine: defineIcon(PencilLineFigure, 'PencilLine'),
  Bell: defineIcon(BellFigure, 'Bell'),
  FileText: defineIcon(FileTextFigure, 'FileText'),
  Flag: defineIcon(Flag01Figure, 'Flag'),
  Folder: defineIcon(Folder01Figure, 'Folder'),
  FolderCode: defineIcon(FolderCodeFigure, 'FolderCode'),
  FolderGit2: defineIcon(FolderGit2Figure, 'FolderGit2'),
  FolderPlus: defineIcon(FolderPlusFigure, 'FolderPlus'),
  GitBranch: defineIcon(GitBranchFigure, 'GitBranch'),
  Github: defineIcon(GithubFigure, 'Github'),
  GitMerge: defineIcon(GitMergeFigure, 'GitMerge'),
  GitPullRequest: defineIcon(GitPullRequestFigure, 'GitPullRequest'),
  GitPullRequestClosed: defineIcon(GitPullRequestClosedFigure, 'GitPullRequestClosed'),
  GitPullRequestDraft: defineIcon(GitPullRequestDraftFigure, 'GitPullRequestDraft'),
  Globe: defineIcon(Globe02Figure, 'Globe'),
  Info: defineIcon(InfoFigure, 'Info'),
  Italic: defineIcon(TextItalicFigure, 'Italic'),
  KeyRound: defineIcon(KeyRoundFigure, 'KeyRound'),
  Laptop: defineIcon(LaptopFigure, 'Laptop'),
  LaptopMinimal: defineIcon(LaptopFigure, 'LaptopMinimal'),
  Layers: defineIcon(Layers01Figure, 'Layers'),
  LayoutGrid: defineIcon(DashboardSquare01Figure, 'LayoutGrid'),
  Link2: defineIcon(Link02Figure, 'Link2'),
  LoaderCircle: defineIcon(LoaderCircleFigure, 'LoaderCircle'),
  Lock: defineIcon(SquareLock01Figure, 'Lock'),
  LogOut: defineIcon(LogOutFigure, 'LogOut'),
  Mail: defineIcon(Mail01Figure, 'Mail'),
  Maximize2: defineIcon(ArrowExpand01Figure, 'Maximize2'),
  MinimizeScreen: defineIcon(MinimizeScreenFigure, 'MinimizeScreen'),
  Mic: defineIcon(Mic01Figure, 'Mic'),
  MicOff: defineIcon(MicOff01Figure, 'MicOff'),
  MessageCircleQuestion: defineIcon(MessageCircleQuestionMarkFigure, 'MessageCircleQuestion'),
  MessageSquare: defineIcon(MessageSquareFigure, 'MessageSquare'),
  MessageSquarePlus: defineIcon(MessageSquarePlusFigure, 'MessageSquarePlus'),
  MessageSquareText: defineIcon(MessageSquareTextFigure, 'MessageSquareText'),
  MessagesSquare: defineIcon(MessagesSquareFigure, 'MessagesSquare'),
  Minus: defineIcon(MinusFigure, 'Minus'),
  MinusSignCircleIcon: defineIcon(MinusSignCircleFigure, 'MinusSignCircleIcon'),
  MoreHorizontal: defineIcon(MoreHorizontalFigure, 'MoreHorizontal'),
  MousePointer2: defineIcon(Cursor02Figure, 'MousePointer2'),
  Network: defineIcon(NetworkFigure, 'Network'),
  PanelLeft: defineIcon(PanelLeftFigure, 'PanelLeft'),
  PanelRight: defineIcon(PanelRightFigure, 'PanelRight'),
  Pause: defineIcon(PauseFigure, 'Pause'),
  Play: defineIcon(PlayFigure, 'Play'),
  PlugZap: defineIcon(PlugZapFigure, 'PlugZap'),
  Paperclip: defineIcon(Attachment01Figure, 'Paperclip'),
  Plus: defineIcon(PlusFigure, 'Plus'),
  Pin: defineIcon(PinFigure, 'Pin'),
  PinOff: defineIcon(PinOffFigure, 'PinOff'),
  Puzzle: defineIcon(PuzzleFigure, 'Puzzle'),
  RadioTower: defineIcon(RadioTowerFigure, 'RadioTower'),
  RefreshCw: defineIcon(RefreshCwFigure, 'RefreshCw'),
  Reset: defineIcon(Undo03Figure, 'Reset'),
  RotateCcw: defineIcon(UndoFigure, 'RotateCcw'),
  RotateCw: defineIcon(Refresh01Figure, 'RotateCw'),
  Search: defineIcon(Search01Figure, 'Search'),
  Send: defineIcon(SendFigure, 'Send'),
  Settings2: defineIcon(Settings02Figure, 'Settings2'),
  Shield: defineIcon(Shield01Figure, 'Shield'),
  SlidersHorizontal: defineIcon(SlidersHorizontalFigure, 'SlidersHorizontal'),
  Sparkles: defineIcon(SparklesFigure, 'Sparkles'),
  Square: defineIcon(SquareFigure, 'Square'),
  Terminal: defineIcon(TerminalFigure, 'Terminal'),
  TerminalSquare: defineIcon(ComputerTerminal01Figure, 'TerminalSquare'),
  Trash2: defineIcon(Delete02Figure, 'Trash2'),
  TriangleAlert: defineIcon(Alert02Figure, 'TriangleAlert'),
  UserRound: defineIcon(UserRoundFigure, 'UserRound'),
  Users: defineIcon(UsersFigure, 'Users'),
  Workflow: defineIcon(WorkflowFigure, 'Workflow'),
  X: defineIcon(Cancel01Figure, 'X'),
  XCircle: defineIcon(CancelCircleFigure, 'XCircle'),
  XIcon: defineIcon(Cancel01Figure, 'XIcon'),
  Zap: defineIcon(ZapFigure, 'Zap'),
  FullScreen: defineIcon(FullScreenFigure, 'FullScreen'),
  Repeat: defineIcon(RepeatFigure, 'Repeat'),
  AiBrain: defineIcon(AiBrain01Figure, 'AiBrain'),
  Computer: defineIcon(ComputerFigure, 'Computer'),
  MagicWand: defineIcon(MagicWand01Figure, 'MagicWand'),
  NoteEdit: defineIcon(NoteEditFigure, 'NoteEdit'),
  PlugSocket: defineIcon(PlugSocketFigure, 'PlugSocket'),
  Robot: defineIcon(Robot01Figure, 'Robot'),
  Slack: defineIcon(SlackFigure, 'Slack'),
  SquareLock: defineIcon(SquareLock02Figure, 'SquareLock'),
  UserGroup: defineIcon(UserGroupFigure, 'UserGroup'),
} satisfies Record<string, IconComponent>

export type IconName = keyof typeof iconRegistry

export const {
  Activity,
  Bug,
  AlertCircle,
  AlertTriangle,
  Archive,
  AlarmClock,
  ArrowDown,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  ArrowUpToLine,
  Bold,
  Blocks,
  BookOpen,
  Bot,
  Box,
  Boxes,
  Phone,
  PhoneOff,
  ChartNoAxesCombined,
  Check,
  CheckCheck,
  CheckCircle2,
  ChevronDown,
  ChevronRight,
  CircleAlert,
  CircleCheck,
  CircleDashed,
  CircleHelp,
  Clipboard,
  Clock,
  Clock3,
  Cloud,
  Code,
  Columns2,
  Compass,
  Container,
  Copy,
  CornerDownLeft,
  Cpu,
  Download,
  ExternalLink,
  Eye,
  PencilLine,
  Bell,
  FileText,
  Flag,
  Folder,
  FolderCode,
  FolderGit2,
  FolderPlus,
  GitBranch,
  Github,
  GitMerge,
  GitPullRequest,
  GitPullRequestClosed,
  GitPullRequestDraft,
  Globe,
  Info,
  Italic,
  KeyRound,
  Laptop,
  LaptopMinimal,
  Layers,
  LayoutGrid,
  Link2,
  LoaderCircle,
  Lock,
  LogOut,
  Mail,
  Maximize2,
  MinimizeScreen,
  Mic,
  MicOff,
  MessageCircleQuestion,
  MessageSquare,
  MessageSquarePlus,
  MessageSquareText,
  MessagesSquare,
  Minus,
  MinusSignCircleIcon,
  MoreHorizontal,
  MousePointer2,
  Network,
  PanelLeft,
  PanelRight,
  Pause,
  Play,
  PlugZap,
  Paperclip,
  Plus,
  Pin,
  PinOff,
  Puzzle,
  RadioTower,
  RefreshCw,
  Reset,
  RotateCcw,
  RotateCw,
  Search,
  Send,
  Settings2,
  Shield,
  SlidersHorizontal,
  Sparkles,
  Square,
  Terminal,
  TerminalSquare,
  Trash2,
  TriangleAlert,
  UserRound,
  Users,
  Workflow,
  X,
  XCircle,
  XIcon,
  Zap,
  FullScreen,
  Repeat,
  AiBrain,
  Computer,
  MagicWand,
  NoteEdit,
  PlugSocket,
  Robot,
  Slack,
  SquareLock,
  UserGroup,
} = iconRegistry
