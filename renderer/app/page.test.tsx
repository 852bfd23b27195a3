import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { enqueue, queueStore } from '#renderer/foundation/kept/queues.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, hostState, message } from '#renderer/foundation/state/testing/world.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import html from '../index.html?raw'
import trouble from '../public/trouble.js?raw'
import { checkDrafts } from './checkDrafts.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { showPage } from './page.tsx'
import { pageKind } from './pageKind.ts'

beforeEach(() => {
  localStorage.clear()
  sessionStorage.clear()
  location.hash = ''
})
afterEach(() => document.body.replaceChildren())

test.each([
  ['', 'main'],
  ['#/gallery', 'gallery'],
  ['#/gallery/x', 'main'],
  ['#/floating/solid', 'floating-solid'],
  ['#/floating/glass', 'floating-glass'],
  ['#/floating/other', 'main'],
  ['toString', 'main'],
])('a window that opens at "%s" is for: %s', (hash, kind) => expect(pageKind(hash)).toBe(kind))

test.each([
  [null, {}, true],
  ['ann', {}, false],
  // The update waits until nothing is under way, and nothing queued is sent until the update is over.
  [null, { update: { phase: 'waiting' } }, false],
] as const)('what waits in a queue keeps the page of its own person open: %s %o', async (person, more, active) => {
  const queue = queueStore(draftScope(null, 'a'))
  enqueue(queue, { id: 'message-1', text: 'Later', images: [] })
  onTestFinished(() => queue.setState({ items: [], paused: false }))
  expect(await checkDrafts({ state: async () => hostState(more, person) })).toEqual({ saved: true, active })
})

test('a host that refuses the window doesn’t keep it open', async () => {
  const state = () => Promise.reject(new Error('Refused'))
  expect(await checkDrafts({ state })).toEqual({ saved: true, active: false })
  const draft = composerStore(draftScope(null, 'a'))
  draft.setState({ sending: true })
  onTestFinished(() => draft.setState({ sending: false }))
  expect(await checkDrafts({ state })).toEqual({ saved: true, active: true })
})

/** The main window of a world, with its page drawn. */
async function open(state: HostState = hostState()) {
  const world = createWorld()
  world.thread('old', {}, [message('m1', 'What was said before')])
  const root = document.body.appendChild(document.createElement('div'))
  const drawn = await showPage(root, { kind: 'main', host: world.host as unknown as HostApi, state })
  onTestFinished(() => drawn.unmount())
  return world
}

test('the first message begins a conversation, and stays in the field until it has arrived', async () => {
  const world = await open()
  let isLost = true
  world.answer = (line) => {
    if (line.endsWith('/turns'))
      return isLost ? { status: 422, body: null } : ok({ turn: { id: 'turn', thread_id: 'new-1', status: 'queued' } })
    return undefined
  }
  const field = page.getByRole('textbox', { name: 'Message' })
  await field.fill('Hello there')
  await page.getByRole('button', { name: 'Send' }).click()
  await expect.element(page.getByRole('alert').filter({ hasText: 'Your message is still here.' })).toBeVisible()
  await expect.element(field).toHaveValue('Hello there')

  isLost = false
  await page.getByRole('button', { name: 'Send' }).click()
  await expect.element(field).toHaveValue('')
  expect(world.fake.asked('POST /v1/threads').map(({ path }) => path)).toEqual([
    '/v1/threads',
    '/v1/threads/new-1/turns',
    '/v1/threads/new-1/turns',
  ])
})

test('the first key leads to where one writes', async () => {
  await open()
  await expect.element(page.getByRole('textbox', { name: 'Message' })).toBeVisible()
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByRole('button', { name: 'Skip to the message box' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('textbox', { name: 'Message' })).toHaveFocus()
})

test('what is said in passing shows, also when it was said before the page was there', async () => {
  const toast = pageToasts.add({ title: 'Saved' })
  onTestFinished(() => pageToasts.close(toast))
  await open()
  await expect.element(page.getByText('Saved').first()).toBeVisible()
})

test('an invitation comes before the window, and can be left', async () => {
  location.hash = '#/invite/token1'
  await open(hostState({}, null, 'starting'))
  await expect.element(page.getByRole('heading')).toHaveTextContent('This invitation link doesn’t work.')
  await expect.element(page.getByRole('heading')).toHaveFocus()
  expect(document.title).toBe('This invitation link doesn’t work. · Ridavuz')
  await page.getByRole('button', { name: 'Go home' }).click()
  await expect.element(page.getByRole('textbox', { name: 'Message' })).toBeVisible()
  expect([location.hash, document.title]).toEqual(['#/', 'Ridavuz'])
})

test('a part that could not be fetched is fetched again when it is drawn again', async () => {
  const { createRoot } = await import('react-dom/client')
  const { RenderErrorBoundary } = await import('#renderer/kit/errors/RenderErrorBoundary.tsx')
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const fetchPart = vi.fn(async () => () => <p>Here it is</p>)
  fetchPart.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  const Part = lazyPart(fetchPart)
  const root = createRoot(document.body.appendChild(document.createElement('div')), { onCaughtError() {} })
  root.render(
    <RenderErrorBoundary>
      <Part />
    </RenderErrorBoundary>,
  )
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByText('Here it is')).toBeVisible()
  expect(fetchPart).toHaveBeenCalledTimes(2)
  root.unmount()
})

test.each([
  ['a file is missing', '<script type="module" src="/missing.js"></script>', true],
  ['the host refuses', '<script>Promise.reject(new Error("Refused")).catch(reportError)</script>', true],
  ['only a picture is missing', '<img src="/missing.png">', false],
])('when %s, the window says so: %s', async (_, begin, isShown) => {
  const frame = document.createElement('iframe')
  // Without the page's policy, which allows no script in the text itself.
  const text = html.replace(/<meta\s+http-equiv[^>]+>/, '').replace(/<script[^>]*><\/script>/g, '')
  frame.srcdoc = text.replace('</body>', `<script>${trouble}</script>${begin}</body>`)
  const loaded = new Promise((done) => (frame.onload = done))
  document.body.append(frame)
  await loaded
  const shown = () => frame.contentDocument?.getElementById('trouble')?.checkVisibility()
  if (isShown) await vi.waitFor(() => expect(shown()).toBe(true))
  expect(shown()).toBe(isShown)
})
