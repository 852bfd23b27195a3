/** From the rows that pass the filters to the sections on the screen, and how much of each shows. */
import { worktreeRepoRoot } from '#core/records/worktrees.ts'
import {
  groupRowsByStatus,
  isBusyState,
  type SessionGrouping,
  type StatusGroup,
  statusGroupKey,
} from '#renderer/foundation/state/list/groups.ts'
import { type SessionSort, sortSessionRows, splitPinnedRows } from '#renderer/foundation/state/list/order.ts'
import { LOCAL_ENVIRONMENT } from '#renderer/foundation/state/list/view.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { Named } from '#renderer/sidebar/slots.ts'
import {
  groupRowsByEnvironment,
  groupRowsByFolder,
  groupRowsByProject,
  isFolderSection,
  nestChildRows,
  type SessionSection,
  TEMPORARY_SECTION,
} from './grouping.ts'
import type { ShutSections } from './preferences.ts'
import { isUnderWay, type Session } from './session.ts'

export type Section = SessionSection<Session>

/**
 * All that decides the arrangement besides the rows themselves, so that the same rows and the same
 * values give the same sections.
 */
export interface Arrangement {
  grouping: SessionGrouping
  sort: SessionSort
  customOrder: readonly string[]
  pinned: ReadonlySet<string>
  autoPin: boolean
  activeId: string | null
  windowFolder: string | null
  scratchFolder: string | null
  projectOf(folder: string | null): Named | null
  environments: readonly Named[]
}

/**
 * A key without a name, such as that of an environment since removed, gets the general word, so
 * that its heading is never blank.
 */
export function environmentLabel(key: string, environments: readonly Named[]): string {
  if (key === LOCAL_ENVIRONMENT) return translate('settings.row.this_computer')
  return environments.find(({ id }) => id === key)?.name ?? translate('settings.page.environments')
}

function byStatus(rows: Session[], activeId: string | null): Section[] {
  const keyOf = ({ id, state }: Session): StatusGroup => {
    // In the archive a session has no state, and it counts as resting.
    const key = statusGroupKey(state?.state ?? 'resting')
    // How it ended is before the person's eyes.
    return id === activeId && (key === 'status:ready' || key === 'status:blocked') ? 'status:idle' : key
  }
  return groupRowsByStatus(rows, keyOf, {
    'status:needs_you': translate('state.needs_you'),
    'status:in_progress': translate('sessions.in_progress'),
    'status:blocked': translate('state.blocked'),
    'status:ready': translate('state.ready'),
    'status:idle': translate('sessions.idle'),
  })
}

function group(rows: Session[], how: Arrangement): Section[] {
  // The empty label means that there is no heading, and a section without one can't be shut.
  const all = [{ key: 'all', label: '', rows }]
  switch (how.grouping) {
    case 'none':
      return all
    case 'status':
      return byStatus(rows, how.activeId)
    case 'repo': {
      const folders = groupRowsByFolder(rows, how.windowFolder, how.scratchFolder)
      // With no folder to tell apart there is no use for headings, so the rows come as one plain
      // list.
      return folders.length > 0 ? folders : all
    }
    case 'project':
      return groupRowsByProject(rows, ({ folder }) => how.projectOf(folder))
    case 'environment': {
      const labelOf = (key: string) => environmentLabel(key, how.environments)
      return groupRowsByEnvironment(rows, ({ environment }) => environment, labelOf)
    }
  }
}

/**
 * Sorting comes first, and the later steps work on the sorted rows. Pinned ones are then taken out
 * before the grouping, so that none shows twice, and parents and children are brought together
 * last, within each section.
 */
export function arrangeSections(visible: readonly Session[], how: Arrangement) {
  const sorted = sortSessionRows(visible, how.sort, (session) => session, how.customOrder)
  // By status, what is at work has its own section already.
  const autoPin = how.autoPin && how.grouping !== 'status'
  const { pinned, rest } = splitPinnedRows(sorted, how.pinned, ({ state }) => isUnderWay(state?.state), autoPin)
  // Shared conversations aren't grouped with the others but get a section at the end. One that is
  // pinned has already left the rest and stands among the pinned.
  const own = rest.filter(({ local }) => local)
  const depths = new Map<string, number>()
  // Empty sections are dropped before the nesting. That fills the depths as it goes, so they are
  // complete only once the whole chain has run. A child whose parent is in another section isn't
  // nested under it, as only the section's own rows are looked at.
  const sections: Section[] = [
    { key: 'pinned', label: translate('nav.pinned'), rows: pinned },
    ...group(own, how),
    { key: 'groups', label: translate('nav.groups'), rows: rest.filter(({ local }) => !local) },
  ]
    .filter(({ rows }) => rows.length > 0)
    .map((section) => ({ ...section, rows: nestChildRows(section.rows, ({ summary }) => summary?.parent, depths) }))
  return { sections, depths }
}

/** Of many folders only those are open at first that have something to do with the moment. */
export function isSectionShut(
  { key, label, rows }: Section,
  all: readonly Section[],
  chosen: ShutSections,
  { activeId, windowFolder }: Pick<Arrangement, 'activeId' | 'windowFolder'>,
): boolean {
  // Without a heading there would be nothing to click to open it again.
  if (!label) return false
  // A choice to keep it open is stored as false, so it is the presence of the key that counts, not
  // its value.
  if (Object.hasOwn(chosen, key)) return chosen[key]!
  // A folder is kept open by the open conversation, by one at work, or by a failure that still
  // counts.
  const matters = ({ id, state, failed }: Session) => id === activeId || isBusyState(state?.state ?? 'resting', failed)
  if (!isFolderSection(key) || rows.some(matters)) return false
  if (key === TEMPORARY_SECTION) return true
  // Temporary folders don't count towards the number, nor can they be the first.
  const folders = all.filter((section) => isFolderSection(section.key) && section.key !== TEMPORARY_SECTION)
  // Up to two folders all start open. With /a, /b, /c and /d, and the window in a worktree of /c,
  // only /b and /d start shut: the worktree is traced to its repository, since that is what the
  // section's key names.
  return folders.length > 2 && key !== folders[0]?.key && key !== `folder:${worktreeRepoRoot(windowFolder)}`
}

/** How many rows a section shows until the person asks for all. */
export const capOf = ({ key }: Section): number => (key === 'groups' ? 5 : 6)
