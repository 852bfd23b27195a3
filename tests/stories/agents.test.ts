/** A conversation whose agent sends others out: one question, a card for each, and one reply with what all have found. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { FleetMembership } from '#core/engine/fleet.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, pointer } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { askWhereTo, say, sitDown } from './steps.ts'

const call = (name: string, input: object) => `call ${name} ${JSON.stringify(input)}`

/** Each writes a file; then it says that it is done, or goes on and on. */
const brief = (name: string, end: string[]) =>
  ['play', call('write_file', { path: `${name}.txt`, content: `${name}\n` }), 'then', ...end].join('\n')
const finish = (name: string) => [
  call('finish_task', { done: true, summary: `The ${name} flies.` }),
  'then',
  'say Done.',
]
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
const second = ['cyan', 'pink', 'grey']

const cards = ({ page }: MainWindow, state: string) =>
  page.locator(`[data-dispatch][data-state="${state}"]`).evaluateAll((all) => all.map(({ ariaLabel }) => ariaLabel))
const named = (...names: string[]) => names.map((name) => `Agent · ${name}`)

test('three things side by side: asked about once, stopped as one, and gone with their conversation', async () => {
  const place = placeForTest()
  const service = await startModelService({
    plays: {
      'Do these three things side by side': sendOut(first, finish),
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
  await window.answered()
  const rows = await window.rows()
  expect(rows.filter((row) => row.startsWith('reply:'))).toEqual(['reply: All three fly.'])
  await expect.poll(() => cards(window, 'ready')).toEqual(named('Three kites', ...first))
  await application.quit()

  const again = await startForTest(place)
  const later = windowOf(again.page)
  await later.answered()
  await expect.poll(later.rows).toEqual(rows)
  await later.page.getByRole('region', { name: 'Agent · green' }).getByRole('button', { name: 'Open agent' }).click()
  const details = later.page.getByRole('dialog')
  await details.getByText('The green flies.').waitFor()
  await details.getByRole('button', { name: 'Close' }).click()
  await details.waitFor({ state: 'detached' })

  await say(pointer, later, 'And three more')
  await pointer.allow(later)
  await until('all three are at it', () => second.every((name) => existsSync(join(place.folder, `${name}.txt`))))
  await later.page.locator('[data-stop]').click()
  await later.idle()
  await expect.poll(() => cards(later, 'stopped')).toEqual(named('Three kites', ...second))
  const engine = await again.engine()
  await expect.poll(() => engine.request('GET', '/v1/threads/running')).toEqual([])

  await later.composer.click()
  await askWhereTo(later)
  await focusComes(later.page.getByRole('option', { name: 'And three more' }))
  await later.page.keyboard.press('Enter')
  await later.button('Session and files').click()
  await later.button('Restore files and continue').click()
  await later.button('Open the copy').click()
  expect([...first, ...second].filter((name) => existsSync(join(place.folder, `${name}.txt`)))).toEqual(first)

  const { runs } = await engine.request<{ runs: { id: string }[] }>('GET', '/v1/fleet/runs')
  const members = await Promise.all(
    runs.map(({ id }) => engine.request<FleetMembership>('GET', `/v1/fleet/runs/${id}/membership`)),
  )
  const workers = members.flatMap((one) => one.workers.map(({ thread_id: thread }) => thread))
  const leader = members[0]!.coordinator!.assigned_thread_id
  expect(workers).toHaveLength(6)
  await engine.request('DELETE', `/v1/threads/${leader}`)
  for (const id of workers) await expect(engine.request('GET', `/v1/threads/${id}`)).rejects.toThrow('404')
})
