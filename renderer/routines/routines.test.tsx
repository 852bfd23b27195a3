/*
 * Drives the page of automations and check-ins in a real browser against a pretend engine, mostly
 * by keyboard. A test usually fills the engine's lists, opens the window through showRoutines, and
 * acts on it; then it compares what is shown, where the focus is, and the changes the engine
 * recorded. The answer function of the engine can be swapped midway to lose an answer, refuse a
 * request or let it pass. The last tables check the reckoning of check-in times without a window.
 */
import axe from 'axe-core'
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { bumpRoutinesVersion } from '#renderer/foundation/schedule/version.ts'
import { closeRoutineHistory, openRoutineHistory } from '#renderer/shell/stores/routineHistory.ts'
import { setRoutinesAsk } from '#renderer/shell/stores/routines.ts'
import { fireTime, localInputTime } from './dialogs/fireTime.ts'
import { inHours, routine, runOf, weekdays } from './testing/engine.ts'
import { showRoutines } from './testing/window.tsx'

/**
 * Exact, so that Pause or Stop isn't also found inside a longer name. The text fields below are
 * matched loosely.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name })
/**
 * Null when the row isn't there, which tests use both to wait for a row and to prove that it is
 * absent.
 */
const row = (name: string) => document.querySelector<HTMLElement>(`[data-routine="${name}"]`)
const keys = (text: string) => userEvent.keyboard(text)

test('a routine that is half written is there again after Escape, and is made once though an answer was lost', async () => {
  const engine = showRoutines()
  await button('New automation').first().click()
  await expect.element(field('Name')).toHaveFocus()
  // Sending with no instructions yet must not submit; the focus goes to the field that is still
  // missing.
  await keys('Brief{Control>}{Enter}{/Control}')
  await expect.element(field('Instructions')).toHaveFocus()
  await keys('{Shift>}{Tab}{/Shift}')
  await expect.element(field('Name')).toHaveFocus()
  await keys('{Tab}')
  await keys('Say what changed')
  await page.getByRole('combobox', { name: 'Repeat' }).click()
  await page.getByRole('option', { name: 'Weekdays' }).click()
  await keys('{Escape}')
  await expect.element(page.getByRole('heading', { name: 'Automations' })).toHaveFocus()

  // Opens the form a second time to see that the name and the instructions outlived Escape.
  await button('New automation').first().click()
  await expect.element(field('Name')).toHaveValue('Brief')
  await expect.element(field('Instructions')).toHaveValue('Say what changed')
  const fields = [...document.querySelectorAll('[data-routine-form] :is(input, textarea, [role="combobox"], button)')]
  // The order in the document is also the order for Tab, so the button that creates has to come
  // last, right after Cancel.
  expect(fields.slice(-2).map(({ textContent }) => textContent)).toEqual(['Cancel', 'Create automation'])
  // The request gets there but its answer doesn't, so the window can't know whether the automation
  // was made.
  engine.answer = () => lost
  await button('Create automation').click()
  await expect.element(page.getByText('That didn’t work')).toBeVisible()
  engine.answer = () => refusal(400, 'trust', 'Nobody trusts this folder yet.')
  await button('Create automation').click()
  await expect.element(page.getByText('Nobody trusts this folder yet.')).toBeVisible()
  engine.answer = () => undefined
  // The words are changed before the third attempt, which makes it a different request from the
  // two before.
  await field('Instructions').fill('Say what changed, briefly')
  await keys('{Control>}{Enter}{/Control}')
  await expect.element(page.getByText('Brief is scheduled')).toBeVisible()

  const [first, second, third] = engine.changes
  // Unchanged words are sent again as the very same request with the same key, so a repeat can be
  // told from a second automation. Once the words differ, the key has to differ as well.
  expect(first).toEqual(second)
  expect(third!.key).not.toBe(first!.key)
  // The weekdays were picked in the form, while 9:00 was never touched and is its default time.
  // The three permissions are sent as false outright and not left out.
  expect(third!.body).toEqual({
    ...{ name: 'Brief', prompt: 'Say what changed, briefly', cwds: ['/work'] },
    ...{ rrule: 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=9;BYMINUTE=0' },
    ...{ allow_shell: false, trust_mode: false, auto_approve: false },
  })
  // After a success the draft is used up and the form starts empty.
  await button('New automation').first().click()
  await expect.element(field('Name')).toHaveValue('')
})

test('a rule that no form can show stays as it is, and the model too', async () => {
  // Saturday and Sunday at 10:00, a choice the simple schedule doesn't have, so the form must open
  // with the rule as text.
  const rrule = 'FREQ=WEEKLY;BYDAY=SA,SU;BYHOUR=10;BYMINUTE=0'
  const own = { model: 'gone-1', model_provider: 'old', destination_thread_id: 'notes' }
  const engine = showRoutines((engine) => {
    engine.routines = [routine('Weekend', { rrule, ...own, revision: 7 })]
  })
  await expect.element(page.getByText('Weekend')).toBeVisible()
  setRoutinesAsk({ kind: 'edit', id: 'Weekend' })
  await expect.element(field('Schedule rule')).toHaveValue(rrule)
  // Going to the simple schedule and back may not replace the rule with one of the simple ones.
  await button('Simple schedule').click()
  await button('Custom schedule').click()
  await expect.element(field('Schedule rule')).toHaveValue(rrule)
  await field('Schedule rule').fill('')
  // Moves the focus away from the emptied rule first. Only then does its return show that the form
  // leads to the field that keeps it from being saved.
  field('Name').element().focus()
  await keys('{Control>}{Enter}{/Control}')
  await expect.element(field('Schedule rule')).toHaveFocus()
  await keys(rrule)
  await page.getByRole('combobox', { name: 'Where' }).click()
  await page.getByRole('option', { name: 'A new session each time' }).click()
  await button('Save').click()
  await expect.element(page.getByText('Weekend was updated')).toBeVisible()
  // The revision in the address is the one the routine was read with. The unknown model and its
  // provider go back unchanged, and the session that was left is sent as null: leaving the field
  // out would not say that it was cleared.
  expect(engine.changes).toMatchObject([
    {
      line: 'PATCH /v1/automations/Weekend?expected_revision=7',
      body: { rrule, model: 'gone-1', model_provider: 'old', destination_thread_id: null },
    },
  ])
})

test('each row tells how it stands; what needs the person doesn’t say that it runs', async () => {
  // One routine for each combination that matters, named by a letter so that the expected list
  // below can be read in the same order.
  showRoutines((engine) => {
    engine.routines = [
      routine('a', { latest_run: runOf('a', 'running') }),
      routine('b', { latest_run: runOf('b', 'running', { needs_person: true }) }),
      routine('c', { latest_run: runOf('c', 'queued') }),
      routine('d', { latest_run: runOf('d', 'failed', { error: 'No answer' }) }),
      routine('e', { status: 'paused' }),
      routine('f', { latest_run: runOf('f', 'queued', { needs_person: true }) }),
      routine('g', { status: 'paused', is_over: true, latest_run: runOf('g', 'failed') }),
      routine('h', { status: 'paused', is_over: true, unkept: 'missed', latest_run: runOf('h', 'failed') }),
      routine('i', { status: 'paused', is_over: true, unkept: 'skipped' }),
      routine('elsewhere', { cwds: ['/other'] }),
    ]
    // Due an hour ago and being sent out right now, which is what the row calls Starting, unless
    // it needs the person.
    const checkIn = { message: 'Tell me', fire_at: inHours(-1), workspace: '/work', status: 'dispatching' }
    engine.checkIns = [
      { ...checkIn, trigger_id: 'a' },
      { ...checkIn, trigger_id: 'b', needs_person: true },
    ]
  })
  await expect.poll(() => row('a')).toBeTruthy()
  const said = [...'abcdefghi'].map((id) => {
    // The mark comes from its data attribute, and the first element with an id holds the words for
    // the state.
    const [mark, ...words] = [row(id)!.querySelector('[data-mark]'), ...row(id)!.querySelectorAll('[id]')]
    // The menu button is left out by its aria-haspopup. A row that offers nothing pressing gives
    // undefined here.
    const first = row(id)!.querySelector('li > button:not([aria-haspopup])')?.textContent
    return [(mark as HTMLElement).dataset.mark, words[0]?.textContent, first]
  })
  // Needing the person wins over running and over queued, yet Stop is still offered. The last
  // three are all over: a failed last run can be tried again, but a missed or skipped one
  // outweighs it and offers nothing.
  expect(said).toEqual([
    ['running', 'Running', 'Stop'],
    ['needs-you', 'Needs you', 'Stop'],
    ['waiting', 'Waiting to start', 'Stop'],
    ['blocked', 'Failed', 'Try again'],
    ['paused', 'Paused', undefined],
    ['needs-you', 'Needs you', 'Stop'],
    ['blocked', 'Failed', 'Try again'],
    ['needs-you', 'Missed', undefined],
    ['stopped', 'Skipped', undefined],
  ])
  const checkIns = [...document.querySelectorAll('[data-check-in]')].map(
    (row) => row.querySelector('[id]')?.textContent,
  )
  expect(checkIns).toEqual(['Starting', 'Needs you'])
  // It belongs to another folder than the window's /work, so it isn't listed.
  expect(row('elsewhere')).toBeNull()
})

test('a routine is paused, a missed run caught up on and a routine deleted by keyboard alone', async () => {
  const engine = showRoutines((engine) => {
    engine.routines = [routine('Brief')]
    engine.missed = [{ automation_id: 'Brief', name: 'Brief', owed: { due_at: inHours(-20) } }]
    // Empties the lists as the real requests would, so the next reading no longer has the missed
    // run or the routine. Returning undefined leaves the answer itself to the pretend engine.
    engine.answer = (line) => {
      if (line.includes('missed')) engine.missed = []
      if (line.startsWith('DELETE')) engine.routines = []
      return undefined
    }
  })
  await expect.element(page.getByRole('heading', { name: 'Automations' })).toHaveFocus()
  const tabTo = async (name: string) => {
    // What a row offers comes back a moment after the list was read anew.
    for (let at = 0; at < 200; at++) {
      await keys('{Tab}')
      const { ariaLabel, textContent } = document.activeElement!
      if ((ariaLabel ?? textContent) === name) return
    }
    throw new Error(`${name} can't be reached`)
  }
  await tabTo('Run now: Brief')
  await keys('{Enter}')
  await expect.element(page.getByText('Missed while Ridavuz was closed')).not.toBeInTheDocument()
  // The button that was pressed vanishes with its row. If the focus fell back to the body, someone
  // without a mouse would have lost their place.
  expect(document.activeElement).not.toBe(document.body)
  await tabTo('Pause')
  await keys('{Enter}')
  await expect.element(page.getByText('Brief is paused')).toBeVisible()
  await tabTo('More for Brief')
  await keys('{Enter}')
  // The menu has to hold the focus before a letter is typed, or the key would go elsewhere.
  await expect.poll(() => document.activeElement?.getAttribute('role')).toBe('menuitem')
  // The letter jumps to the menu item that begins with it, and Enter chooses it.
  await keys('d{Enter}')
  await expect.element(button('Cancel')).toHaveFocus()
  // The question starts on Cancel, so a hasty Enter deletes nothing. One step back is the button
  // that confirms.
  await keys('{Shift>}{Tab}{/Shift}{Enter}')
  await expect.element(page.getByText('No automations yet.')).toBeVisible()
  await expect.poll(() => document.activeElement !== document.body).toBe(true)
  // Exactly one request for each step, in the order they were taken.
  expect(engine.changes.map(({ line }) => line)).toEqual([
    'POST /v1/automations/Brief/missed/run',
    'POST /v1/automations/Brief/pause?expected_revision=1',
    'DELETE /v1/automations/Brief',
  ])
})

test('what was there stays to be read while the Engine doesn’t answer', async () => {
  const engine = showRoutines((engine) => {
    engine.routines = [routine('Brief', { rrule: weekdays })]
  })
  await expect.element(page.getByText('Weekdays at 08:00').first()).toBeVisible()
  const { answer } = engine.world
  // Refuses only what concerns automations and passes the rest on to the answer kept above, so the
  // rest of the window goes on working. The same function is put back later.
  engine.world.answer = (line, request) => (line.includes('automations') ? refusal(503) : answer(line, request))
  // Makes the page read its list again, which now fails.
  bumpRoutinesVersion()
  await expect.element(page.getByText('Reconnecting')).toBeVisible()
  // The row is still there but without any button, and nothing new can be made, since neither
  // would reach the engine.
  expect([row('Brief')?.querySelectorAll('button').length, document.querySelector('[data-routines-new]')]).toEqual([
    0,
    null,
  ])
  engine.world.answer = answer
  await button('Try again').click()
  await expect.element(button('New automation')).toBeVisible()
})

test('a suggestion starts with one press, or is hidden until that is taken back', async () => {
  const engine = showRoutines((engine) => {
    // Turns whatever was sent into a routine, so the next reading shows it in the list.
    engine.answer = (_, body) => {
      engine.routines = [routine('new', body as Record<string, unknown>)]
      return undefined
    }
  })
  await button('Hide: Day summary').click()
  await expect.element(button('Start: Day summary')).not.toBeInTheDocument()
  // Matched by its beginning only, because the name goes on after that word.
  await page.getByRole('button', { name: /^Undo/ }).click()
  await expect.element(button('Start: Day summary')).toBeVisible()
  await button('Start: Morning brief').click()
  await expect.element(button('More for Morning brief')).toBeInTheDocument()
  // Once the routine exists, its suggestion is gone from the list.
  await expect.element(button('Start: Morning brief')).not.toBeInTheDocument()
  // One entry proves that hiding a suggestion and taking that back sent no change to the engine.
  expect(engine.changes.map(({ body }) => body)).toMatchObject([{ rrule: weekdays, cwds: ['/work'] }])
})

test('a check-in keeps its words until it is set, and goes where it was set from', async () => {
  const engine = showRoutines()
  setRoutinesAsk({ kind: 'check_in', threadId: 'notes' })
  await expect.element(field('What is it about?')).toHaveFocus()
  await keys('How are the tests?')
  await keys('{Escape}')
  // Waits for the first dialog to be gone. Otherwise the check after reopening could find the old
  // field, which of course still has its words.
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  setRoutinesAsk({ kind: 'check_in', threadId: 'notes' })
  await expect.element(field('What is it about?')).toHaveValue('How are the tests?')
  engine.answer = () => lost
  await button('Set check-in').click()
  await expect.element(page.getByText('That didn’t work')).toBeVisible()
  // The first answer was lost, this one arrives. Both requests must be equal, key included, so
  // that trying again can't set two check-ins.
  engine.answer = () => ok({ trigger_id: 'x', fire_at: '' })
  await button('Set check-in').click()
  await expect.element(page.getByText('Check-in set')).toBeVisible()
  const [first, second] = engine.changes
  expect(first).toEqual(second)
  expect(first!.body).toMatchObject({ message: 'How are the tests?', thread_id: 'notes' })

  // Who writes nothing sends what stands there, but not who has emptied the field.
  setRoutinesAsk({ kind: 'check_in', threadId: 'notes' })
  await expect.element(field('What is it about?')).toHaveFocus()
  // A single Backspace has to empty the field, which works only if the suggested words are
  // selected when the dialog opens.
  await keys('{Backspace}')
  await expect.element(button('Set check-in')).toBeDisabled()
  await keys('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // The emptied field wasn't kept as a draft: the suggested words are back and are sent as they
  // stand.
  setRoutinesAsk({ kind: 'check_in', threadId: 'notes' })
  await button('Set check-in').click()
  await expect.poll(() => engine.changes.at(-1)!.body['message']).toBe('Tell me how things are going.')
})

test.each(['dark', 'light'])('in the %s theme axe finds nothing serious, wherever one is', async (theme) => {
  const { dataset } = document.documentElement
  // Registered before the theme is set, so the document is put back even if a check fails.
  onTestFinished(() => void delete dataset['theme'])
  dataset['theme'] = theme
  // Fills each part of the page at once: a failed and a plain routine, a missed run, a running
  // task and a finished run for the history.
  showRoutines((engine) => {
    engine.routines = [routine('a', { latest_run: runOf('a', 'failed', { error: 'No answer' }) }), routine('b')]
    engine.missed = [{ automation_id: 'a', name: 'a', owed: { due_at: inHours(-20) } }]
    engine.tasks = [{ id: 't', name: 'a', status: 'running', thread_id: 'notes' }]
    engine.runs = [runOf('a', 'completed', { thread_id: 'notes' })]
  })
  const faults = async () => {
    // The rule about landmarks is off for these checks; the others run as usual.
    const { violations } = await axe.run(document.body, { rules: { region: { enabled: false } } })
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 200)}`))
  }
  await expect.poll(() => row('a')).toBeTruthy()
  expect(await faults()).toEqual([])
  openRoutineHistory('a', 'a')
  await expect.element(page.getByText('The latest runs of this automation.')).toBeVisible()
  // The heading appears before the runs do, and checking too early would look at a history without
  // rows.
  await expect.poll(() => document.querySelector('[data-routine-run-row]')).toBeTruthy()
  expect(await faults()).toEqual([])
  // Closed before the form is asked for, so that the next check looks at the form and not at the
  // history.
  closeRoutineHistory()
  setRoutinesAsk({ kind: 'new' })
  await expect.element(field('Instructions')).toBeVisible()
  expect(await faults()).toEqual([])
  setRoutinesAsk({ kind: 'check_in', threadId: 'notes' })
  await expect.element(field('What is it about?')).toBeVisible()
  expect(await faults()).toEqual([])
})

/**
 * Months count from 0, so the 2 is March: a time on 28 March 2026 in the zone of the machine.
 */
const at = (hour: number, minute: number, second = 0) => new Date(2026, 2, 28, hour, minute, second).getTime()

// At 17:58 the evening is still today at 18:00. Half a minute before 18:00 is too close, so it
// moves a day on, which is the 86,400,000 milliseconds added. One hour from 17:58 is 18:58, and at
// 23:00 the morning can only be 9:00 of the next day.
test.each([
  ['evening', at(17, 58), at(18, 0)],
  ['evening', at(17, 59, 30), at(18, 0) + 86_400_000],
  ['1h', at(17, 58), at(18, 58)],
  ['morning', at(23, 0), at(9, 0) + 86_400_000],
] as const)('%s', (soon, now, then) => {
  const told = fireTime(soon, '', now)!
  // Both sides are written the way the time field writes them, so they are compared in the form a
  // person would see.
  expect(localInputTime(told.getTime())).toBe(localInputTime(then))
})

// 9:00 asked for at 9:01 is over, and an empty field has no time at all. Both give null and not a
// time in the past.
test('a time that has passed is none', () =>
  expect([fireTime('custom', localInputTime(at(9, 0)), at(9, 1)), fireTime('custom', '', at(9, 1))]).toEqual([
    null,
    null,
  ]))
