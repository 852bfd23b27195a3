/**
 * The icons of the application: one line each, named after what they show. Add the line that you need, in order of the
 * alphabet; what nobody imports isn't shipped. Logos are elsewhere: they have colours and names of their own.
 */
import {
  Archive,
  ArrowDown,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  Ban,
  Check,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  ChevronsUpDown,
  ChevronUp,
  CircleCheck,
  CircleX,
  Copy,
  Download,
  Ellipsis,
  ExternalLink,
  File,
  Folder,
  GitBranch,
  Info,
  Link,
  Lock,
  Minus,
  Pencil,
  Plus,
  RotateCcw,
  Search,
  Settings,
  Trash2,
  TriangleAlert,
  X,
} from 'lucide-react'
import { icon } from './icon.tsx'

export type { Icon, IconProps } from './icon.tsx'

export const ArchiveIcon = /* @__PURE__ */ icon(Archive)
export const ArrowDownIcon = /* @__PURE__ */ icon(ArrowDown)
export const ArrowLeftIcon = /* @__PURE__ */ icon(ArrowLeft, { onward: true })
export const ArrowRightIcon = /* @__PURE__ */ icon(ArrowRight, { onward: true })
export const ArrowUpIcon = /* @__PURE__ */ icon(ArrowUp)
export const BlockedIcon = /* @__PURE__ */ icon(Ban)
export const CheckIcon = /* @__PURE__ */ icon(Check)
export const ChevronDownIcon = /* @__PURE__ */ icon(ChevronDown)
export const ChevronLeftIcon = /* @__PURE__ */ icon(ChevronLeft, { onward: true })
export const ChevronRightIcon = /* @__PURE__ */ icon(ChevronRight, { onward: true })
export const ChevronUpIcon = /* @__PURE__ */ icon(ChevronUp)
export const ChevronsUpDownIcon = /* @__PURE__ */ icon(ChevronsUpDown)
export const CloseIcon = /* @__PURE__ */ icon(X)
export const CopyIcon = /* @__PURE__ */ icon(Copy)
export const DownloadIcon = /* @__PURE__ */ icon(Download)
export const ErrorIcon = /* @__PURE__ */ icon(CircleX)
export const ExternalLinkIcon = /* @__PURE__ */ icon(ExternalLink)
export const FileIcon = /* @__PURE__ */ icon(File)
export const FolderIcon = /* @__PURE__ */ icon(Folder)
export const GitBranchIcon = /* @__PURE__ */ icon(GitBranch)
export const InfoIcon = /* @__PURE__ */ icon(Info)
export const LinkIcon = /* @__PURE__ */ icon(Link)
export const LockIcon = /* @__PURE__ */ icon(Lock)
export const MinusIcon = /* @__PURE__ */ icon(Minus)
export const MoreIcon = /* @__PURE__ */ icon(Ellipsis)
export const PencilIcon = /* @__PURE__ */ icon(Pencil)
export const PlusIcon = /* @__PURE__ */ icon(Plus)
export const RetryIcon = /* @__PURE__ */ icon(RotateCcw)
export const SearchIcon = /* @__PURE__ */ icon(Search)
export const SettingsIcon = /* @__PURE__ */ icon(Settings)
export const SuccessIcon = /* @__PURE__ */ icon(CircleCheck)
export const TrashIcon = /* @__PURE__ */ icon(Trash2)
export const WarningIcon = /* @__PURE__ */ icon(TriangleAlert)
