/** Skills by where they come from. */
import type { Read } from '#core/engine/line.ts'
import type { SkillRecord } from '#core/engine/skills.ts'
import type { EngineLines } from '#core/engine/table.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { ownLine, ownName } from '#renderer/foundation/texts/ownWords.ts'

/** In the order in which they are shown. */
export const SKILL_GROUPS = ['yours', 'plugin', 'other_apps', 'project', 'built_in'] as const
export type SkillGroup = (typeof SKILL_GROUPS)[number]

export interface Skill extends SkillRecord {
  /** Its name in words. */
  label: string
  group: SkillGroup
  /** The plugin that brings it. */
  plugin: string | null
}

export interface SkillList {
  /** Where the person's own lie. */
  directory: string
  rows: readonly Skill[]
  warnings: readonly string[]
}

/** What stands before a colon tells only whose skill it is. */
export const skillLabel = (name: string): string => humanizeIdentifier(name.slice(name.indexOf(':') + 1) || name)

export const skillInvocableByModel = ({ enabled, invocation }: SkillRecord): boolean =>
  enabled && ['model+user', 'model-only'].includes(invocation)

/** Paths of one computer can be written with either slash. */
export function isPathUnder(path: string | null | undefined, folder: string | null): boolean {
  if (!path || !folder) return false
  const start = /[/\\]$/.test(folder) ? folder : `${folder}/`
  return path.startsWith(start) || path.startsWith(start.replaceAll('/', '\\'))
}

const pluginSource = /^reviewed-plugin-snapshot:(.+)$/

export function skillGroupOf(
  { source, is_bundled, path }: SkillRecord,
  directory: string,
  workspace: string | null,
): Pick<Skill, 'group' | 'plugin'> {
  const plugin = pluginSource.exec(source)?.[1]
  if (plugin) return { group: 'plugin', plugin }
  const rules: [boolean, SkillGroup][] = [
    [is_bundled, 'built_in'],
    [isPathUnder(path, workspace), 'project'],
    [isPathUnder(path, directory), 'yours'],
  ]
  return { group: rules.find(([holds]) => holds)?.[1] ?? 'other_apps', plugin: null }
}

/** As the person reads it now: what agents are told of a skill is English, and meant for them. */
export function skillInWords(skill: Skill): Skill {
  const { name, group, label, description } = skill
  if (group !== 'built_in') return skill
  return { ...skill, label: ownName('skills', name) ?? label, description: ownLine('skills', name) ?? description }
}

export function toSkillList(answer: Read<EngineLines['GET /v1/skills']>, workspace: string | null): SkillList {
  const { directory, warnings, skills } = answer
  const rows = skills.map((skill) =>
    skillInWords({ ...skill, ...skillGroupOf(skill, directory, workspace), label: skillLabel(skill.name) }),
  )
  return { directory, warnings, rows }
}
