/** What a part looks like in a given state: its attributes, its state for rendering, and whether it is there at all. */
import type { Attributes, PartRecord } from '#renderer/kit/core/types.ts'
import type { Part } from './registry.ts'
import { viewOf } from './view.ts'

/** Where the page's own value wins over the kit's. */
const PAGE_OVERRIDABLE_ATTRIBUTES: ReadonlySet<string> = new Set([
  'aria-label',
  'aria-labelledby',
  'aria-description',
  'title',
  'autocomplete',
  'autocapitalize',
  'autocorrect',
  'spellcheck',
  'inputmode',
  'enterkeyhint',
])

export const isPageOverridable = (name: string) => PAGE_OVERRIDABLE_ATTRIBUTES.has(name)

export const dataSlot = (name: string, slot: string) => (slot === 'root' ? name : `${name}-${slot}`)

export function computePartAttributes(
  record: PartRecord,
  props = record.props,
  state = record.store.get(),
): Attributes {
  const part = record as Part
  const { definition, owner } = part
  const view = viewOf(part, props)
  const attrs: Attributes = { 'data-slot': dataSlot(owner.instance.name, part.slot) }
  if (definition.attrs) Object.assign(attrs, definition.attrs(state, view))
  const { role } = definition
  if (role !== undefined) attrs.role = typeof role === 'function' ? role(state, view) : role
  part.renderedId = attrs.id ?? null
  return owner.ids?.alias(attrs) ?? attrs
}

export const partState = (record: PartRecord, props = record.props, state = record.store.get()): object =>
  (record as Part).definition.state?.(state, viewOf(record, props)) ?? {}

export const isPartPresent = (record: PartRecord, props = record.props, state = record.store.get()): boolean =>
  (record as Part).definition.present?.(state, viewOf(record, props)) ?? true

export function liveAttributesOf(record: PartRecord, props = record.props): Attributes {
  const part = record as Part
  const attrs = part.definition.live?.read(part.store.get(), viewOf(part, props)) ?? {}
  return part.owner.ids?.alias({ ...attrs }) ?? attrs
}

/**
 * The kit's attributes without those for which the page has a value of its own. A label that the page writes also stands
 * for the elements by which the kit would name the part, which would be read in its place.
 */
export function dropPageOverrides(attrs: Attributes, pageHas: (name: string) => boolean): Attributes {
  let kept = attrs
  for (const name in attrs) {
    if (!isPageOverridable(name)) continue
    if (!pageHas(name) && !(name === 'aria-labelledby' && pageHas('aria-label'))) continue
    if (kept === attrs) kept = { ...attrs }
    kept[name] = undefined
  }
  return kept
}
