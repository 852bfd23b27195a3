/*
 * Sorts a path into a kind with `fileKind` and looks the kind up in a table of icon components.
 */
import { type FileKind, fileKind } from '#renderer/foundation/state/list/fileKinds.ts'
import {
  FileArchiveIcon,
  FileCodeIcon,
  FileCogIcon,
  FileIcon,
  FileImageIcon,
  FileSpreadsheetIcon,
  FileTextIcon,
} from '#renderer/kit/icons/icons.ts'

/**
 * `Record` demands an entry for each `FileKind`, so a new kind fails type checking here.
 */
const icons: Record<FileKind, typeof FileIcon> = {
  code: FileCodeIcon,
  image: FileImageIcon,
  configuration: FileCogIcon,
  data: FileSpreadsheetIcon,
  archive: FileArchiveIcon,
  document: FileTextIcon,
  file: FileIcon,
}

/** What lists of files draw before a name. */
export const fileKindIcon = (path: string): typeof FileIcon => icons[fileKind(path)]
