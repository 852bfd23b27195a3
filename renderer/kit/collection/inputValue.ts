/** What is in the browser's own text inputs, whoever puts it there: the person, the page's code, or a form reset. */
import { listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup, PrimitiveStore } from '#renderer/kit/core/types.ts'
import { afterFormReset } from './forms.ts'

export type TextInput = HTMLInputElement | HTMLTextAreaElement
export type ValueEvent = 'write' | 'input' | 'reset'
type ValueListener = (event: ValueEvent) => void

const watched = new WeakMap<TextInput, { listeners: Set<ValueListener>; stop: Cleanup }>()

const nativeValue = (input: TextInput) => Object.getOwnPropertyDescriptor(Object.getPrototypeOf(input), 'value')!

/** Writing `input.value` causes no event, so the property itself tells. Others may have replaced it before. */
function patchValueProperty(input: TextInput, written: () => void): Cleanup {
  const own = Object.getOwnPropertyDescriptor(input, 'value')
  const { get, set } = own ?? nativeValue(input)
  Object.defineProperty(input, 'value', {
    configurable: true,
    enumerable: true,
    get,
    set(this: TextInput, value: string) {
      set?.call(this, value)
      written()
    },
  })
  return () => {
    if (own) Object.defineProperty(input, 'value', own)
    else Reflect.deleteProperty(input, 'value')
  }
}

export function watchInputValue(input: TextInput, listener: ValueListener): Cleanup {
  let entry = watched.get(input)
  if (!entry) {
    const listeners = new Set<ValueListener>()
    const tell = (event: ValueEvent) => {
      for (const each of [...listeners]) each(event)
    }
    const stops = [
      patchValueProperty(input, () => tell('write')),
      listen(input, 'input', () => tell('input')),
      listen(input.ownerDocument, 'reset', (event) => {
        if (event.target === input.form) afterFormReset(event, () => tell('reset'))
      }),
    ]
    const stop = () => {
      for (const each of stops) each()
    }
    watched.set(input, (entry = { listeners, stop }))
  }
  const { listeners, stop } = entry
  listeners.add(listener)
  return () => {
    if (!listeners.delete(listener) || listeners.size) return
    watched.delete(input)
    stop()
  }
}

/** `asUser`: as if the person had typed it, so that everybody who follows the input hears of it. */
export function writeInputValue(input: TextInput, value: string, { asUser = false } = {}): void {
  if (asUser) {
    nativeValue(input).set!.call(input, value)
    input.dispatchEvent(new Event('input', { bubbles: true, composed: true }))
  } else if (input.value !== value) input.value = value
}

/**
 * Keeps the search text of a component in its field. What the person has just typed is left alone until the page, which may
 * hold the text, has had its say.
 */
export function bindQueryInput(el: HTMLElement, store: PrimitiveStore<{ query: string }>): Cleanup {
  let shown: string | undefined
  const write = () => {
    const { query } = store.get()
    if (query === shown) return
    shown = query
    writeInputValue(el as HTMLInputElement, query)
  }
  write()
  return store.subscribe(write)
}
