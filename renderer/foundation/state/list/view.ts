/** What the list of conversations shows, as the person has set it up. */
import { isRecord, parseJson } from '#core/records/open.ts'
import { distinctTexts } from './order.ts'

export const LOCAL_ENVIRONMENT = 'local'
export const CLOUD_ENVIRONMENT = 'cloud'

export interface SessionsView {
  /** What stands beside a title. */
  display: { folder: boolean; time: boolean; branch: boolean; model: boolean }
  filter: {
    /** Nothing that is older than a week. */
    recent: boolean
    automations: boolean
    plugins: boolean
    /** `LOCAL_ENVIRONMENT`, `CLOUD_ENVIRONMENT` or ids of cloud environments; none stands for all. */
    environments: readonly string[]
  }
  /** What is under way stands with the pinned ones. */
  autoPin: boolean
}

export const DEFAULT_SESSIONS_VIEW: SessionsView = {
  display: { folder: false, time: true, branch: false, model: false },
  filter: { recent: false, automations: true, plugins: true, environments: [] },
  autoPin: true,
}

/** `legacySource` is the choice of earlier versions, which knew only "this computer" and "all". */
export function parseSessionsView(text: string | null, legacySource: string | null): SessionsView {
  const parsed = parseJson(text)
  const stored = isRecord(parsed) ? parsed : {}
  const { display, filter, autoPin } = DEFAULT_SESSIONS_VIEW
  const { recent, automations, plugins } = filter
  return {
    display: flags(stored.display, display),
    filter: {
      ...flags(stored.filter, { recent, automations, plugins }),
      environments: isRecord(stored.filter)
        ? distinctTexts(stored.filter.environments)
        : legacySource === 'local'
          ? [LOCAL_ENVIRONMENT]
          : [],
    },
    autoPin: typeof stored.autoPin === 'boolean' ? stored.autoPin : autoPin,
  }
}

function flags<Name extends string>(stored: unknown, usual: Record<Name, boolean>): Record<Name, boolean> {
  const names = Object.keys(usual) as Name[]
  const flag = (name: Name) => (isRecord(stored) && typeof stored[name] === 'boolean' ? stored[name] : usual[name])
  return Object.fromEntries(names.map((name) => [name, flag(name)])) as Record<Name, boolean>
}

/** Where a conversation runs, in the words of the filter. */
export function listingEnvironment(
  environment: { id: string; providerKind: string } | null | undefined,
  knownIds: ReadonlySet<string>,
): string {
  if (!environment || environment.providerKind === 'local' || environment.id === 'local') return LOCAL_ENVIRONMENT
  return knownIds.has(environment.id) ? environment.id : CLOUD_ENVIRONMENT
}

export interface FilterFacts {
  updatedAt?: string | null
  origin?: string | null
  automation?: boolean
  environment: string
}

const weekMs = 7 * 24 * 60 * 60 * 1000

export function passesSessionsFilter(
  { updatedAt, origin, automation, environment }: FilterFacts,
  { recent, automations, plugins, environments }: SessionsView['filter'],
  now: number,
): boolean {
  const isRecent = now - Date.parse(updatedAt ?? '') <= weekMs
  const isAutomation = automation || origin === 'automation'
  return (
    (!recent || isRecent) &&
    (automations || !isAutomation) &&
    (plugins || origin !== 'plugin') &&
    (environments.length === 0 || environments.includes(environment))
  )
}

export type RowWords = Partial<Record<'title' | 'branch' | 'folder' | 'agent' | 'model', string | null>>

/** The rows in whose words every word of the query occurs. */
export function filterSessionRows<Row>(
  rows: readonly Row[],
  query: string,
  wordsOf: (row: Row) => RowWords | null | undefined,
): Row[] {
  const asked = query.trim().toLowerCase().split(/\s+/).filter(Boolean)
  if (asked.length === 0) return [...rows]
  return rows.filter((row) => {
    const { title, branch, folder, agent, model } = wordsOf(row) ?? {}
    const words = [title, branch, folder, agent, model].filter(Boolean).join(' ').toLowerCase()
    return words !== '' && asked.every((word) => words.includes(word))
  })
}
