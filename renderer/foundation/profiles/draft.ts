/** A profile that is being made, and the text of its file. */
import { parse, stringify } from 'smol-toml'
import { isRecord } from '#core/records/open.ts'
import { type AgentProfile, copyProfileId } from './profiles.ts'

export interface AgentProfileDraft {
  id: string
  name: string
  description: string
  instructions: string
  baseRole?: string
  loadout?: string
  model?: string
  provider?: string
  reasoningEffort?: string
}

/**
 * Both directions go through this table, so a field added here is copied from a document and
 * written to a file.
 */
const keys = {
  baseRole: 'base_role',
  loadout: 'loadout',
  model: 'model',
  provider: 'provider',
  reasoningEffort: 'reasoning_effort',
} as const satisfies Partial<Record<keyof AgentProfileDraft, string>>
type More = keyof typeof keys

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

function readDocument(text: string | null): Record<string, unknown> {
  // No text parses as an empty document, and text that is no TOML ends as one too; the copy then
  // rests on the listed profile alone.
  try {
    return parse(text ?? '')
  } catch {
    return {}
  }
}

/** `text` is its document, where that can be read. Two older forms are understood too. */
export function agentProfileCopyDraft(
  profile: AgentProfile,
  text: string | null,
  taken: ReadonlySet<string>,
): AgentProfileDraft {
  const document = readDocument(text)
  const { instructions, persona } = document
  const role = isRecord(document.role) ? document.role : {}
  // `instructions.text` wins over `persona`, even when it is empty; `role.instructions` fills in
  // only when the result is empty.
  const own = isRecord(instructions) && typeof instructions.text === 'string' ? instructions.text : textOf(persona)
  const more = Object.entries(keys).map(([name, key]) => [name, textOf(document[key])] as [More, string])
  // `baseRole` comes after the spread so that it replaces the plain reading, with `role.name` as
  // its fallback.
  const known = { ...Object.fromEntries(more), baseRole: textOf(document.base_role) || textOf(role.name) }
  // An empty description in the document still displaces the listed one, and then
  // `role.description` gets its turn.
  const description = typeof document.description === 'string' ? document.description : profile.description
  return {
    id: copyProfileId(profile.id, taken),
    name: `${profile.name} (copy)`,
    description: description || textOf(role.description),
    instructions: own || textOf(role.instructions),
    ...Object.fromEntries(Object.entries(known).filter(([, value]) => value)),
  }
}

export function agentProfileToml(draft: AgentProfileDraft): string {
  const more = Object.entries(keys).map(([name, key]) => [key, draft[name as More]] as const)
  const fields = [['display_name', draft.name], ['description', draft.description], ...more] as const
  // Blank values are left out instead of written as empty strings, and the others are trimmed.
  const given = fields.flatMap(([key, value]) => (value?.trim() ? [[key, value.trim()] as const] : []))
  const text = draft.instructions.trim()
  // Blank instructions add no table at all, as spreading an empty string adds nothing.
  return stringify({ id: draft.id.trim(), ...Object.fromEntries(given), ...(text && { instructions: { text } }) })
}
