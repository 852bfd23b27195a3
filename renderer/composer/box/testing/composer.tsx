/** For tests: a composer in a window, with a draft that no other test has. */
import { createRef, type ReactNode, type Ref, useImperativeHandle } from 'react'
import { expect, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Composer, type ComposerApi, type ComposerProps } from '#renderer/composer/box/Composer.tsx'
import { composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'

type Options = NonNullable<Parameters<typeof showInWindow>[1]> & { around?(composer: ReactNode): ReactNode }

export const one = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)
export const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)]
export const problemText = () => one('[data-composer-problem] p')?.textContent ?? null

/**
 * Draws nothing. It sits inside the window because `open` comes from a context, and hands it out
 * through the ref for `open` below.
 */
function Opener({ ref }: { ref: Ref<AppState['open']> }) {
  const open = useApp(({ open }) => open)
  useImperativeHandle(ref, () => open)
  return null
}

export function showComposer(first: Partial<ComposerProps> = {}, { around = (it) => it, ...options }: Options = {}) {
  const draftKey = crypto.randomUUID()
  // Answers ok at once. A `send` in `first` takes its place in the composer, and then this mock
  // hears nothing.
  const send = vi.fn<ComposerProps['send']>(() => ({ kind: 'ok' }))
  const apiRef = createRef<ComposerApi>()
  const opener = createRef<AppState['open']>()
  // Later props win: those of a redraw over `first`, and `first` over the defaults. A redraw
  // starts from `first` again, so props of an earlier redraw are gone unless repeated.
  const tree = (props: Partial<ComposerProps>) => (
    <div style={{ paddingTop: 340 }}>
      <Opener ref={opener} />
      {around(<Composer placeholder="Write" attach {...{ draftKey, send, apiRef }} {...first} {...props} />)}
    </div>
  )
  const window = showInWindow(tree({}), options)
  const person = options.state?.account.person?.id ?? null
  // A conversation's id goes before the draft key, the same order in which `useBox` names its
  // draft.
  const scope = draftScope(person, first.conversationId ?? draftKey)
  const draft = composerStore(scope)
  // Looked up at each call, so that it is the field that stands in the page now.
  const field = () => one<HTMLTextAreaElement>('[data-composer] textarea')!

  return {
    ...window,
    ...{ send, scope, draft, field },
    handle: () => apiRef.current!,
    redraw: (props: Partial<ComposerProps>) => window.show(tree(props)),
    /** Waits for a send to end. */
    rest: () => expect.poll(() => draft.getState().sending).toBe(false),
    async type(keys: string) {
      // The keyboard writes to whatever has the focus.
      field().focus()
      await userEvent.keyboard(keys)
    },
    async open(id: string) {
      await window.world.settle()
      opener.current?.(id)
      await window.world.settle()
    },
    /** Answers whether the composer has taken it. */
    paste(what: string | File[]) {
      const clipboardData = transferOf(what)
      // `dispatchEvent` answers false once a listener has called `preventDefault`, hence the
      // negation. Without `cancelable` that call would do nothing, and each paste would seem
      // refused.
      return !field().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    },
  }
}

export function transferOf(what: string | File[]): DataTransfer {
  const data = new DataTransfer()
  if (typeof what === 'string') data.setData('text/plain', what)
  else for (const file of what) data.items.add(file)
  return data
}

export async function picture(name = 'shot.png'): Promise<File> {
  const canvas = new OffscreenCanvas(8, 8)
  // A canvas that never had a context can refuse `convertToBlob`. Nothing is drawn, so the picture
  // is 8 by 8 transparent pixels.
  canvas.getContext('2d')
  return new File([await canvas.convertToBlob()], name, { type: 'image/png' })
}

/** An answer that comes when the test says so. */
export function later<Value>() {
  let give!: (value: Value) => void
  // The promise runs its function at once, so `give` is set before it is returned. Only the first
  // call of `give` counts.
  const promise = new Promise<Value>((done) => {
    give = done
  })
  return { promise, give }
}
