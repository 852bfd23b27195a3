/** Ways of working that a mission's workers can take on, as lists show them. */
import type { EngineProfile } from '#core/engine/profiles.ts'
import { readableId } from '#renderer/foundation/texts/names.ts'
import { ownLine, ownName } from '#renderer/foundation/texts/ownWords.ts'

export const AGENT_PROFILE_GROUPS = ['project', 'personal', 'plugin', 'other_apps', 'built_in'] as const
export type AgentProfileGroup = (typeof AGENT_PROFILE_GROUPS)[number]

export interface AgentProfile {
  id: string
  name: string
  /** One line. */
  description: string
  group: AgentProfileGroup
}

/** Also the name of its file. */
export const AGENT_PROFILE_ID_PATTERN = /^[a-z0-9][a-z0-9_-]{0,63}$/

const groups: Partial<Record<string, AgentProfileGroup>> = {
  project: 'project',
  personal: 'personal',
  config: 'personal',
  plugin: 'plugin',
  claude: 'other_apps',
  'built-in': 'built_in',
}

/** Undefined for an origin that nobody here knows. */
export const agentProfileGroupOf = (origin: string): AgentProfileGroup | undefined =>
  Object.hasOwn(groups, origin) ? groups[origin] : undefined

export function agentProfileOf({ id, display_name: name, description, origin }: EngineProfile): AgentProfile {
  const isOurs = origin === 'built-in'
  return {
    id,
    name: (isOurs && ownName('customize.profiles', id)) || name?.trim() || readableId(id),
    description: (isOurs && ownLine('customize.profiles', id)) || profileDescriptionLine(description),
    group: agentProfileGroupOf(origin) ?? 'built_in',
  }
}

const longestLine = 280

/** Its first line that says something. */
export function profileDescriptionLine(description: string | null | undefined): string {
  const lines = (description ?? '').replaceAll('\\n', '\n').split(/[\r\n]+/)
  const line = lines.map((one) => one.replace(/\s+/g, ' ').trim()).find(Boolean) ?? ''
  return line.length > longestLine ? `${line.slice(0, longestLine - 3).trimEnd()}...` : line
}

/** What a folder brings counts only where the person trusts it. */
export function filterAgentProfiles(profiles: readonly AgentProfile[], isTrusted: boolean, query = ''): AgentProfile[] {
  const wanted = query.trim().toLocaleLowerCase()
  return profiles.filter(
    ({ group, name, description, id }) =>
      (isTrusted || group !== 'project') && `${name} ${description} ${id}`.toLocaleLowerCase().includes(wanted),
  )
}

const longestBase = 52

/** `taken` has small letters only. */
export function copyProfileId(id: string, taken: ReadonlySet<string>, now = Date.now()): string {
  const kept = id.toLowerCase().replace(/[^a-z0-9_-]+/g, '-')
  const base = kept.replace(/^[^a-z0-9]+/, '').slice(0, longestBase) || 'profile'
  const copies = Array.from({ length: 99 }, (_, n) => (n ? `${base}-copy-${n + 1}` : `${base}-copy`))
  return copies.find((copy) => !taken.has(copy)) ?? `${base}-${now.toString(36).slice(-6)}`
}
