/** How the list of conversations falls into sections, and how much of a section shows. */
import type { VuzezStateName } from '#renderer/foundation/thread/types.ts'

export const SESSION_GROUPINGS = ['project', 'repo', 'environment', 'status', 'none'] as const
export type SessionGrouping = (typeof SESSION_GROUPINGS)[number]

/** Words of earlier versions for what is now one of the five. */
const olderGroupings: Readonly<Record<string, SessionGrouping>> = { folder: 'repo', day: 'status', agent: 'status' }

export function normalizeSessionGrouping(text: string | null): SessionGrouping {
  if (text !== null && Object.hasOwn(olderGroupings, text)) return olderGroupings[text]!
  return SESSION_GROUPINGS.find((grouping) => grouping === text) ?? 'status'
}

export const STATUS_GROUPS = [
  'status:needs_you',
  'status:in_progress',
  'status:blocked',
  'status:ready',
  'status:idle',
] as const
export type StatusGroup = (typeof STATUS_GROUPS)[number]

/** Work is under way, or waits for the person. `force` is for who knows it from elsewhere. */
export const isBusyState = (state: VuzezStateName, force = false): boolean =>
  force || ['running', 'stopping', 'needs_you', 'blocked'].includes(state)

export function statusGroupKey(state: VuzezStateName): StatusGroup {
  if (state === 'needs_you' || state === 'blocked' || state === 'ready') return `status:${state}`
  return isBusyState(state) ? 'status:in_progress' : 'status:idle'
}

export interface StatusSection<Row> {
  key: StatusGroup
  label: string
  rows: Row[]
}

/** A lone conversation at rest needs no heading over it. */
export function groupRowsByStatus<Row>(
  rows: readonly Row[],
  keyOf: (row: Row) => StatusGroup,
  labels: Readonly<Record<StatusGroup, string>>,
): StatusSection<Row>[] {
  const sections = STATUS_GROUPS.map((key) => ({
    key,
    label: labels[key],
    rows: rows.filter((row) => keyOf(row) === key),
  })).filter((section) => section.rows.length > 0)
  const [first] = sections
  const isLoneRest = sections.length === 1 && first?.key === 'status:idle' && first.rows.length === 1
  return isLoneRest ? [{ ...first, label: '' }] : sections
}

export interface Fold {
  /** Closed: only the open conversation still shows. */
  shut: boolean
  /** The person asked to see them all. */
  unfolded: boolean
  /** How many show at first. */
  cap: number
  activeId: string | null
  /** Being renamed or asked about: it shows like the open one. */
  inUse?: string | null
}

/** The open conversation always shows, wherever it stands. */
export function foldRows<Row extends { id: string }>(rows: readonly Row[], fold: Fold) {
  const { shut, unfolded, cap, activeId, inUse } = fold
  const canToggle = rows.length > cap
  const isWhole = !shut && (unfolded || !canToggle)
  const first = shut ? 0 : cap
  const shown = isWhole ? [...rows] : rows.filter(({ id }, at) => at < first || id === activeId || id === inUse)
  return { shown, hiddenCount: rows.length - shown.length, canToggle }
}

/** Names that stand for several things, so that they need something beside them. */
export function duplicateKeys<Item>(items: Iterable<Item>, keyOf: (item: Item) => string): Set<string> {
  const first = new Map<string, Item>()
  const shared = new Set<string>()
  for (const item of items) {
    const key = keyOf(item)
    if (!first.has(key)) first.set(key, item)
    else if (first.get(key) !== item) shared.add(key)
  }
  return shared
}

export interface SessionKeysPlace {
  /** The press was made by the program, for the list. */
  synthetic: boolean
  sidebarShown: boolean
  /** The sidebar lies over the page, or something over it. */
  overlay: boolean
  centerCovered: boolean
  rowFocused: boolean
}

/** Whether a key of the list means the list, and not what lies over the conversation. */
export const sessionKeysApply = ({ synthetic, sidebarShown, overlay, centerCovered, rowFocused }: SessionKeysPlace) =>
  synthetic || (sidebarShown && !overlay && (rowFocused || !centerCovered))
