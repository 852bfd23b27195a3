import type { Cleanup } from '#renderer/kit/core/types.ts'

interface ModalLockRegistry {
  /** Who keeps a document from scrolling. */
  readonly holders: WeakMap<Document, Set<object>>
  readonly thaw: WeakMap<Document, Cleanup>
  /** How many locks made an element inert. What the page itself made inert has no entry. */
  readonly inert: WeakMap<Element, number>
}

const locksKey = Symbol.for('ui-sdk.modal@2')
const shared = globalThis as { [locksKey]?: ModalLockRegistry }

/** One for the page, whoever else may have brought a copy of the kit. */
export const modalLocks = (): ModalLockRegistry =>
  (shared[locksKey] ??= { holders: new WeakMap(), thaw: new WeakMap(), inert: new WeakMap() })
