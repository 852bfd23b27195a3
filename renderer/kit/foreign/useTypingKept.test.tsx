import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, it, onTestFinished } from 'vitest'
import { userEvent } from 'vitest/browser'
import { useTypingKept } from './useTypingKept.ts'

function Guard({ view }: { view: { current: HTMLIFrameElement } }) {
  useTypingKept(view)
  return null
}

it('goes on hearing who writes when a frame reaches for the keys', async () => {
  const place = document.body.appendChild(document.createElement('div'))
  const field = place.appendChild(document.createElement('textarea'))
  const frame = Object.assign(document.createElement('iframe'), {
    srcdoc: '<input id="field"><script>onmessage = () => field.focus()</script>',
  })
  frame.setAttribute('sandbox', 'allow-scripts')
  const loaded = new Promise((done) => frame.addEventListener('load', done, { once: true }))
  place.append(frame)
  const root = createRoot(place.appendChild(document.createElement('div')))
  onTestFinished(() => {
    root.unmount()
    place.remove()
  })
  flushSync(() => root.render(<Guard view={{ current: frame }} />))

  await loaded
  await userEvent.type(field, 'one')
  const left = new Promise((done) => field.addEventListener('blur', done, { once: true }))
  frame.contentWindow!.postMessage('', '*')
  await left
  await expect.poll(() => document.activeElement).toBe(field)
  await userEvent.keyboard(' two')
  expect(field.value).toBe('one two')
})
