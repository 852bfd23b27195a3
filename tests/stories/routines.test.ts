/*
 * Takes routines through their whole life in a real window, with a scripted model service and a
 * clock that the test moves. The first routine is written by hand, paused, missed, run and
 * deleted; the second starts from a card, the third because the model asks for it. The clock has
 * to be made before the application starts, since the Engine receives it through its environment.
 * Later steps build on earlier ones: the commit is dated by the moved clock, and the third routine
 * is found by its name among those already there.
 */
import { execFileSync } from 'node:child_process'
import { expect, onTestFinished, test } from 'vitest'
import type { Automation } from '#core/engine/automations.ts'
import { createMovableTime } from '#engine/testing/time.ts'
import { engineAfterLines } from '../helpers/engine.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { keyboard } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { choose } from './steps.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

const _rights = { allow_shell: false, trust_mode: false, auto_approve: false }

test('a routine is made, paused, caught up on and deleted by keyboard alone; others start from a card and by asking', async () => {
  const place = placeForTest()
  const weekly = {
    ...{ name: 'What changed', instructions: 'Say what changed this week.', goes_on_here: true },
    schedule: 'FREQ=WEEKLY;BYDAY=FR;BYHOUR=16;BYMINUTE=0',
  }
  // The words on the left are what the model hears, on the right what it does. A routine's
  // instructions reach it the same way, so the weekly one, once due, is answered with "Much did."
  const service = await startModelService({
    plays: {
      'Say what changed.': 'say Nothing did.',
      'Write my morning brief': 'call git_history {}\ncall list_sessions {}\nthen\nsay Here it is.',
      'Every Friday afternoon': `call create_routine ${JSON.stringify(weekly)}\nthen\nsay It is set.`,
      'Say what changed this week.': 'say Much did.',
    },
  })
  onTestFinished(service.end)
  const time = createMovableTime(place.root)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const application = await startForTest(place, {
    environment: engineAfterLines(place, `export NODE_OPTIONS='${time.environment.NODE_OPTIONS}'`),
  })
  const window = windowOf(application.page)
  const { page, button } = window
  await window.trust()

  await choose(page, 'Control+K', 'automations', 'Open automations')
  await page.getByRole('heading', { name: 'Automations' }).waitFor()
  await keyboard.press(button('New automation').first())
  // Nothing is clicked first: the new form has to put the focus in the field for the name by
  // itself.
  await page.keyboard.type('Brief')
  await keyboard.type(page.getByRole('textbox', { name: 'Instructions' }), 'Say what changed.')
  await page.keyboard.press('Escape')
  // Escape leaves the form unsaved, and the reload takes away whatever the window only remembered.
  await window.reload()
  await keyboard.press(button('New automation').first())
  await until('the words are there again', async () => {
    const fields = await page.getByRole('textbox').all()
    // The values of all text fields on the page, joined by commas: exactly these two, in this
    // order.
    return (await Promise.all(fields.map((field) => field.inputValue()))).join() === 'Brief,Say what changed.'
  })
  await page.keyboard.press('Control+Enter')
  const row = page.locator('[data-routine]')
  await row.getByText('Every day at 09:00').waitFor()
  // Pausing swaps the pressed button for another. If the focus fell to the page with it, somebody
  // at the keyboard would have to find the row again.
  const isOnRow = () => row.evaluate((one) => one.contains(document.activeElement))
  await keyboard.press(button('Pause'))
  await row.getByText('Paused').waitFor()
  await until('the focus is still on the row', isOnRow)
  await keyboard.press(button('Resume'))
  await row.getByText('Next').waitFor()

  // The computer sleeps over its hour.
  const { next_run_at } = (await (await application.engine()).request<Automation[]>('GET', '/v1/automations'))[0]!
  // 600,000 ms is ten minutes: at a run due at 09:00 the clock now says 09:10, and the routine
  // counts as missed.
  time.set(Date.parse(next_run_at!) + 600_000)
  await keyboard.press(button('Run now: Brief'))
  await page.locator('[data-task-status="completed"]').waitFor()
  await page.locator('[data-missed]').waitFor({ state: 'detached' })
  await keyboard.press(row.getByRole('button', { name: 'More for Brief' }))
  await page.getByRole('menuitem', { name: 'Delete' }).waitFor()
  // In the open menu the letter alone picks Delete, which then still asks in a dialog.
  await page.keyboard.press('d')
  await keyboard.press(page.getByRole('dialog').getByRole('button', { name: 'Delete' }))
  await page.getByText('No automations yet.').waitFor()
  // The row that had the focus is gone, so the focus has to move to what remains of the page.
  await until('the focus is on the page', () =>
    page.locator('[data-routines]').evaluate((one) => one.contains(document.activeElement)),
  )

  // The brief knows yesterday's commits and the conversation that waits.
  const git = (...words: string[]) =>
    execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', ...words], {
      cwd: place.folder,
      env: { ...place.environment, GIT_COMMITTER_DATE: new Date(time.now() - 43_200_000).toISOString() },
    })
  git('init', '-q')
  git('commit', '-q', '--allow-empty', '-m', 'Let kites fly higher')
  const engine = await application.engine()
  const waits = await engine.begin(place.folder)
  await engine.request('PATCH', `/v1/threads/${waits}`, { permission_posture: 'ask', title: 'Mend the tail' })
  // With the posture "ask", the write stops for permission. Nobody gives it, so the conversation
  // is still waiting when the brief is made.
  await engine.say(waits, 'play\ncall write_file {"path":"tail.txt","content":"Long"}')
  await engine.events(waits, ({ event }) => event === 'approval.required')
  await keyboard.press(button('Start: Morning brief'))
  await keyboard.press(row.getByRole('button', { name: 'Run now' }))
  // Looks at what was sent to the model and not at its answer, which is scripted and would be the
  // same without the commit and the title.
  await until('the model knows both', () =>
    service.requests.some(({ heard }) => {
      const said = JSON.stringify(heard?.said ?? '')
      return said.includes('Let kites fly higher') && said.includes('Mend the tail” waits for the person')
    }),
  )

  await page.keyboard.press('Escape')
  await window.send('Every Friday afternoon, tell me what changed.')
  const asked = page.locator('[data-approval-routine]').first()
  await asked.getByText('Say what changed this week.').waitFor()
  // The rule in weekly, FR with hour 16 and minute 0, is shown in words before anybody agrees to
  // it.
  await asked.getByText('Friday at 16:00').waitFor()
  await keyboard.press(button('Allow once'))
  await window.answered()
  // Found by name, because the morning brief is in the list too.
  const made = (await engine.request<Automation[]>('GET', '/v1/automations')).find(({ name }) => name === weekly.name)!
  time.set(made.next_run_at!)
  // Nobody presses anything this time: the clock reaching the hour is enough. The reply arrives in
  // the open conversation, as goes_on_here asks.
  await until('it has happened', async () => (await window.rows()).at(-1) === 'reply: Much did.')
  expect(await application.quit()).toBe(0)
})
