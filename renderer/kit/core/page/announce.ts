/** Speaks to screen readers. There is one voice for the whole page: whoever has something to say calls `announce`. */
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { afterTask } from './timing.ts'

export type AnnouncePriority = 'polite' | 'assertive'

const priorities: AnnouncePriority[] = ['polite', 'assertive']
const regions = new WeakMap<Document, Partial<Record<AnnouncePriority, HTMLElement>>>()
const pending = new WeakMap<HTMLElement, { texts: string[]; cancel: Cleanup }>()

/** Outside the page's own styles, which may not have loaded when the first words are due. */
const unseen: Partial<CSSStyleDeclaration> = {
  position: 'fixed',
  width: '1px',
  height: '1px',
  margin: '-1px',
  padding: '0',
  border: '0',
  overflow: 'hidden',
  clipPath: 'inset(50%)',
  whiteSpace: 'nowrap',
}

export function announcerRegion(doc: Document, priority: AnnouncePriority): HTMLElement {
  let ofDocument = regions.get(doc)
  if (!ofDocument) regions.set(doc, (ofDocument = {}))
  const known = ofDocument[priority]
  if (known?.isConnected) return known
  const region = doc.createElement('div')
  region.setAttribute('role', priority === 'assertive' ? 'alert' : 'status')
  region.setAttribute('aria-live', priority)
  region.setAttribute('aria-atomic', 'true')
  region.setAttribute('data-ui-sdk-announcer', priority === 'assertive' ? priority : '')
  Object.assign(region.style, unseen)
  doc.body.append(region)
  ofDocument[priority] = region
  return region
}

/** Puts the regions there before the first words: some readers miss what appears together with its region. */
export function ensureAnnouncers(doc: Document): void {
  if (doc.body) for (const priority of priorities) announcerRegion(doc, priority)
}

/**
 * The text is written a moment after the region was emptied, so that the same words are heard again. What else is said
 * in that moment joins it: nothing that a person must hear is lost.
 */
export function announce(
  text: string,
  { priority = 'polite', doc = document }: { priority?: AnnouncePriority; doc?: Document } = {},
): void {
  if (!text || !doc.body) return
  const region = announcerRegion(doc, priority)
  region.textContent = ''
  const before = pending.get(region)
  before?.cancel()
  const texts = [...(before?.texts.filter((other) => other !== text) ?? []), text]
  const cancel = afterTask(() => {
    pending.delete(region)
    region.textContent = texts.join(' ')
  }, 100)
  pending.set(region, { texts, cancel })
}
