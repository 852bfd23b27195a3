/** The two ways in which a reply suggests a plugin: a tag in the text, and a fence of its own. */
import type { MarkdownElement } from '#renderer/content/markdown/nodes.ts'

export interface PluginCardFacts {
  id: string
  /** May be empty. */
  reason: string
}

const longestTag = 640
const longestReason = 280

const catalogId = /^[a-z0-9][a-z0-9._-]{0,63}(?:\/[a-z0-9][a-z0-9._-]{0,63}){0,2}$/
const tag = /^<plugin-card(\s[^<>]*?)?(?:\/>|>([^<>]{0,400})<\/plugin-card\s*>)/i

export function pluginCatalogId(value: unknown): string | null {
  const id = typeof value === 'string' ? value.trim() : ''
  return catalogId.test(id) && !id.includes('..') ? id : null
}

function card(givenId: unknown, reason: unknown): PluginCardFacts | null {
  const id = pluginCatalogId(givenId)
  return id ? { id, reason: typeof reason === 'string' ? reason.trim().slice(0, longestReason) : '' } : null
}

export function readPluginCardTag(text: string, position: number): (PluginCardFacts & { end: number }) | null {
  const [whole, attributeText = '', content] = tag.exec(text.slice(position, position + longestTag)) ?? []
  if (!whole) return null
  const attributes = [...attributeText.matchAll(/([\w-]+)\s*=\s*(["'])(.*?)\2/gs)]
  const attribute = (name: RegExp) => attributes.find((found) => name.test(found[1] ?? ''))?.[3]
  const facts = card(attribute(/^(?:catalog[-_])?id$/i), attribute(/^reason$/i) ?? content)
  return facts && { ...facts, end: position + whole.length }
}

/** A JSON object; or the id on the first line and the reason on the others. */
export function readPluginCardFence(body: string): PluginCardFacts | null {
  const text = body.trim()
  if (!text.startsWith('{')) {
    const [id, ...reason] = text.split('\n').flatMap((line) => line.trim() || [])
    return card(id, reason.join(' '))
  }
  try {
    const fields: Record<string, unknown> = JSON.parse(text)
    return card(fields['id'] ?? fields['catalog-id'] ?? fields['catalog_id'] ?? fields['catalogId'], fields['reason'])
  } catch {
    return null
  }
}

export const pluginCardNode = ({ id, reason }: PluginCardFacts): MarkdownElement => ({
  tag: 'plugin-card',
  label: id,
  children: reason ? [reason] : [],
})
