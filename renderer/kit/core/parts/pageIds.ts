/**
 * A page may give an element an id of its own. Other parts refer to the kit's id (`aria-labelledby`, `aria-controls` …),
 * so these references are rewritten, also when the page changes its mind later.
 */
import { storeRenderVersion, touchStore } from '#renderer/kit/core/state/store.ts'
import type {
  Attributes,
  Cleanup,
  Loose,
  PartRecord,
  PrimitiveStore,
  SlotDefinition,
} from '#renderer/kit/core/types.ts'
import { viewOf } from './view.ts'

const ID_REFERENCE_ATTRIBUTES = [
  'aria-activedescendant',
  'aria-controls',
  'aria-describedby',
  'aria-details',
  'aria-errormessage',
  'aria-flowto',
  'aria-labelledby',
  'aria-owns',
  'for',
  'headers',
]

/** A part, as far as its id goes. */
export interface NamedPart extends PartRecord {
  readonly definition: SlotDefinition
  readonly owner: { pageIds(): PageIds }
  /** The id that the page gave the element, in place of the kit's. */
  own: string | null
  /** The id that the kit last gave it. */
  renderedId: string | null
}

/** The id that the element would have, had the page given none. */
function kitIdOf(part: NamedPart): string | null {
  const { definition, store, props } = part
  if (!definition.attrs) return null
  const view = viewOf(part, props.id === undefined ? props : { ...props, id: undefined })
  return definition.attrs(store.get(), view).id ?? null
}

/** Read as an attribute: in a form, a field named "id" hides the property. */
const elementIdOf = (el: Element | null) => el?.getAttribute('id') || null

/** On an element: the parts that it is, as one button can open a menu and a tooltip. */
const partsKey = Symbol('parts')
type PartElement = HTMLElement & { [partsKey]?: NamedPart[] }

const observed = new WeakSet<Node>()

/** One observer hears of all ids that pages write or remove later. */
function observeIds(root: Node) {
  if (observed.has(root)) return
  observed.add(root)
  const observer = new MutationObserver((records) => {
    for (const { target } of records) {
      for (const part of (target as PartElement)[partsKey] ?? []) part.owner.pageIds().queueRead(part)
    }
  })
  observer.observe(root, { subtree: true, attributeFilter: ['id'] })
}

/** Reads an id that isn't the kit's, and hears of later ones. Nobody refers to a part that the kit gives no id. */
export function watchPartId(part: NamedPart, el: PartElement): Cleanup | undefined {
  if (part.renderedId === null && part.own === null) return undefined
  if (part.own !== null || el.id !== part.renderedId) part.owner.pageIds().queueRead(part)
  observeIds(el.getRootNode())
  const parts = (el[partsKey] ??= [])
  parts.push(part)
  return () => void parts.splice(parts.indexOf(part), 1)
}

export class PageIds {
  private readonly store: PrimitiveStore<Loose>
  private readonly named = new Set<NamedPart>()
  private aliases: { version: number; map: Map<string, string> } | null = null
  private unread: Set<NamedPart> | null = null
  private outdated = false

  constructor(store: PrimitiveStore<Loose>) {
    this.store = store
  }

  /** Answers whether references to this part may have to change. */
  private setOwn(part: NamedPart, id: string | null): boolean {
    const kitId = id === null && part.own === null ? null : kitIdOf(part)
    const own = id === kitId ? null : id
    if (own === part.own) return false
    part.own = own
    if (own === null) this.named.delete(part)
    else this.named.add(part)
    this.aliases = null
    return kitId !== null
  }

  /** The id that an element is about to be rendered with. Who refers to it may be rendered already. */
  note(part: NamedPart, id: string) {
    if (!part.el && this.setOwn(part, id)) this.outdated = true
  }

  /** It was rendered and never came to the page, as in what React keeps hidden. One that has left is read in a moment. */
  forget(part: NamedPart) {
    if (this.unread?.has(part) || !this.named.delete(part)) return
    part.own = null
    this.aliases = null
  }

  queueRead(part: NamedPart) {
    if (this.unread) {
      this.unread.add(part)
      return
    }
    this.unread = new Set([part])
    queueMicrotask(() => this.read())
  }

  private read() {
    const parts = this.unread ?? []
    let changed = this.outdated
    this.unread = null
    this.outdated = false
    for (const part of parts) if (this.setOwn(part, elementIdOf(part.el))) changed = true
    if (changed) touchStore(this.store)
  }

  private aliasMap(): Map<string, string> {
    const version = storeRenderVersion(this.store)
    if (this.aliases?.version === version) return this.aliases.map
    const map = new Map<string, string>()
    for (const part of this.named) {
      const kitId = kitIdOf(part)
      if (kitId && part.own) map.set(kitId, part.own)
    }
    this.aliases = { version, map }
    return map
  }

  /** Rewrites the references in these attributes. */
  alias(attrs: Attributes): Attributes {
    if (!this.named.size) return attrs
    const referring = ID_REFERENCE_ATTRIBUTES.filter((name) => attrs[name])
    if (!referring.length) return attrs
    const map = this.aliasMap()
    if (!map.size) return attrs
    for (const name of referring) {
      attrs[name] = attrs[name]!.split(' ')
        .map((id) => map.get(id) ?? id)
        .join(' ')
    }
    return attrs
  }
}
