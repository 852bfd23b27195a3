/**
 * A Vuzez to share: its name, purpose, colour, soul and what it likes to work with. Whatever a stranger wrote into one
 * comes out clean and short.
 */
import { redactSecretsUpper } from '#core/secrets/redact.ts'

const colorways = ['scout', 'patch', 'violet', 'amber'] as const
export type VuzezColorway = (typeof colorways)[number]

export interface VuzezTemplate {
  version: 1
  name: string
  purpose: string
  color: VuzezColorway
  /** The same text as `instructions`: some readers know it by one name, some by the other. */
  soul?: string
  instructions?: string
  suggestedModel?: string
  skills?: string[]
  connectors?: string[]
  agent?: string
  triggers?: string[]
  authorHandle?: string
  createdAt?: string
}

/** What is read of a record; the platform has other names for some fields. */
type Fields = Partial<Record<keyof VuzezTemplate | 'about' | 'colorway' | 'appearance' | 'suggestedRoutines', unknown>>

export function normalizeVuzezTemplate(given: Fields): VuzezTemplate {
  const soul = cleanTemplateText(given.instructions, 4000) ?? cleanTemplateText(given.soul, 4000)
  const template = {
    version: 1,
    name: cleanTemplateText(given.name, 60) ?? 'Vuzez',
    purpose: cleanTemplateText(typeof given.purpose === 'string' ? given.purpose : given.about, 160) ?? '',
    color: normalizeVuzezColorway(given.color ?? given.colorway ?? given.appearance),
    soul,
    instructions: soul,
    suggestedModel: cleanTemplateText(given.suggestedModel, 80),
    skills: cleanTemplateList(given.skills, 20),
    connectors: cleanTemplateList(given.connectors, 20),
    agent: cleanTemplateText(given.agent, 60),
    triggers: cleanTemplateList(given.triggers ?? given.suggestedRoutines, 12),
    authorHandle: cleanTemplateText(given.authorHandle, 60),
    createdAt: readMoment(given.createdAt),
  }
  return Object.fromEntries(
    Object.entries(template).filter(([, value]) => value !== undefined),
  ) as unknown as VuzezTemplate
}

export const normalizeVuzezColorway = (value: unknown): VuzezColorway =>
  colorways.find((colorway) => colorway === value) ?? 'scout'

/** Secrets go before the text is cut, so that no half of one stays. */
function cleanTemplateText(value: unknown, most: number) {
  const text = typeof value === 'string' ? value.trim() : ''
  return text === '' ? undefined : [...redactSecretsUpper(text)].slice(0, most).join('')
}

function cleanTemplateList(value: unknown, most: number) {
  if (!Array.isArray(value)) return undefined
  const texts = value.map((entry) => cleanTemplateText(entry, 160)).filter((text) => text !== undefined)
  return texts.length > 0 ? texts.slice(0, most) : undefined
}

function readMoment(value: unknown) {
  const text = typeof value === 'string' ? value.trim() : ''
  return /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,9})?(?:Z|[+-]\d\d:\d\d)$/.test(text) ? text : undefined
}
