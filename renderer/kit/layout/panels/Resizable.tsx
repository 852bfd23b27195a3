/** Panels that share a room; the person moves the border between them, also with the arrow keys. */
import type { ReactNode } from 'react'
import { Group, type GroupProps, Panel, type PanelProps, Separator, type SeparatorProps } from 'react-resizable-panels'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import styles from './resizable.module.css'

export const ResizableGroup = ({ className, ...props }: GroupProps): ReactNode => (
  <Group {...props} className={joinClasses(styles.group, className)} />
)

export const ResizablePanel = ({ className, ...props }: PanelProps): ReactNode => (
  <Panel {...props} className={joinClasses(styles.panel, className)} />
)

export interface ResizeHandleProps extends SeparatorProps {
  /** What it moves. */
  label: string
}

export const ResizeHandle = ({ label, className, ...props }: ResizeHandleProps): ReactNode => (
  <Separator {...props} aria-label={label} className={joinClasses(styles.handle, className)} />
)
