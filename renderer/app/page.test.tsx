import '#core/look/index.css'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Answered } from '#core/engine/line.ts'
import type { EngineLines, LineName } from '#core/engine/table.ts'
import { isRecord } from '#core/records/open.ts'
import type { HostState } from '#core/records/hostState.ts'
import { createMatcher } from '#core/routes/match.ts'
import { createSignal } from '#core/signal.ts'
import { writeThemePreference } from '#renderer/foundation/kept/appearance.ts'
import { composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { enqueue, queueStore } from '#renderer/foundation/kept/queues.ts'
import { durableStatus, flushRecords } from '#renderer/foundation/kept/records.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { loadModelCatalog } from '#renderer/foundation/models/catalog.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { createWorld, hostState, message, type World } from '#renderer/foundation/state/testing/world.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import html from '../index.html?raw'
import trouble from '../public/trouble.js?raw'
import { checkDrafts } from './checkDrafts.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { showPage } from './page.tsx'
import { pageKind } from './pageKind.ts'
import { UnsavedEditsProvider } from './slots.ts'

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
  ['#/floating/solid', 'floating'],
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
async function open(state: HostState = hostState(), answer?: World['answer']) {
  const world = createWorld()
  world.answer = (line, request) => {
    if (line === 'GET /v1/config') return ok({ model: 'tern' })
    return line === 'GET /v1/workspace/status' ? ok({ workspace_trusted: true }) : answer?.(line, request)
  }
  world.thread('old', {}, [message('m1', 'What was said before')])
  const root = document.body.appendChild(document.createElement('div'))
  root.id = 'root'
  const host = { ...world.host, state: async () => state } as unknown as HostApi
  const drawn = await showPage(root, { kind: 'main', host, state })
  onTestFinished(() => drawn.unmount())
  return world
}

test('the first message begins a conversation, and stays in the field until it has arrived', async () => {
  let isRefused = true
  const world = await open(hostState(), (line) => {
    if (!line.endsWith('/turns')) return undefined
    if (isRefused) return refusal(422, 'no_folder', 'The folder is gone.')
    return ok({ turn: { id: 'turn', thread_id: 'new-2', status: 'queued' } })
  })
  await expect.element(page.getByRole('region', { name: 'Suggested tasks' })).toBeVisible()
  const field = page.getByRole('textbox', { name: 'Message' })
  await field.fill('Hello there')
  await page.getByRole('button', { name: 'Send' }).click()
  await expect.element(page.getByText('The folder is gone.').first()).toBeVisible()
  await expect.element(field).toHaveValue('Hello there')

  isRefused = false
  await page.getByRole('button', { name: 'Send' }).click()
  await expect.element(page.getByRole('region', { name: 'Session', exact: true })).toBeInTheDocument()
  const written = () =>
    world.fake.sent
      .filter(({ method, path }) => method !== 'GET' && !path.endsWith('/read'))
      .map(({ method, path }) => `${method} ${path}`)
  await expect
    .poll(written)
    .toEqual([
      'POST /v1/threads',
      'POST /v1/threads/new-1/turns',
      'DELETE /v1/threads/new-1',
      'POST /v1/threads',
      'POST /v1/threads/new-2/turns',
    ])
  await expect.element(field).toHaveValue('')
})

/** All that an Engine has to say to these, with lists and records in the forms that ours doesn't use. */
const frugal = {
  'GET /v1/modes': { modes: [{ id: 'standard' }, { id: 'creator' }] },
  'GET /v1/providers': { providers: [{ id: 'nest', credentialState: 'local', has_model_catalog: true }] },
  'GET /v1/providers/{kind}/models': { models: [{ id: 'tern' }] },
  'GET /v1/threads/summary': { threads: [{ id: 'old', title: 'Birds' }] },
  'GET /v1/threads/{id}': {
    thread: { id: 'old' },
    turns: [{ id: 't1', thread_id: 'old', status: 'completed' }],
    items: [{ id: 'i1', turn_id: 't1', kind: 'agent_message', status: 'completed', detail: 'It is a tern.' }],
    latest_seq: 1,
  },
  'POST /v1/threads/{id}/turns': { turn: { id: 't2', thread_id: 'old', status: 'queued' } },
} satisfies { [Name in LineName]?: Answered<EngineLines[Name]> }

/** As a later version might say it, with a field in each record that nobody here knows. */
const later = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(later)
  if (!isRecord(value)) return value
  return { ...Object.fromEntries(Object.entries(value).map(([name, one]) => [name, later(one)])), later: [{}] }
}

test('an Engine that says only what it must, and more that nobody knows, can be worked with', async () => {
  const find = createMatcher(
    Object.entries(frugal).map(([name, body]) => {
      const [method = '', path = ''] = name.split(' ')
      return { method, path, body }
    }),
  )
  const world = await open(hostState(), (_, { method, path }) => {
    const route = find(method, path.split('?', 1)[0]!)?.route
    return route ? ok(later(route.body)) : refusal(404)
  })
  await expect.element(page.getByRole('button', { name: /^Session type/ })).toBeVisible()
  expect((await loadModelCatalog(world.host)).models).toMatchObject([{ id: 'tern', provider: { kind: 'nest' } }])

  await page.getByText('Birds').first().click()
  await expect.element(page.getByText('It is a tern.')).toBeVisible()
  const field = page.getByRole('textbox', { name: 'Message' })
  await field.fill('Are you sure?')
  await page.getByRole('button', { name: 'Send' }).click()
  await expect.element(field).toHaveValue('')
  const item = { id: 'i2', turn_id: 't2', kind: 'agent_message', status: 'completed', detail: 'Quite.' }
  world.line('old')?.event(later({ seq: 2, event: 'item.completed', thread_id: 'old', payload: { item } }))
  await expect.element(page.getByText('Quite.')).toBeVisible()
})

test('without any storage the window opens, keeps choices while it lives and says which words it can’t keep', async () => {
  const deny = () => {
    throw new DOMException('denied', 'SecurityError')
  }
  const denied = [
    vi.spyOn(window, 'localStorage', 'get').mockImplementation(deny),
    vi.spyOn(window, 'sessionStorage', 'get').mockImplementation(deny),
    vi.spyOn(window, 'indexedDB', 'get').mockImplementation(deny),
    // The database may be open already.
    vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(deny),
  ]
  const allow = () => {
    for (const spy of denied) spy.mockRestore()
  }
  onTestFinished(() => {
    allow()
    writeThemePreference('system')
  })
  await open()
  for (const theme of ['dark', 'light'] as const) {
    writeThemePreference(theme)
    expect(document.documentElement.dataset.theme).toBe(theme)
  }

  const field = page.getByRole('textbox', { name: 'Message' })
  await field.fill('Only here')
  const warning = page.getByText('Your draft or queued messages could not be saved on this device.').first()
  await expect.element(warning).toBeVisible()
  const unsaved = [...durableStatus.getState().failed].flatMap((key) => /^draft:(.*)/.exec(key)?.[1] ?? [])
  expect(unsaved.map((scope) => composerStore(scope).getState().text)).toContain('Only here')
  expect(await checkDrafts({ state: async () => hostState() })).toMatchObject({ saved: false })

  allow()
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => durableStatus.getState().failed.size).toBe(0)
  await expect.element(field).toHaveValue('Only here')
  await field.fill('')
  await flushRecords()
})

test('the first stop of the Tab key leads back to where one writes', async () => {
  await open()
  await expect.element(page.getByRole('textbox', { name: 'Message' })).toHaveFocus()
  // As somebody who comes to the page from outside.
  document.body.tabIndex = -1
  document.body.focus()
  document.body.removeAttribute('tabindex')
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByRole('button', { name: 'Skip to the message box' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('textbox', { name: 'Message' })).toHaveFocus()
  location.hash = '#/nowhere'
  await expect.element(page.getByRole('heading')).toHaveFocus()
  expect(document.querySelector('[data-skip-link]'), 'there is no message box').toBeNull()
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
  await expect.poll(() => [location.hash, document.title]).toEqual(['#/', 'Session · Ridavuz'])
})

test('an invitation that comes while one works leaves the window as it was', async () => {
  await open()
  const field = page.getByRole('textbox', { name: 'Message' })
  await expect.element(field).toHaveFocus()
  const before = field.element()
  location.hash = '#/invite/token1'
  await expect.element(page.getByRole('heading', { name: 'This invitation link doesn’t work.' })).toHaveFocus()
  expect(before.closest('[inert]')).not.toBeNull()
  await page.getByRole('button', { name: 'Go home' }).click()
  await expect.element(field).toHaveFocus()
  expect(field.element()).toBe(before)
})

test('tried again after a fault, the page is never that of whoever was signed in when it began', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let state = hostState({}, 'ann')
  let isBroken = true
  const owners = new Set<string>()
  fill(UnsavedEditsProvider, ({ owner }) => {
    if (isBroken) throw new Error('Broken')
    owners.add(JSON.parse(owner)[0])
    return <p>Drawn</p>
  })
  onTestFinished(() => fill(UnsavedEditsProvider, ({ children }) => children))
  const log = vi.spyOn(console, 'error').mockClear()
  const pushes = createSignal<[HostState]>()
  const host = { ...createWorld().host, state: async () => state, onState: pushes.on } as unknown as HostApi
  const drawn = await showPage(document.body.appendChild(document.createElement('div')), { kind: 'main', host, state })
  onTestFinished(() => drawn.unmount())
  const retry = page.getByRole('button', { name: 'Try again' })
  await expect.element(retry).toHaveFocus()
  const told = log.mock.calls.filter((call) => call.join().includes('Broken'))
  expect(told).toEqual([[expect.stringContaining('[ridavuz] app failed to render: Error: Broken')]])
  state = hostState({}, 'bo')
  pushes.tell(state)
  isBroken = false
  await retry.click()
  await expect.element(page.getByText('Drawn')).toBeVisible()
  expect([...owners]).toEqual(['bo'])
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
  localStorage.setItem('ridavuz.trouble', '["Leider", "Nichts fehlt.", "Neu laden"]')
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
  const words = frame
    .contentDocument!.getElementById('trouble')!
    .textContent.trim()
    .split(/\s*\n\s*/)
  if (isShown) expect(words).toEqual(['Leider', 'Nichts fehlt.', 'Neu laden'])
})
