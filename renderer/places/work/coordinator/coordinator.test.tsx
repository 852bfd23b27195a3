import { beforeEach, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { composerStore, draftScope, rewritten } from '#renderer/foundation/kept/drafts.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { queueStore, stash } from '#renderer/foundation/kept/queues.ts'
import { writeRecord } from '#renderer/foundation/kept/records.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { createFleetWorld } from '#renderer/fleet/testing/missions.tsx'
import { PlacesSlot } from '#renderer/shell/slots.ts'
import { closePlace, openPlace } from '#renderer/shell/stores/place.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import '#renderer/shell/register.ts'
import '#renderer/places/frame/register.ts'
// Fetched before a test has to wait for it.
import '#renderer/places/work/WorkPlace.tsx'

beforeEach(closePlace)

type Answers = Record<string, () => RequestResult | Promise<RequestResult> | undefined>

async function show(answers: Answers, ...conversations: string[]) {
  const world = createWorld()
  for (const id of conversations.length ? conversations : ['ash', 'birch'])
    world.thread(id, { title: id, workspace: '/work' })
  world.answer = (line) => answers[Object.keys(answers).find((start) => line.startsWith(start)) ?? '']?.()
  writePref('work-coordinator', 'true')
  const shown = showInWindow(<PlacesSlot />, { world })
  openPlace({ kind: 'work' })
  await world.settle()
  return shown
}

const brief = () => page.getByRole('textbox', { name: 'Hand over to an agent on this computer' })
const target = (name: string) => page.getByRole('button', { name: `Agent: ${name}`, exact: true })

it('gives a brief to whoever was meant, once, however often it is sent, and loses none of its words', async () => {
  let answer: RequestResult = refusal(503)
  const { world } = await show({ 'POST /v1/threads/birch/turns': () => answer })
  await expect.element(target('birch')).toBeVisible()
  await brief().fill('Port the docs')
  // Another one comes first now.
  world.tell('ash', 'turn.started', { turn: { id: 'turn', thread_id: 'ash', status: 'in_progress' } })
  await userEvent.keyboard('{Tab}')
  await page.getByRole('button', { name: 'Send brief' }).click()
  const sent = () => world.fake.asked('POST /v1/threads/birch/turns').map(({ body }) => body as Record<string, unknown>)
  await expect.poll(() => sent().length).toBeGreaterThan(0)
  await world.settle(120_000)
  await expect.element(page.getByText('Couldn’t send the brief. It is still here. Try again.')).toBeVisible()
  // Whoever leaves the page and comes back finds the words, and whom they are for.
  closePlace()
  await expect.element(brief()).not.toBeInTheDocument()
  openPlace({ kind: 'work' })
  await expect.element(brief()).toHaveValue('Port the docs')
  await expect.element(target('birch')).toBeVisible()

  answer = ok({ turn: { id: 'turn2', thread_id: 'birch', status: 'in_progress' } })
  await page.getByRole('button', { name: 'Send brief' }).click()
  await expect.element(page.getByText('Sent to birch')).toBeVisible()
  await expect.element(brief()).toHaveValue('')
  expect(new Set(sent().map(({ operation_key: key }) => key)).size).toBe(1)
})

it('says that a brief isn’t sent where others wait for the person', async () => {
  const scope = draftScope(null, 'cedar')
  // They were written before a reload, and nobody has opened that conversation since.
  await writeRecord(`queue:${scope}`, { items: [{ id: 'vl-waiting', text: 'Earlier', images: [] }] })
  const { world } = await show({}, 'cedar')
  await brief().fill('Then the tests')
  await page.getByRole('button', { name: 'Send brief' }).click()
  await expect.element(page.getByText(/^Not sent: earlier messages there wait/)).toBeVisible()
  await expect.element(brief()).toHaveValue('Then the tests')
  expect(queueStore(scope).getState().items).toHaveLength(1)
  expect(world.fake.asked('POST /v1/threads/cedar/turns')).toEqual([])
  stash(queueStore(scope))
  await brief().fill('')
})

it('gives the words for a conversation that isn’t listed any more to nobody else unasked', async () => {
  for (const [field, text] of Object.entries({ 'work:brief': 'Port the docs', 'work:brief-for': 'gone' })) {
    composerStore(draftScope(null, field)).setState((state) => rewritten(state, { text }))
  }
  await show({
    'POST /v1/threads/ash/turns': () => ok({ turn: { id: 'turn', thread_id: 'ash', status: 'in_progress' } }),
  })
  await expect.element(target('—')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Send brief' })).toBeDisabled()
  await target('—').click()
  await page.getByRole('menuitemradio', { name: 'ash' }).click()
  await page.getByRole('button', { name: 'Send brief' }).click()
  await expect.element(page.getByText('Sent to ash')).toBeVisible()
})

it('keeps a brief for one who is at work until they have time', async () => {
  const { world } = await show({})
  world.tell('birch', 'turn.started', { turn: { id: 'turn', thread_id: 'birch', status: 'in_progress' } })
  await expect.element(target('birch')).toBeVisible()
  await brief().fill('Then the tests')
  await page.getByRole('button', { name: 'Send brief' }).click()
  await expect.element(page.getByText('Sent to birch')).toBeVisible()
  expect(world.fake.asked('POST /v1/threads/birch/turns')).toEqual([])
})

it('lets the person choose to which conversation a new mission belongs', async () => {
  const { world } = createFleetWorld()
  world.thread('ash', { title: 'Ash', workspace: '/work' })
  world.thread('elm', { title: 'Elm', workspace: '/elsewhere' })
  writePref('work-coordinator', 'true')
  showInWindow(<PlacesSlot />, { world })
  openPlace({ kind: 'work' })
  await world.settle()
  await page.getByRole('button', { name: 'New mission' }).click()
  await page.getByRole('button', { name: 'Coordinator: New session' }).click()
  await expect.element(page.getByRole('menuitemradio', { name: 'Ash' })).toBeVisible()
  expect(page.getByRole('menuitemradio').elements()).toHaveLength(2)
  await page.getByRole('menuitemradio', { name: 'Ash' }).click()
  await expect.element(page.getByRole('button', { name: 'Coordinator: Ash' })).toBeVisible()
  await page.getByRole('button', { name: 'Close' }).click()
})

it('shows the notes of the folder in which the mission works that is shown', async () => {
  const run = { id: 'm', name: 'Kites', lifecycle_status: 'running', labels: {} }
  const worker = {
    ...{ task_id: 'a', name: 'One', worker_id: 'w' },
    ...{ thread_id: 'thr_one', saved_session_id: null, availability: 'thread' },
  }
  const { world } = await show({
    'GET /v1/fleet/runs/m/membership': () => ok({ run_id: 'm', coordinator: null, workers: [worker] }),
    'GET /v1/fleet/runs/m/': () => ok({ workers: [], receipts: [] }),
    'GET /v1/fleet/runs/m': () => ok(run),
    'GET /v1/fleet/runs': () => ok({ runs: [run] }),
    'GET /v1/workspace/files?': () => ok({ entries: [{ name: 'one.md', path: 'one.md', kind: 'file' }] }),
  })
  await expect.element(page.getByRole('button', { name: 'one.md' })).toBeVisible()
  await expect.poll(() => world.fake.asked('GET /v1/workspace/files?').at(-1)?.path).toContain('thread_id=thr_one')
})

it('shows the notes of the folder that is open, and of no other', async () => {
  let late = (_: RequestResult) => {}
  const entry = (name: string) => ({ name, path: `.ridavuz/context/${name}`, kind: 'file' })
  const { tell, element, world } = await show({
    'GET /v1/workspace/files/read': () => new Promise((done) => (late = done)),
    'GET /v1/workspace/files': () => ok({ entries: [entry('plan.md'), entry('token.md')] }),
  })
  const note = page.getByRole('button', { name: 'plan.md' })
  await note.click()
  await expect.element(page.getByText('Loading note…')).toBeVisible()
  late(refusal(500))
  await expect.element(page.getByText('Couldn’t load this note.')).toBeVisible()
  await note.click()
  await expect.element(page.getByText('Loading note…')).toBeVisible()
  world.folder = '/other'
  tell(hostState({ workspace: '/other' }))
  late(ok({ content: 'Of the first folder' }))
  await expect.element(note).toHaveAttribute('aria-expanded', 'false')
  expect(element.textContent).not.toContain('Of the first folder')
  expect(element.textContent).not.toContain('token.md')
})
