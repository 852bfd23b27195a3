/*
 * Renders the ports list in a browser page against a host whose `ports.list` each test supplies,
 * and records in `opened` what reaches `onOpen`. A click asks the host again before it opens
 * anything, so the tests change the host's answer, or delay it, between the first look and the
 * click. URL matching is checked on its own, without a page.
 */
import '#core/look/index.css'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import type { PortListener, PortsAnswer } from '#core/records/terminals.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { listenerStatus, urlMatchesListener } from './listener.ts'
import { PortsSection } from './PortsSection.tsx'

const listener: PortListener = {
  ...{ port: 3000, pid: 7, name: 'node', reach: 'local', addresses: ['127.0.0.1'] },
  ...{ url: 'http://127.0.0.1:3000/', place: '/work', source: 'terminal' },
}

it.each([
  ['http://localhost:3000/a', true],
  ['https://localhost:3000', true],
  ['http://localhost/', false],
  ['http://example.com:3000/', false],
  ['ftp://localhost:3000/', false],
  [null, false],
])('whether %s is a page of that program: %s', (url, is) => {
  expect(urlMatchesListener(url, listener)).toBe(is)
})

it('a program is opened only while it is the one that was seen', async () => {
  const opened: string[] = []
  // The host reads this variable at each call, so assigning a new value changes what the next look
  // finds.
  let answer: PortsAnswer = { kind: 'listening', listeners: [listener] }
  const world = createWorld()
  const host = { ports: { list: async () => answer } }
  showInWindow(<PortsSection onOpen={(url) => opened.push(url)} />, { world, host })
  await world.settle()
  const chip = page.getByRole('button', { name: /^Open port 3000 of node \(process 7, This computer only\)/ })
  await chip.click()
  await expect.poll(() => opened).toEqual([listener.url])

  const other = { ...listener, pid: 8 }
  // Same port, but process 8 instead of 7: another program has taken the place of the one that was
  // seen.
  expect(listenerStatus({ kind: 'listening', listeners: [other] }, listener)).toEqual({ kind: 'changed' })
  answer = { kind: 'listening', listeners: [] }
  await chip.click()
  await expect.element(page.getByText('Port 3000 stopped before it could open.').first()).toBeVisible()
  await expect.element(chip).not.toBeInTheDocument()
  // The one entry is from the first click; the second click added none.
  expect(opened).toHaveLength(1)
})

function Leave() {
  const open = useApp(({ open }) => open)
  return (
    <button type="button" onClick={() => open('other')}>
      Leave
    </button>
  )
}

it('no page opens beside the conversation to which one has gone since the click', async () => {
  const opened: string[] = []
  let answer = (): Promise<PortsAnswer> => Promise.resolve({ kind: 'listening', listeners: [listener] })
  const world = createWorld()
  world.thread('other')
  const shown = [<PortsSection key="ports" onOpen={(url) => opened.push(url)} />, <Leave key="leave" />]
  showInWindow(shown, { world, host: { ports: { list: () => answer() } } })
  await world.settle()
  let finish = () => {}
  // Taken before `answer` is replaced, so the delayed look still finds the program listening. Only
  // the change of conversation can then keep the page from opening.
  const late = answer()
  // The look that the click starts hangs until `finish` is called, which leaves time to press
  // Leave in between.
  answer = () => new Promise((resolve) => (finish = () => resolve(late)))
  await page.getByRole('button', { name: /^Open port 3000/ }).click()
  await page.getByRole('button', { name: 'Leave' }).click()
  finish()
  await world.settle()
  expect(opened).toEqual([])
})
