import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Automation } from '#core/engine/automations.ts'
import { createMovableTime } from '#engine/testing/time.ts'
import { engineAfterLines } from '../helpers/engine.ts'
import { startForTest, placeForTest } from '../helpers/forTest.ts'
import { pointer } from '../helpers/hands.ts'
import { hearNotices } from '../helpers/notices.ts'
import { minimize, windowOf } from '../helpers/window.ts'
import { choose } from './steps.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

test('two windows on two folders tell each need once, and take it back when it is answered elsewhere', async () => {
  const place = placeForTest()
  mkdirSync(join(place.root, 'other'))
  const application = await startForTest(place)
  const here = windowOf(application.page)
  await here.trust()
  await here.talk('list')
  await pointer.press(here.button(/^New session/))
  const there = windowOf(await application.openWindow(here.page))
  await pointer.press(there.sidebar.getByRole('button', { name: 'Choose folder' }))
  await pointer.chooseFolder(await application.dialog('chooser'), 'other')
  await there.session('list').waitFor()
  const { told, click } = await hearNotices(application)
  await Promise.all([minimize(here.page), minimize(there.page)])

  const engine = await application.engine()
  const [thread] = await engine.threads()
  await engine.say(thread!.id, 'run echo tide')
  const need = { text: 'list: Needs you · approve a command', isOpen: true }
  await expect.poll(told).toMatchObject([need])

  const [ask] = (await engine.thread(thread!.id)).pending_approvals
  await engine.request('POST', `/v1/approvals/${ask!.id}`, { decision: 'allow', scope: 'once' })
  const done = { text: 'list: Done', isOpen: true }
  await expect.poll(told).toMatchObject([{ ...need, isOpen: false }, done])

  const { id } = (await told())[1]!
  await click(id)
  await expect.poll(() => here.title.allTextContents()).toEqual(['list'])
  expect(await there.title.allTextContents()).toEqual([])
  expect(await application.quit()).toBe(0)
})

test('what runs by itself is heard of though nobody looks: once that it is done, once that it needs an answer', async () => {
  const place = placeForTest()
  const service = await startModelService({
    plays: {
      'Say what changed.': 'say Nothing did.',
      'Keep a diary.': 'call write_file {"path":"diary.txt","content":"Calm"}\nthen\nsay Kept.',
    },
  })
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  // What new sessions of the person's may do, a run may not.
  const settings = join(place.environment['RIDAVUZ_HOME']!, 'config.toml')
  writeFileSync(settings, `permission_posture = "full-access"\n${readFileSync(settings, 'utf8')}`)
  const time = createMovableTime(place.root)
  const application = await startForTest(place, {
    environment: engineAfterLines(place, `export NODE_OPTIONS='${time.environment.NODE_OPTIONS}'`),
  })
  const window = windowOf(application.page)
  await window.trust()
  const engine = await application.engine()
  const make = (name: string, prompt: string, hours: number) =>
    engine.request<Automation>('POST', '/v1/automations', {
      ...{ name, prompt, rrule: `FREQ=HOURLY;INTERVAL=${hours}`, cwds: [place.folder] },
      ...{ allow_shell: false, trust_mode: false, auto_approve: false },
    })
  const { told, click } = await hearNotices(application)
  const { next_run_at } = await make('Brief', 'Say what changed.', 12)
  await choose(window.page, 'Control+K', 'automations', 'Open automations')
  await window.page.locator('[data-routine]').waitFor()
  // The form takes what is typed before it is there, and once more when it is there already.
  for (const words of ['Half ', 'a name']) {
    await choose(window.page, 'Control+K', 'new automation')
    await window.page.keyboard.type(words)
    await window.page.locator('[data-palette]').waitFor({ state: 'detached' })
  }
  await minimize(window.page)
  time.set(next_run_at!)
  await expect.poll(told).toMatchObject([{ text: 'Brief: Done', isOpen: true }])
  const diary = await make('Diary', 'Keep a diary.', 1)
  time.set(diary.next_run_at!)
  await expect
    .poll(async () => (await told()).map(({ text }) => text))
    .toContain('Diary: Needs you · approve a file change')

  const { id } = (await told()).find(({ text }) => text.startsWith('Diary'))!
  await click(id)
  await expect.poll(() => window.title.allTextContents()).toEqual(['Diary'])
  await window.button('Allow once').click()
  await window.answered()
  await choose(window.page, 'Control+K', 'new automation')
  await expect.poll(() => window.page.getByRole('textbox', { name: 'Name' }).inputValue()).toBe('Half a name')
  expect((await told()).filter(({ text }) => text.startsWith('Brief'))).toHaveLength(1)
  expect(await application.quit()).toBe(0)
})
