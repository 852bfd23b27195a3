/** Joins a part and its element: events, bindings, and the attributes that are written without rendering. */
import { sortByDocumentOrder } from '#renderer/kit/core/focus/documentOrder.ts'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { injectHiddenStyle } from '#renderer/kit/core/page/styleSheets.ts'
import { subscribeSkipping } from '#renderer/kit/core/state/store.ts'
import type {
  Cleanup,
  Loose,
  PartRecord,
  PrimitiveContext,
  SlotDefinition,
  StoreListener,
} from '#renderer/kit/core/types.ts'
import { computePartAttributes } from './attributes.ts'
import { isRenderedEvent } from './events.ts'
import { watchPartId } from './pageIds.ts'
import { leasePart, type Part } from './registry.ts'

const skipNothing = {}

/** Which entries of the state a part depends on; when it changes, one must subscribe anew. */
export const partSelection = (record: PartRecord, props = record.props): string =>
  (record as Part).definition.selects?.selection(record, props) ?? ''

/** Hears of the changes that concern the part, and keeps the part meanwhile. */
export function subscribePart(record: PartRecord, listener: StoreListener, props = record.props): Cleanup {
  const release = leasePart(record)
  const { selects } = (record as Part).definition
  const stop = selects
    ? selects.subscribe(record, listener, props)
    : subscribeSkipping(record.store, skipNothing, listener)
  return () => {
    stop()
    release()
  }
}

/** The connected parts of a slot, as they stand on the page. */
export function connectedParts(ctx: PrimitiveContext, slot: string): { el: HTMLElement; key: string; props: Loose }[] {
  const found = []
  for (const { slot: of, el, key, props } of ctx.parts()) {
    if (of === slot && el?.isConnected) found.push({ el, key, props })
  }
  return sortByDocumentOrder(found)
}

// Events ---------------------------------------------------------------------------------------------------------------

type Handlers = Record<string, (event: Event) => void>

const isComposingKeyEvent = (event: Event) =>
  (event.type === 'keydown' || event.type === 'keyup') && isComposing(event as KeyboardEvent)

/** Made once for each part. They wake the instance, whose api they hand over. */
export function slotHandlers(record: PartRecord): Handlers {
  const part = record as Part
  return (part.handlers ??= makeHandlers(part))
}

function makeHandlers(part: Part): Handlers {
  const { on, press } = part.definition
  const handlers: Handlers = {}
  const binding = () => {
    const { el, id, key, props, store, api } = part
    return { el: el!, id, key, props, store, api }
  }
  for (const type in on) {
    const handle = on[type as keyof typeof on] as (event: Event, binding: Loose) => void
    handlers[type] = (event) => {
      if (!event.defaultPrevented && !isComposingKeyEvent(event)) handle(event, binding())
    }
  }
  if (press && !on?.click) {
    handlers.click = (event) => {
      if (!event.defaultPrevented) press(binding(), event as MouseEvent)
    }
  }
  return handlers
}

// Elements -------------------------------------------------------------------------------------------------------------

const usesHidden = new WeakMap<SlotDefinition, boolean>()
const withHiddenStyle = new WeakSet<Document>()

/** Once for each kind of part: most are never hidden. */
function slotUsesHidden(part: Part): boolean {
  const { definition } = part
  let uses = usesHidden.get(definition)
  if (uses === undefined) usesHidden.set(definition, (uses = 'hidden' in computePartAttributes(part)))
  return uses
}

export function attachPartElement(record: PartRecord, el: HTMLElement): Cleanup {
  const part = record as Part
  const { definition, owner } = part
  const binding = {}
  if (!part.el) owner.moveToEnd(part)
  part.el = el
  part.binding = binding
  const cleanups: (Cleanup | void)[] = [leasePart(part)]

  if (definition.attrs) {
    if (slotUsesHidden(part) && !withHiddenStyle.has(el.ownerDocument)) {
      withHiddenStyle.add(el.ownerDocument)
      injectHiddenStyle(el.ownerDocument)
    }
  }
  for (const type in definition.on) {
    if (!isRenderedEvent(type)) cleanups.push(listen(el, type, slotHandlers(part)[type]!))
  }
  cleanups.push(definition.live?.attach(part, el), definition.direct?.attach(part, el))
  cleanups.push(definition.asleep?.(el, part), definition.connect?.(el, part))
  if (definition.bind) cleanups.push(owner.whenAwake(() => definition.bind?.(el, part)))
  if (definition.attrs) cleanups.push(watchPartId(part, el))

  return () => {
    for (const cleanup of cleanups) cleanup?.()
    if (part.binding !== binding) return
    part.el = null
    part.binding = null
    if (part.own !== null) owner.pageIds().queueRead(part)
  }
}

/** The element callback of a part: one and the same for as long as the part lives. */
export function partRef(record: PartRecord): (el: HTMLElement | null) => void {
  const part = record as Part
  if (part.ref) return part.ref
  let attached: HTMLElement | null = null
  let detach: Cleanup | undefined
  part.ref = (el) => {
    if (el === attached) return
    attached = el
    detach?.()
    detach = el ? attachPartElement(part, el) : undefined
  }
  return part.ref
}
