/*
 * Checks the board in a real browser page against a faked Engine, after two tables for the plain
 * functions behind its words. A test fills the fake with missions and workers, shows the board,
 * presses what a person would press, and then looks at the page or at the requests the fake has
 * recorded. Some tests hold an answer back as an open promise, to change the page before it
 * arrives. Cards come only after a reading, so a test waits for one with `isThere` before it looks
 * at its buttons.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createFleetWorld, run, showBoard, worker } from '#renderer/fleet/testing/missions.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { needOf } from './need.ts'
import { resultWord } from './words.ts'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const find = (selector: string) => document.querySelector<HTMLElement>(selector)
/**
 * Undefined while there is no such card, which is what `isThere` polls for.
 */
const textOf = (id: string) => find(`[data-fleet-worker-card="${id}"]`)?.textContent
const isThere = (id: string) => expect.poll(() => textOf(id)).toBeDefined()

// Blank text is no need at all. An id lands in `questionId` only for the kind "question", and
// state and reason are joined as "blocked: no wind".
test.each([
  [null, null],
  ['  ', null],
  ['It is stuck', { text: 'It is stuck', questionId: null, approvalId: null }],
  [
    { kind: 'question', id: 'q', message: 'Which?' },
    { text: 'Which?', questionId: 'q', approvalId: null },
  ],
  [
    { state: 'blocked', reason: 'no wind' },
    { text: 'blocked: no wind', questionId: null, approvalId: null },
  ],
])('%j says that a worker needs %j', (alert_state, need) => expect(needOf({ alert_state })).toEqual(need))

// "skip" stands here twice: whether the task can be retried decides between "Stopped" and "Not
// checked".
test.each([
  ['pass', false, 'Passed'],
  ['fail', true, 'Failed'],
  ['skip', false, 'Not checked'],
  ['skip', true, 'Stopped'],
])('%s reads as what has become of the task', (result, retry_eligible, word) =>
  expect(resultWord({ result, retry_eligible })).toBe(word),
)

// Each worker has its status as its id too, so one string finds both the card and what is expected
// of it.
test('a worker can be interrupted, stopped and restarted as far as that makes sense', async () => {
  const engine = createFleetWorld()
  engine.runs = [run('a', 'running')]
  // First letters of the actions that must be enabled, in the order interrupt, stop, restart.
  // "Completed" has a capital to show that case doesn't matter.
  const states = { busy: 'isr', starting: 'is', draining: 's', retired: '', Completed: 'r', offline: 'r' }
  engine.workers = { a: Object.keys(states).map((status) => worker(status, status)) }
  showBoard(engine)
  await isThere('offline')
  // Looks for `aria-disabled`, as these buttons stay focusable. A button that isn't found would
  // count as enabled, so the cards must be there first.
  const can = (status: string) =>
    ['interrupt', 'stop', 'restart']
      .filter((action) => !find(`[data-fleet-worker-${action}="${status}"][aria-disabled]`))
      .map((action) => action[0])
      .join('')
  expect(Object.fromEntries(Object.keys(states).map((status) => [status, can(status)]))).toEqual(states)
})

// Two requests are held, the tab is changed, and both are refused while "Messages" is in front.
// Back on the first tab, the buttons must be free again and both refusals must be readable.
test('what was pressed comes to its end while another tab is in front of it', async () => {
  const engine = createFleetWorld()
  engine.runs = [run('a', 'pending')]
  // The label carries a made-up token, to see that the command is shown without it.
  engine.workers = {
    a: [worker('one', 'busy', { latest_event: { label: 'curl -H "Authorization: Bearer abc123def456"' } })],
  }
  const answers: ((_: ReturnType<typeof ok>) => void)[] = []
  const isHeld = (line: string) => line.endsWith('/start') || line.endsWith('/interrupt')
  // Requests to start or interrupt wait until the test resolves them; for other lines the function
  // gives undefined.
  engine.answer = (line) => (isHeld(line) ? new Promise((done) => answers.push(done)) : undefined)
  showBoard(engine)
  await isThere('one')
  expect(textOf('one')).toContain('curl')
  expect(textOf('one')).not.toContain('abc123def456')

  await button('Start mission').click()
  await userEvent.click(find('[data-fleet-worker-interrupt="one"]')!)
  // Both requests must be under way before the tab changes, or there would be nothing to finish
  // behind it.
  await expect.poll(() => answers).toHaveLength(2)
  await page.getByRole('tab', { name: 'Messages' }).click()
  await expect.element(button('Start mission')).not.toBeInTheDocument()
  for (const answer of answers) answer(refusal(409, 'over', 'Not now.'))
  await page.getByRole('tab', { name: 'Overview' }).click()
  await expect.element(button('Start mission')).toBeEnabled()
  await expect.poll(() => textOf('one')).toContain('Not now.')
  expect(find('[data-fleet-worker-interrupt="one"]')!.ariaDisabled).not.toBe('true')
  expect(find('[data-fleet-run-error]')!.textContent).toBe('Not now.')
})

test('what goes wrong stands where it was pressed, and on no other mission', async () => {
  const engine = createFleetWorld()
  engine.runs = [run('a', 'running'), run('b', 'paused')]
  engine.workers = { a: [worker('one', 'busy'), worker('two', 'busy')], b: [worker('three', 'failed')] }
  // Each interrupt puts its own resolver here, so the first call below settles the first request
  // and the later call the second.
  let answer = (_: ReturnType<typeof ok>) => {}
  engine.answer = (line) => (line.endsWith('/interrupt') ? new Promise((done) => (answer = done)) : undefined)
  showBoard(engine)
  await isThere('two')
  const interrupt = find('[data-fleet-worker-interrupt="two"]')!
  // Two quick presses must make one request: the first one disables the button.
  await userEvent.dblClick(interrupt)
  expect(engine.changes).toHaveLength(1)
  answer(refusal(409, 'over', 'It has just ended.'))
  await expect.poll(() => textOf('two')).toContain('It has just ended.')
  expect(textOf('one')).not.toContain('It has just ended.')

  await userEvent.click(interrupt)
  await button('Mission: Mission a').click()
  await page.getByRole('menuitemradio', { name: 'Mission b' }).click()
  await isThere('three')
  // Mission b is in front by now. The whole body is searched afterwards, so the late message would
  // be noticed wherever it stood.
  answer(refusal(409, 'over', 'Too late.'))
  await expect.element(button('Start mission')).toBeVisible()
  expect(document.body.textContent).not.toContain('Too late.')
})

// The first press must bring up the question of trust and send no change; once the folder is
// trusted, the second press sends exactly one start.
test('no mission starts while nobody has said that they trust the folder in which its conversation works', async () => {
  const engine = createFleetWorld()
  engine.able['thread_scoped_reads'] = true
  engine.runs = [run('a', 'pending', { coordinator_thread_id: 'thr' })]
  let trusted = false
  // Reads `trusted` at the time of each request, so setting it later changes the next answer.
  engine.answer = (line) =>
    /workspace\/status\?.*thread_id=thr/.test(line)
      ? ok({ workspace: '/stranger', workspace_trusted: trusted })
      : undefined
  showBoard(engine)
  await button('Start mission').click()
  await expect.element(page.getByText(translate('trust.heading'))).toBeVisible()
  expect(engine.changes).toEqual([])
  trusted = true
  await button('Start mission').click()
  await expect.poll(() => engine.changes.map(({ line }) => line)).toEqual(['POST /v1/fleet/runs/a/start'])
})

// Compares how often workers and receipts are read while an agent reports progress.
test('what its agents do has only the workers read again', async () => {
  const engine = createFleetWorld()
  const { world } = engine
  const says = (label: string) => [worker('one', 'busy', { latest_event: { label } })]
  engine.runs = [run('a', 'paused')]
  engine.workers = { a: says('Begins') }
  world.thread('lead', { title: 'Lead', workspace: '/work/lead' })
  showBoard(engine, 'lead')
  await isThere('one')
  await world.settle()
  await button('Open session').click()
  await expect.poll(() => world.settle().then(() => world.line('lead'))).toBeTruthy()

  // The event itself doesn't carry the label, so the new text can reach the card only by reading
  // the workers again. Waiting for it each time keeps the four events from being answered by one
  // reading.
  for (const label of ['Reads', 'Thinks', 'Writes', 'Tests']) {
    engine.workers = { a: says(label) }
    world.tell('lead', 'agent.progress', { agent_id: 'one', worker_status: 'running' })
    await expect.poll(() => textOf('one')).toContain(label)
  }
  const readings = (what: string) => world.fake.asked(`GET /v1/fleet/runs/a/${what}`).length
  // The difference leaves out the readings that both have in common: 6 of workers and 2 of
  // receipts would give 4. If each event had both read again, it would stay near 0.
  expect(readings('workers') - readings('receipts')).toBeGreaterThan(1)
})
