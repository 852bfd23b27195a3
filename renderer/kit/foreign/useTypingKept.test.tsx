/*
 * Checks that a sandboxed frame which focuses its own input on a message can't keep the focus from
 * somebody writing in the page. `showBoth` puts a textarea, the frame and the guard side by side,
 * and its `reach` sets off one attempt and waits until the textarea has the focus back.
 */
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, it, onTestFinished, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { useTypingKept } from './useTypingKept.ts'

function Guard({ view }: { view: { current: HTMLIFrameElement } }) {
  useTypingKept(view)
  return null
}

/** A field, and a frame that reaches for the keys when it is told to. */
async function showBoth() {
  const place = document.body.appendChild(document.createElement('div'))
  const field = place.appendChild(document.createElement('textarea'))
  const frame = Object.assign(document.createElement('iframe'), {
    srcdoc: '<input id="field"><script>onmessage = () => field.focus()</script>',
  })
  frame.setAttribute('sandbox', 'allow-scripts')
  // Listened for before the frame is in the page, so that its load can't be missed.
  const loaded = new Promise((done) => frame.addEventListener('load', done, { once: true }))
  place.append(frame)
  const root = createRoot(place.appendChild(document.createElement('div')))
  onTestFinished(() => {
    root.unmount()
    place.remove()
  })
  flushSync(() => root.render(<Guard view={{ current: frame }} />))
  await loaded
  async function reach() {
    // The blur proves that the frame did get the focus. Without waiting for it, the check below
    // would pass before anything had happened.
    const left = new Promise((done) => field.addEventListener('blur', done, { once: true }))
    frame.contentWindow!.postMessage('', '*')
    await left
    await expect.poll(() => document.activeElement).toBe(field)
  }
  return { field, frame, reach }
}

it('goes on hearing who writes when a frame reaches for the keys', async () => {
  const { field, reach } = await showBoth()
  await userEvent.type(field, 'one')
  await reach()
  await userEvent.keyboard(' two')
  expect(field.value).toBe('one two')
})

it('gives no keys to a frame behind another window, wherever the pointer was left', async () => {
  const { field, frame, reach } = await showBoth()
  field.focus()
  await userEvent.hover(frame)
  // A pointer above the frame would otherwise let the focus in; with the window behind others the
  // hook doesn't ask about the hand.
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  onTestFinished(() => void vi.restoreAllMocks())
  await reach()
})
