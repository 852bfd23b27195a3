/**
 * The icons of the application: one line each, named after what they show. Add the line that you need, in order of the
 * alphabet; what nobody imports isn't shipped. Logos are elsewhere: they have colours and names of their own.
 */
import {
  AppWindow,
  Archive,
  ArrowDown,
  ArrowDownUp,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  AtSign,
  AudioLines,
  Ban,
  Bell,
  Blocks,
  BookOpen,
  Bot,
  Brain,
  Bug,
  Building2,
  CalendarClock,
  Camera,
  CaseSensitive,
  ChartColumn,
  Check,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  ChevronUp,
  ChevronsUpDown,
  Circle,
  CircleCheck,
  CircleX,
  Clipboard,
  Clock,
  Cloud,
  CodeXml,
  Columns2,
  Command,
  Copy,
  Cpu,
  Download,
  Ellipsis,
  ExternalLink,
  Eraser,
  Eye,
  EyeOff,
  File,
  FileArchive,
  FileCode,
  FileCog,
  FileImage,
  FilePlus,
  FileSpreadsheet,
  FileText,
  FlaskConical,
  Folder,
  FolderGit2,
  FolderKanban,
  FolderPlus,
  FolderSearch,
  FoldVertical,
  Gauge,
  GitBranch,
  GitCompare,
  GitFork,
  GitMerge,
  GitPullRequest,
  Globe,
  Heart,
  History,
  House,
  Info,
  Keyboard,
  KeyRound,
  Layers,
  LayoutList,
  LifeBuoy,
  Lightbulb,
  Link,
  ListChecks,
  ListFilter,
  LocateFixed,
  Lock,
  LogIn,
  Map as MapGlyph,
  Maximize,
  MessageCircleQuestionMark,
  MessageSquare,
  MessageSquareDashed,
  MessageSquarePlus,
  MessageSquareWarning,
  Mic,
  Minus,
  Monitor,
  Moon,
  MousePointer2,
  OctagonAlert,
  Palette,
  PanelLeft,
  PanelRight,
  Paperclip,
  Pause,
  Pencil,
  PenLine,
  Pilcrow,
  Pin,
  Play,
  Plug,
  Plus,
  Quote,
  Regex,
  RotateCcw,
  RotateCcwSquare,
  RotateCw,
  Rows2,
  Scale,
  ScrollText,
  Search,
  Server,
  Settings,
  Shapes,
  Shield,
  ShieldAlert,
  ShieldCheck,
  ShieldHalf,
  SlidersHorizontal,
  Smartphone,
  Sparkles,
  Square,
  SquareChevronRight,
  SquareKanban,
  SquareMousePointer,
  SquareSlash,
  Sun,
  Tablet,
  Target,
  Terminal,
  TextWrap,
  Trash2,
  TriangleAlert,
  Undo2,
  UnfoldHorizontal,
  UnfoldVertical,
  Unplug,
  User,
  UserSearch,
  Users,
  Volume2,
  WholeWord,
  Wrench,
  X,
  Zap,
} from 'lucide-react'
import { icon } from './icon.tsx'

export type { Icon, IconProps } from './icon.tsx'

/**
 * The mark before each call tells the bundler that the call has no side effects, so a constant
 * that nobody imports can be dropped together with its glyph. Without it the bundler may have to
 * keep the call, since it would run as the module loads. A new line needs the mark too.
 */
export const AddCommentIcon = /* @__PURE__ */ icon(MessageSquarePlus)
export const AgentIcon = /* @__PURE__ */ icon(Bot)
/**
 * A pen that draws a line. The plain pencil is `PencilIcon`, so the two can stand side by side
 * without being taken for each other.
 */
export const AnnotateIcon = /* @__PURE__ */ icon(PenLine)
export const AppWindowIcon = /* @__PURE__ */ icon(AppWindow)
export const ArchiveIcon = /* @__PURE__ */ icon(Archive)
export const ArrowDownIcon = /* @__PURE__ */ icon(ArrowDown)
/**
 * `onward` is set for the arrows and chevrons that point left or right. Those that point up or
 * down are made without it, so a new horizontal arrow should follow its neighbours here and not
 * `ArrowUpIcon`.
 */
export const ArrowLeftIcon = /* @__PURE__ */ icon(ArrowLeft, { onward: true })
export const ArrowRightIcon = /* @__PURE__ */ icon(ArrowRight, { onward: true })
export const ArrowUpIcon = /* @__PURE__ */ icon(ArrowUp)
export const ArtifactsIcon = /* @__PURE__ */ icon(Shapes)
export const AttachIcon = /* @__PURE__ */ icon(Paperclip)
export const BellIcon = /* @__PURE__ */ icon(Bell)
export const BlockedIcon = /* @__PURE__ */ icon(Ban)
export const BookIcon = /* @__PURE__ */ icon(BookOpen)
/**
 * The merge glyph of git, exported by what the action does. The other git glyphs are spread over
 * the alphabet in the same way: `ForkIcon`, `PullRequestIcon` and `RepositoryIcon` are named
 * without the prefix, `GitBranchIcon` and `GitCompareIcon` with it.
 */
export const BringBackIcon = /* @__PURE__ */ icon(GitMerge)
export const BugIcon = /* @__PURE__ */ icon(Bug)
export const CameraIcon = /* @__PURE__ */ icon(Camera)
/**
 * Case as in upper and lower case: the glyph shows letters. It goes with `WholeWordIcon` and
 * `RegexIcon`, whose glyphs are about matching text as well.
 */
export const CaseIcon = /* @__PURE__ */ icon(CaseSensitive)
export const CautionIcon = /* @__PURE__ */ icon(OctagonAlert)
export const ChartIcon = /* @__PURE__ */ icon(ChartColumn)
/**
 * The plain speech bubble. Its variants are exported under other names: `AddCommentIcon` has a
 * plus, `PendingCommentIcon` a dashed outline and `ImportantIcon` a warning mark, while
 * `QuestionIcon` takes the round bubble.
 */
export const ChatIcon = /* @__PURE__ */ icon(MessageSquare)
/**
 * The bare tick. `SuccessIcon` is the tick within a circle, so swapping one for the other changes
 * the outline and not just the name.
 */
export const CheckIcon = /* @__PURE__ */ icon(Check)
/**
 * `BreadcrumbItem` puts this one behind the label of a crumb that has a menu, and passes a size
 * and a class, so both props have to keep working.
 */
export const ChevronDownIcon = /* @__PURE__ */ icon(ChevronDown)
export const ChevronLeftIcon = /* @__PURE__ */ icon(ChevronLeft, { onward: true })
/**
 * `SectionHeading` draws this one before the title of a section that folds, at size 14 and with a
 * class of its own.
 */
export const ChevronRightIcon = /* @__PURE__ */ icon(ChevronRight, { onward: true })
export const ChevronUpIcon = /* @__PURE__ */ icon(ChevronUp)
export const ChevronsUpDownIcon = /* @__PURE__ */ icon(ChevronsUpDown)
export const CircleIcon = /* @__PURE__ */ icon(Circle)
export const ClipboardIcon = /* @__PURE__ */ icon(Clipboard)
export const ClockIcon = /* @__PURE__ */ icon(Clock)
/**
 * The bare cross, for closing. `ErrorIcon` is the cross within a circle, the counterpart of
 * `SuccessIcon`.
 */
export const CloseIcon = /* @__PURE__ */ icon(X)
export const CloudIcon = /* @__PURE__ */ icon(Cloud)
export const CommandIcon = /* @__PURE__ */ icon(Command)
export const ConnectorIcon = /* @__PURE__ */ icon(Plug)
/**
 * A prompt within a square. `TerminalIcon` is the prompt without the frame, so the two stay
 * distinct where both are on show.
 */
export const ConsoleIcon = /* @__PURE__ */ icon(SquareChevronRight)
export const CopyIcon = /* @__PURE__ */ icon(Copy)
export const DomainsIcon = /* @__PURE__ */ icon(LogIn)
export const CustomizeIcon = /* @__PURE__ */ icon(SlidersHorizontal)
export const DevToolsIcon = /* @__PURE__ */ icon(CodeXml)
export const DownloadIcon = /* @__PURE__ */ icon(Download)
export const EnvironmentsIcon = /* @__PURE__ */ icon(Server)
export const ErrorIcon = /* @__PURE__ */ icon(CircleX)
export const ExternalLinkIcon = /* @__PURE__ */ icon(ExternalLink)
export const EraserIcon = /* @__PURE__ */ icon(Eraser)
export const EyeIcon = /* @__PURE__ */ icon(Eye)
export const EyeOffIcon = /* @__PURE__ */ icon(EyeOff)
/**
 * Within this module the imported `File` hides the browser's global class of the same name. The
 * exported constants all end in `Icon`, so whoever imports them keeps the global.
 */
export const FileIcon = /* @__PURE__ */ icon(File)
export const FileArchiveIcon = /* @__PURE__ */ icon(FileArchive)
export const FileCodeIcon = /* @__PURE__ */ icon(FileCode)
export const FileCogIcon = /* @__PURE__ */ icon(FileCog)
export const FileImageIcon = /* @__PURE__ */ icon(FileImage)
export const FilePlusIcon = /* @__PURE__ */ icon(FilePlus)
export const FileSpreadsheetIcon = /* @__PURE__ */ icon(FileSpreadsheet)
export const FileTextIcon = /* @__PURE__ */ icon(FileText)
/**
 * Draws the list that narrows, not a funnel. `SortIcon`, which often stands next to such a
 * control, is the pair of opposite arrows.
 */
export const FilterIcon = /* @__PURE__ */ icon(ListFilter)
export const FlaskIcon = /* @__PURE__ */ icon(FlaskConical)
/**
 * Folds vertically, and `UnfoldIcon` is its opposite on the same axis. `WidenIcon` takes the
 * horizontal glyph, so it isn't a third member of this pair.
 */
export const FoldIcon = /* @__PURE__ */ icon(FoldVertical)
export const FolderIcon = /* @__PURE__ */ icon(Folder)
export const FolderPlusIcon = /* @__PURE__ */ icon(FolderPlus)
export const FolderSearchIcon = /* @__PURE__ */ icon(FolderSearch)
export const ForkIcon = /* @__PURE__ */ icon(GitFork)
export const GitBranchIcon = /* @__PURE__ */ icon(GitBranch)
export const GitCompareIcon = /* @__PURE__ */ icon(GitCompare)
export const GlobeIcon = /* @__PURE__ */ icon(Globe)
export const GoalIcon = /* @__PURE__ */ icon(Target)
export const HeartIcon = /* @__PURE__ */ icon(Heart)
export const HomeIcon = /* @__PURE__ */ icon(House)
/**
 * A bolt of lightning: the glyph is called `Zap`, and there is no hook in the drawing.
 */
export const HookIcon = /* @__PURE__ */ icon(Zap)
export const ImportantIcon = /* @__PURE__ */ icon(MessageSquareWarning)
export const InfoIcon = /* @__PURE__ */ icon(Info)
export const KeyboardIcon = /* @__PURE__ */ icon(Keyboard)
/**
 * `KeyRound` is a key for a lock. A key that one types is found under `KeyboardIcon`, just above.
 */
export const KeyIcon = /* @__PURE__ */ icon(KeyRound)
/**
 * Shares its glyph with `SetAsideIcon`. Both are separate constants, so either can get another
 * drawing without changing the places that use the other.
 */
export const LayersIcon = /* @__PURE__ */ icon(Layers)
export const LightbulbIcon = /* @__PURE__ */ icon(Lightbulb)
export const LinkIcon = /* @__PURE__ */ icon(Link)
/**
 * Shares its glyph with `TasksIcon`: this name says what is drawn, that one what it stands for.
 * Import the one whose meaning fits, so that a later change of glyph reaches the right places.
 */
export const ListChecksIcon = /* @__PURE__ */ icon(ListChecks)
export const LocateIcon = /* @__PURE__ */ icon(LocateFixed)
/**
 * A scroll with text, for a log. The glyph `LogIn` differs from this name by little more than a
 * letter, so check which of them an import offers.
 */
export const LogIcon = /* @__PURE__ */ icon(ScrollText)
export const LockIcon = /* @__PURE__ */ icon(Lock)
/**
 * The glyph is imported as `MapGlyph`, because a plain `Map` would hide JavaScript's own `Map`
 * throughout this module.
 */
export const MapIcon = /* @__PURE__ */ icon(MapGlyph)
export const MaximizeIcon = /* @__PURE__ */ icon(Maximize)
export const MemoryIcon = /* @__PURE__ */ icon(Brain)
export const MentionIcon = /* @__PURE__ */ icon(AtSign)
export const MicrophoneIcon = /* @__PURE__ */ icon(Mic)
export const MinusIcon = /* @__PURE__ */ icon(Minus)
export const ModelsIcon = /* @__PURE__ */ icon(Cpu)
export const MonitorIcon = /* @__PURE__ */ icon(Monitor)
export const MoonIcon = /* @__PURE__ */ icon(Moon)
export const MoreIcon = /* @__PURE__ */ icon(Ellipsis)
export const OrganizationIcon = /* @__PURE__ */ icon(Building2)
export const OverviewIcon = /* @__PURE__ */ icon(LayoutList)
export const PaletteIcon = /* @__PURE__ */ icon(Palette)
export const PanelLeftIcon = /* @__PURE__ */ icon(PanelLeft, { onward: true })
export const PanelRightIcon = /* @__PURE__ */ icon(PanelRight)
export const PauseIcon = /* @__PURE__ */ icon(Pause)
export const PencilIcon = /* @__PURE__ */ icon(Pencil)
export const PeopleIcon = /* @__PURE__ */ icon(Users)
export const PersonIcon = /* @__PURE__ */ icon(User)
export const PersonSearchIcon = /* @__PURE__ */ icon(UserSearch)
export const PickElementIcon = /* @__PURE__ */ icon(SquareMousePointer)
export const PinIcon = /* @__PURE__ */ icon(Pin)
export const PlayIcon = /* @__PURE__ */ icon(Play)
export const PluginsIcon = /* @__PURE__ */ icon(Blocks)
export const PlusIcon = /* @__PURE__ */ icon(Plus)
export const PoliciesIcon = /* @__PURE__ */ icon(Scale)
export const ProjectsIcon = /* @__PURE__ */ icon(FolderKanban)
export const PointerIcon = /* @__PURE__ */ icon(MousePointer2)
export const PullRequestIcon = /* @__PURE__ */ icon(GitPullRequest)
export const PendingCommentIcon = /* @__PURE__ */ icon(MessageSquareDashed)
export const QuestionIcon = /* @__PURE__ */ icon(MessageCircleQuestionMark)
export const QuoteIcon = /* @__PURE__ */ icon(Quote)
export const ReadAloudIcon = /* @__PURE__ */ icon(Volume2)
/**
 * Turns clockwise, while `RetryIcon` turns counterclockwise. `RotateIcon` is the square that
 * turns, and `RewindIcon` is the clock with an arrow: four drawings that are easily confused at
 * small sizes.
 */
export const RefreshIcon = /* @__PURE__ */ icon(RotateCw)
export const RegexIcon = /* @__PURE__ */ icon(Regex)
export const RepositoryIcon = /* @__PURE__ */ icon(FolderGit2)
export const RescueIcon = /* @__PURE__ */ icon(LifeBuoy)
export const RetryIcon = /* @__PURE__ */ icon(RotateCcw)
export const RewindIcon = /* @__PURE__ */ icon(History)
export const RotateIcon = /* @__PURE__ */ icon(RotateCcwSquare)
export const RoutinesIcon = /* @__PURE__ */ icon(CalendarClock)
export const SearchIcon = /* @__PURE__ */ icon(Search)
export const SettingsIcon = /* @__PURE__ */ icon(Settings)
export const SetAsideIcon = /* @__PURE__ */ icon(Layers)
export const ShieldAlertIcon = /* @__PURE__ */ icon(ShieldAlert)
export const ShieldCheckIcon = /* @__PURE__ */ icon(ShieldCheck)
export const ShieldHalfIcon = /* @__PURE__ */ icon(ShieldHalf)
export const ShieldIcon = /* @__PURE__ */ icon(Shield)
/**
 * Two columns, and `UnifiedIcon` has two rows: the pair differs only in how the same box is
 * divided.
 */
export const SideBySideIcon = /* @__PURE__ */ icon(Columns2)
export const SkillIcon = /* @__PURE__ */ icon(Sparkles)
export const SlashIcon = /* @__PURE__ */ icon(SquareSlash)
export const SmartphoneIcon = /* @__PURE__ */ icon(Smartphone)
export const SortIcon = /* @__PURE__ */ icon(ArrowDownUp)
/**
 * A plain square, as on a player, and so the partner of `PlayIcon` and `PauseIcon`. `BlockedIcon`
 * is the crossed circle.
 */
export const StopIcon = /* @__PURE__ */ icon(Square)
export const SuccessIcon = /* @__PURE__ */ icon(CircleCheck)
export const SunIcon = /* @__PURE__ */ icon(Sun)
export const TabletIcon = /* @__PURE__ */ icon(Tablet)
export const TasksIcon = /* @__PURE__ */ icon(ListChecks)
export const TerminalIcon = /* @__PURE__ */ icon(Terminal)
export const ToolIcon = /* @__PURE__ */ icon(Wrench)
/**
 * The number at the end of some glyph names, as here or in `Undo2` and `Building2`, stays on the
 * side of the import. No exported name carries one, so another variant can be chosen without
 * touching the users.
 */
export const TrashIcon = /* @__PURE__ */ icon(Trash2)
export const UndoIcon = /* @__PURE__ */ icon(Undo2)
export const UnfoldIcon = /* @__PURE__ */ icon(UnfoldVertical)
export const UnifiedIcon = /* @__PURE__ */ icon(Rows2)
export const UnplugIcon = /* @__PURE__ */ icon(Unplug)
export const UsageIcon = /* @__PURE__ */ icon(Gauge)
export const VoiceIcon = /* @__PURE__ */ icon(AudioLines)
/**
 * The triangle. `CautionIcon` is the octagon and `InfoIcon` the circled letter, so the outline
 * alone tells them apart, even without colour.
 */
export const WarningIcon = /* @__PURE__ */ icon(TriangleAlert)
export const WhitespaceIcon = /* @__PURE__ */ icon(Pilcrow)
export const WholeWordIcon = /* @__PURE__ */ icon(WholeWord)
export const WidenIcon = /* @__PURE__ */ icon(UnfoldHorizontal)
export const WorkIcon = /* @__PURE__ */ icon(SquareKanban)
export const WrapTextIcon = /* @__PURE__ */ icon(TextWrap)
