/** The hooks of the page's list, by where they come from. */
import type { EngineHooks } from '#core/engine/hooks.ts'
import { type HookEntry, hookMatcherText } from './hooksFile.ts'

/**
 * The order here is the order of the groups on the page.
 */
export const HOOK_GROUPS = ['global', 'project', 'plugin'] as const
export type HookGroup = (typeof HOOK_GROUPS)[number]

export interface HookRow extends Omit<HookEntry, 'at'> {
  key: string
  /** It stands in the folder's file, and can be changed. */
  entry: HookEntry | null
}

export type HookGroups = Readonly<Record<HookGroup, readonly HookRow[]>>

export function groupHooks({ hooks }: EngineHooks, entries: readonly HookEntry[]): HookGroups {
  const groups: Record<HookGroup, HookRow[]> = { global: [], project: [], plugin: [] }
  // The index counts through the Engine's whole list, skipped hooks included, so keys stay unique
  // across groups.
  for (const [at, hook] of hooks.entries()) {
    // A source that isn't known falls under global, so that its hook is still shown.
    const group = HOOK_GROUPS.find((name) => name === hook.source) ?? 'global'
    // The file's own rows stand for them.
    if (group === 'project' && entries.length > 0) continue
    const { name, event, command, background, timeout_secs } = hook
    const shown = { name: name?.trim() ?? '', event, command, background, timeout_secs }
    groups[group].push({ ...shown, key: `${group} ${at}`, matcher: hookMatcherText(hook), entry: null })
  }
  // The prefix file keeps these keys apart from the Engine's, such as project 0. The entry goes
  // along whole, since its at is needed to change the hook.
  for (const entry of entries) groups.project.push({ ...entry, key: `file ${entry.at}`, entry })
  return groups
}

export function siftHooks(groups: HookGroups, search: string, only: HookGroup | 'all'): [HookGroup, HookRow[]][] {
  const query = search.trim().toLowerCase()
  return HOOK_GROUPS.filter((group) => only === 'all' || only === group).flatMap((group): [HookGroup, HookRow[]][] => {
    // The group's name is searched too, so plugin finds that whole group. An empty query is part
    // of any text and keeps all rows.
    const rows = groups[group].filter(({ name, event, matcher, command }) =>
      [name, event, matcher, command, group].join(' ').toLowerCase().includes(query),
    )
    // A group without a match is dropped along with its heading.
    return rows.length > 0 ? [[group, rows]] : []
  })
}
