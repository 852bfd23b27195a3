/** What the lines of steps have in common. */
import type { ReactNode } from 'react'
import type { ToolCategory } from '#renderer/foundation/thread/types.ts'
import {
  ChevronRightIcon,
  FileTextIcon,
  GlobeIcon,
  type Icon,
  PencilIcon,
  PointerIcon,
  SearchIcon,
  TerminalIcon,
  ToolIcon,
} from '#renderer/kit/icons/icons.ts'
import styles from './tools.module.css'

const icons: Record<ToolCategory, Icon> = {
  read: FileTextIcon,
  search: SearchIcon,
  explore: SearchIcon,
  browse: GlobeIcon,
  write: PencilIcon,
  run: TerminalIcon,
  screen: PointerIcon,
  other: ToolIcon,
}

export function ToolCategoryIcon({ kind }: { kind: ToolCategory | null }): ReactNode {
  const Drawn = icons[kind ?? 'other']
  return <Drawn size={15} className={styles.kind} />
}

/** Turns downwards while the button that it stands in is expanded. */
export const Chevron = (): ReactNode => <ChevronRightIcon size={12} className={styles.chevron} />
