/** A conversation whose agent sends others out: one question, a card for each, and one reply with what all have found. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ListedApproval } from '#core/engine/asks.ts'
import type { FleetMembership, FleetRun } from '#core/engine/fleet.ts'
import type { Engine } from '../helpers/engine.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard, pointer } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { askWhereTo, say, sitDown } from './steps.ts'

/**
 * One call on one line. `JSON.stringify` writes line breaks as `\n`, so a whole script can travel
 * as a brief inside another script without being cut into lines.
 */
const call = (name: string, input: object) => `call ${name} ${JSON.stringify(input)}`

/** Each writes a file; then it says that it is done, or goes on and on. */
const brief = (name: string, end: string[]) =>
  ['play', call('write_file', { path: `${name}.txt`, content: `${name}\n` }), 'then', ...end].join('\n')
/**
 * The closing steps of a worker: it hands in its summary, then ends its turn with a reply.
 */
const finish = (name: string) => [
  call('finish_task', { done: true, summary: `The ${name} flies.` }),
  'then',
  'say Done.',
]
/**
 * The script of the leading agent. `endOf` gives the last steps for each name, so the workers of
 * one start can end differently.
 */
const sendOut = (names: string[], endOf: (name: string) => string[]) =>
  [
    call('agent', {
      ...{ action: 'start', name: 'Three kites' },
      agents: names.map((name) => ({ name, brief: brief(name, endOf(name)) })),
    }),
    'then',
    'say All three fly.',
  ].join('\n')

const first = ['red', 'green', 'blue']
/**
 * Appending rather than overwriting: a command that ran twice would leave two lines.
 */
const asks = call('exec_shell', { command: 'echo once >> asked.txt' })
const second = ['cyan', 'pink', 'grey']

/** The person’s own, which sixteen workers must not push out of the list. */
const trees = ['Ash', 'Birch', 'Cedar', 'Elm', 'Hazel', 'Larch', 'Maple', 'Oak']

/**
 * Goes to the Engine directly, without a model call by the leader. The runs still belong to the
 * given thread, which is what ties the workers to that conversation.
 */
async function sendSixteen({ request }: Engine, coordinator_thread_id: string) {
  const tasks = Array.from({ length: 16 }, (_, at) => ({
    ...{ id: `vuzez-${at + 1}`, name: `Kite ${at + 1}`, objective: 'Fly', worker: { role: 'general' } },
    instructions: ['play', ...finish('kite')].join('\n'),
  }))
  // As many workers as tasks are allowed, so none has to wait for another to end.
  const { run } = await request<{ run: FleetRun }>('POST', '/v1/fleet/runs', {
    ...{ name: 'Sixteen kites', labels: {}, target: 'this_computer', coordinator_thread_id, max_workers: 16 },
    ...{ roles: [{ name: 'general' }], workflow: { id: 'mission-1', kind: 'parallel', tasks } },
  })
  await request('POST', `/v1/fleet/runs/${run.id}/start`)
  // Creating and starting are two requests, and neither waits for the work, so the status is asked
  // for until it reads completed.
  await until('all sixteen fly', async () => {
    const { lifecycle_status: status } = await request<FleetRun>('GET', `/v1/fleet/runs/${run.id}`)
    return status === 'completed'
  })
}

/**
 * The names of the cards in the given state, in the order of the page. The run has a card of its
 * own, ahead of those of its workers.
 */
const cards = ({ page }: MainWindow, state: string) =>
  page.locator(`[data-dispatch][data-state="${state}"]`).evaluateAll((all) => all.map(({ ariaLabel }) => ariaLabel))
const named = (...names: string[]) => names.map((name) => `Agent · ${name}`)

test('three things side by side: asked about once, stopped as one, and gone with their conversation', {
  timeout: 240_000,
}, async () => {
  const place = placeForTest()
  const elsewhere = join(place.root, 'elsewhere')
  mkdirSync(elsewhere)
  // The host lets pages open only what the person has worked in.
  writeFileSync(join(place.userData, 'folders.json'), JSON.stringify({ folders: [{ path: elsewhere, openedAt: 1 }] }))
  // The key is what the person says, the value what the model then does. In the first round only
  // blue runs a command and so needs permission; in the second nobody finishes, which leaves time
  // to look away, quit and stop.
  const service = await startModelService({
    plays: {
      'Do these three things side by side': sendOut(first, (name) => [
        ...(name === 'blue' ? [asks, 'then'] : []),
        ...finish(name),
      ]),
      'And three more': sendOut(second, () => ['keep 600000']),
    },
  })
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const { application, window } = await sitDown(pointer, place)
  await window.button(/^Permissions: /).click()
  await window.page.getByRole('menuitemradio', { name: /^Accept edits/ }).click()

  await say(pointer, window, 'Do these three things side by side')
  await window.approval.getByText('Let 3 agents work: red, green, blue').first().waitFor()
  await pointer.allow(window)
  await window.approval.getByText('echo once >> asked.txt').first().waitFor()
  const allow = window.approval.getByRole('button', { name: 'Allow once', disabled: false })
  // Held as an element, so the click goes to this very button even when the other answer has
  // already changed the page.
  const button = (await allow.elementHandle())!
  const before = await application.engine()
  const { request } = before
  const asked = (await request<ListedApproval[]>('GET', '/v1/approvals')).find(({ outcome }) => outcome === 'pending')!
  // It is answered here and on another page at the same moment.
  await Promise.all([
    button.evaluate((button) => (button as HTMLElement).click()),
    request('POST', `/v1/approvals/${asked.approval_id}`, { decision: 'allow' }).catch(() => {}),
  ])
  await window.answered()
  expect(readFileSync(join(place.folder, 'asked.txt'), 'utf8')).toBe('once\n')
  await expect.poll(() => window.approval.count()).toBe(0)
  const rows = await window.rows()
  // The workers' own `Done.` must not appear: the conversation shows one reply, that of the
  // leading agent.
  expect(rows.filter((row) => row.startsWith('reply:'))).toEqual(['reply: All three fly.'])
  await expect.poll(() => cards(window, 'ready')).toEqual(named('Three kites', ...first))
  for (const name of trees) await before.say(await before.begin(place.folder), name)
  // The list tells at once what others have begun.
  await window.session('Oak').waitFor()
  await before.say(await before.begin(elsewhere), 'Look around')
  // Nothing may be running here, or quitting would first ask whether to stop the tasks, as it does
  // further down.
  await expect.poll(() => request('GET', '/v1/threads/running')).toEqual([])
  await application.quit()

  const again = await startForTest(place)
  const later = windowOf(again.page)
  await later.answered()
  // After the restart the conversation must read exactly as before, row by row.
  await expect.poll(later.rows).toEqual(rows)
  const green = later.page.getByRole('region', { name: 'Agent · green' })
  await keyboard.press(green.getByRole('button', { name: 'Open agent' }))
  const details = later.page.getByRole('dialog')
  await details.getByText('The green flies.').waitFor()
  await details.getByRole('button', { name: 'Close' }).click()
  await details.waitFor({ state: 'detached' })

  await say(pointer, later, 'And three more')
  await keyboard.allow(later)
  // Their files prove that the workers have begun. From here on they stay busy until they are
  // stopped.
  await until('all three are at it', () => second.every((name) => existsSync(join(place.folder, `${name}.txt`))))
  await later.page.locator('[data-vuzez-row] [data-vuzez-activity-glyph="delegating"]').waitFor()
  // They go on while the window shows another folder, and who quits hears of them.
  const engine = await again.engine()
  await later.open('Look around')
  const shownFolder = () => later.page.evaluate<string>('ridavuz.state().then(({ workspace }) => workspace)')
  // The window must really have changed its folder, or the tasks going on below would prove
  // nothing.
  await expect.poll(shownFolder).toMatch(/elsewhere$/)
  await later.idle()
  await later.page.keyboard.press('Control+q')
  const quitting = await again.dialog('message')
  await quitting.getByText('Stop running tasks and quit?').waitFor()
  // Cancel keeps the application and the tasks alive, so the cards must still be running on
  // return.
  await pointer.press(quitting.getByRole('button', { name: 'Cancel' }))
  await later.open('Do these three things side by side')
  await expect.poll(() => cards(later, 'running')).toEqual(named('Three kites', ...second))
  // One stop for the conversation ends the run and all three workers; the Engine must then report
  // no running thread either.
  await later.page.locator('[data-stop]').click()
  await later.idle()
  await expect.poll(() => cards(later, 'stopped')).toEqual(named('Three kites', ...second))
  await expect.poll(() => engine.request('GET', '/v1/threads/running')).toEqual([])

  await later.composer.click()
  // Goes back to the point before `And three more` and restores the files with it, into a copy of
  // the conversation.
  await askWhereTo(later)
  await focusComes(later.page.getByRole('option', { name: 'And three more' }))
  await later.page.keyboard.press('Enter')
  await later.button('Session and files').click()
  await later.button('Restore files and continue').click()
  await later.button('Open the copy').click()
  // The second three files came after that point and are gone; the first three came before it and
  // stay.
  expect([...first, ...second].filter((name) => existsSync(join(place.folder, `${name}.txt`)))).toEqual(first)

  const missions = async () => (await engine.request<{ runs: FleetRun[] }>('GET', '/v1/fleet/runs')).runs
  // The leader of the runs is the conversation that started them. The sixteen are tied to it as
  // well, so that one deletion later concerns them all.
  const leader = (await missions())[0]!.coordinator_thread_id!
  await sendSixteen(engine, leader)
  await later.reload()
  // Eleven are the eight trees, `Look around`, the conversation with the kites and its copy. The
  // workers have threads too, but must not be counted here.
  await later.button('Show all 11').click()
  for (const name of [...trees, 'Look around']) await later.session(name).waitFor()
  const members = await Promise.all(
    (await missions()).map(({ id }) => engine.request<FleetMembership>('GET', `/v1/fleet/runs/${id}/membership`)),
  )
  const workers = members.flatMap((one) => one.workers.map(({ thread_id: thread }) => thread))
  // Three, three and sixteen workers from the three runs.
  expect(workers).toHaveLength(22)
  await engine.request('DELETE', `/v1/threads/${leader}`)
  // Deleting the leader must take the workers' threads with it, so each of them now answers 404.
  for (const id of workers) await expect(engine.request('GET', `/v1/threads/${id}`)).rejects.toThrow('404')
})
