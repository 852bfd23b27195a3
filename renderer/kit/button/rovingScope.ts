import type { RovingFocus, RovingPart } from './rovingFocus.ts'
import type { Cleanup, PrimitiveStore } from '#renderer/kit/core/types.ts'

/** What a toggle group or a toolbar offers to the toggles inside it: they share its one stop for Tab. */
export interface RovingScope {
  bind(el: HTMLElement, part: RovingPart): Cleanup
  /** Whether Tab reaches this part. */
  claim(part: RovingPart): boolean
  /** For a change that the scope can't see. */
  queueCheck(): void
  keydown(event: KeyboardEvent, el: HTMLElement): void
  stop(): string | null
  /** Hears of every change, but of the stop only when it comes to the part or leaves it. */
  follow(key: string, listener: () => void): Cleanup
  orientation(): 'horizontal' | 'vertical'
  disabled(): boolean
}

export function createRovingScope<S extends { stop: string | null }>(
  store: PrimitiveStore<S>,
  { bind, tabIndex, queueCheck }: RovingFocus,
  own: Pick<RovingScope, 'keydown' | 'orientation' | 'disabled'>,
): RovingScope {
  return {
    ...own,
    bind,
    queueCheck,
    claim: (part) => tabIndex(store.get(), part) === '0',
    stop: () => store.get().stop,
    follow(key, listener) {
      let before = store.get().stop
      return store.subscribe((_live, _internal, changed) => {
        const { stop } = store.get()
        const concerned = [before, stop].includes(key) || stop === null
        before = stop
        if (concerned || !changed.length || changed.some((each) => each !== 'stop')) listener()
      })
    },
  }
}
