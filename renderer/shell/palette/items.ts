/** What the palette lists. `value` is an item's own name among all. */
import type { ReactNode } from 'react'
import type { ExecutorInfo } from '#renderer/foundation/state/summaries/executor.ts'
import type { Action, ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'

interface Named {
  value: string
  label: string
}

export interface ActionItem extends Named {
  kind: 'action'
  /** The label in English, by which it is found in every language. */
  english: string
  action: Action
  /** Null: the palette asks which conversation is meant. */
  target: ActionTarget | null
  /** Why it can't be done now. */
  reason: string | null
}

export interface ConversationItem extends Named {
  kind: 'conversation'
  id: string
  /** The window doesn't list it: a search, or the Engine's list, has found it. */
  found: boolean
  archived: boolean
  seat: ExecutorInfo | null
  modelLabel: string | null
  place: string | null
  branch: string | null
  needsYou: boolean
  /** What it waits for. */
  needDetail: string | null
}

export interface FileItem extends Named {
  kind: 'file'
  /** From the folder, with "/". */
  path: string
  dir: string
}

/** Something of another part of the window, that says itself how it looks and what it leads to. */
export interface ThingItem extends Named {
  kind: 'thing'
  english?: string
  /** The second line. */
  detail?: string | null
  /** What it is, in a word. */
  badge: string
  terms: readonly string[]
  mark: ReactNode
  /** Data attributes of its row. */
  marks: Readonly<Record<`data-${string}`, string>>
  run(context: CommandContext): unknown
}

/** Shows more of what was found; a `limit` of null: as many show as can be had. */
export interface MoreItem extends Named {
  kind: 'more'
  limit: number | null
}

export type PaletteItem = ActionItem | ConversationItem | FileItem | ThingItem | MoreItem

export interface PaletteSection {
  value: string
  /** Without: no heading. */
  label?: string
  items: readonly PaletteItem[]
}
