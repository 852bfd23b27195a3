/*
 * Drives question cards in a real browser with keys and clicks, and checks what is sent, what the
 * card then says and where the focus lands. Each test that draws a card goes through ask, which
 * tells a fake conversation of the questions, focuses the card and returns helpers to ask again or
 * read the sent answers. Several tests also read or write the kept record directly, to stand in
 * for a page that came before.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { readRecord, writeRecord } from '#renderer/foundation/kept/records.ts'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { one, showCards, textsOf } from '#renderer/transcript/tools/testing/cards.tsx'
import { answerKey } from './picksCache.ts'
import { QuestionCard } from './QuestionCard.tsx'

const options = [{ label: 'Red (Recommended)' }, { label: 'Blue' }]
/**
 * Asked alone, this one is sent as soon as an option is picked. A question with multi_select, or a
 * second question beside it, makes the form wait for an explicit send.
 */
const colour = { id: 'colour', question: 'Which colour?', options }
const sizes = { id: 'sizes', question: 'Which sizes?', multi_select: true, options: [{ label: 'S' }, { label: 'M' }] }
const card = () => one('[data-question]')!
const focused = () => document.activeElement as HTMLElement

/**
 * The random threadId gives a test its own answerKey. Picks outlive the card in a module-wide map
 * and in the database, so a shared id would carry them from one test into the next. Tests that
 * look at the record pass an id they know.
 */
async function ask(questions: unknown[], canAnswer = true, threadId: string = crypto.randomUUID()) {
  const talk = showCards(({ transcript }, commands) => (
    <main tabIndex={-1} style={{ padding: 24 }}>
      {transcript.map(
        (row) =>
          row.kind === 'question' && (
            <QuestionCard
              key={row.id}
              anchor={row.inputId}
              ask={row.ask}
              at="2026-01-01T10:42"
              {...{ threadId, commands, canAnswer }}
            />
          ),
      )}
      <div data-composer>
        <textarea aria-label="Message" />
      </div>
    </main>
  ))
  // The input_id stays "q", so a later call asks the same question anew instead of adding another.
  // Extra fields such as delivery_error go in beside the request.
  const again = (more: object = {}) =>
    talk.tell('user_input.required', { input_id: 'q', request: { questions }, ...more })
  again()
  await expect.poll(card).toBeTruthy()
  card().focus()
  // Gives one string per request sent. An answer without a value shows its kind, so a skip beside
  // S and XL reads "skipped,S,XL".
  const answers = () =>
    talk
      .bodies()
      .map((body) =>
        (body as { answers: { kind: string; value: string }[] }).answers.map(({ kind, value }) => value || kind).join(),
      )
  return { ...talk, again, answers }
}

test('a single question is answered by its digit, sums itself up, and hands the focus on', async () => {
  const { answers } = await ask([colour])
  expect(one('[data-submit]')).toBeNull()
  holdTimers()
  await userEvent.keyboard('{ArrowDown}1')
  await expect.poll(() => card().textContent).toBe('You chose Red · 10:42')
  // The card shows the short text of the option, while the full label is what gets sent.
  expect([answers(), focused().tagName]).toEqual([['Red (Recommended)'], 'TEXTAREA'])
  // The Enter that many press after the digit would send the draft.
  await userEvent.keyboard('{Enter}a{Enter}')
  // The first Enter left no line break and the one after the "a" did, so the key is held back just
  // until the person types.
  expect((focused() as HTMLTextAreaElement).value).toBe('a\n')
})

test('words that come without a key after an answer, as from a dictation, leave with the first Enter', async () => {
  await ask([colour])
  holdTimers()
  await userEvent.keyboard('{ArrowDown}1')
  await expect.poll(() => focused().tagName).toBe('TEXTAREA')
  // Inserts text without any key event, so a guard that waited for a key press would wrongly
  // swallow the Enter that follows.
  document.execCommand('insertText', false, 'said')
  await userEvent.keyboard('{Enter}')
  expect((focused() as HTMLTextAreaElement).value).toBe('said\n')
})

test('an own answer keeps its digits, survives scrolling away, and goes with Enter', async () => {
  const { answers, redraw } = await ask([colour])
  // With two options, 3 is the place after the last one and moves the focus to the own field. From
  // there digits are plain text, so the 2 doesn't pick Blue.
  await userEvent.keyboard('3Green 2')
  redraw()
  await expect.element(page.getByRole('button', { name: 'Send answer' })).toBeEnabled()
  await page.getByRole('textbox', { name: 'Your own answer' }).click()
  await userEvent.keyboard('{Enter}')
  expect(answers()).toEqual(['Green 2'])
})

test('what was written outlives the page until the question is answered or gone', async () => {
  const threadId = crypto.randomUUID()
  const key = answerKey(null, threadId, 'q')
  const written = () => readRecord(key)
  // As a page that is gone has left it.
  await writeRecord(key, [{ id: 'colour', choices: [], other: 'Gre', skipped: false }])
  const { again, tell } = await ask([colour], true, threadId)
  const field = page.getByRole('textbox', { name: 'Your own answer' })
  await expect.element(field).toHaveValue('Gre')
  await field.click()
  await userEvent.keyboard('{End}en')
  await expect.poll(written).toMatchObject([{ other: 'Green' }])
  await page.getByRole('button', { name: 'Send answer' }).click()
  await expect.poll(() => card().textContent).toBe('You chose Green · 10:42')
  // Sending sets isOpen to false in the store; the codec then encodes null, and the record goes.
  await expect.poll(written).toBeUndefined()

  // A problem together with a new round makes the form open again. The picks are still in the
  // store, so they are written back without the person typing anything.
  again({ delivery_error: 'The agent was gone.' })
  await expect.poll(written).toMatchObject([{ other: 'Green' }])
  tell('user_input.canceled', { input_id: 'q' })
  await expect.poll(written).toBeUndefined()
})

test('of a question that ended while no page was there, nothing is left', async () => {
  const threadId = crypto.randomUUID()
  const key = answerKey(null, threadId, 'q')
  await writeRecord(key, [{ id: 'colour', choices: [], other: 'Gre', skipped: false }])
  const { tell } = await ask([colour], false, threadId)
  // While the question waits, a page that may not answer neither opens nor closes the record, so
  // it must still be there. Once the question is cancelled, closeAnswer removes it even though
  // this page never kept it.
  expect(await readRecord(key)).toBeDefined()
  tell('user_input.canceled', { input_id: 'q' })
  await expect.poll(() => readRecord(key)).toBeUndefined()
})

test.each([
  ['its first option', colour, 'Red (Recommended)'],
  ['the field for an own answer', { ...colour, options: [] }, 'Your own answer'],
])('Tab leads from a lone question to %s, and not to Skip', async (_, question, name) => {
  const { answers } = await ask([question])
  await userEvent.keyboard('{Tab}')
  expect(focused().dataset.option ?? focused().ariaLabel).toBe(name)
  expect(answers()).toEqual([])
})

// For a question that can't be read, the form makes one up from the input's id, with no options
// and an own field. That is why the answer goes out under "q".
test.each([
  ['options that are texts', [{ ...colour, options: ['Red', 'Blue'] }], ['Red', 'Blue'], 'colour'],
  ['what can’t be read', [{ question: 7 }], [], 'q'],
])('%s can be answered', async (_, questions, labels, id) => {
  const { bodies } = await ask(questions)
  expect([...document.querySelectorAll<HTMLElement>('[data-option]')].map(({ dataset }) => dataset.option)).toEqual(
    labels,
  )
  expect([one('[data-ask] h3')?.textContent !== '', one('[data-submit]')]).toEqual([true, null])
  await page.getByRole('textbox', { name: 'Your own answer' }).click()
  await userEvent.keyboard('Green{Enter}')
  await expect.poll(() => card().textContent).toBe('You chose Green · 10:42')
  expect(bodies()).toEqual([{ answers: [{ id, kind: 'custom', label: '', value: 'Green' }] }])
})

test('skipping the only question takes two presses of Escape, not one that is held', async () => {
  const { answers } = await ask([colour])
  // Holds Escape down for three repeats, then lets go. The focus moves to Skip, and the repeats
  // must not count as the second press.
  await userEvent.keyboard('{Escape>3/}')
  expect([answers(), focused().textContent]).toEqual([[], 'escSkip'])
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => card().textContent).toBe('Skipped · 10:42')
  expect(answers()).toEqual(['skipped'])
})

test('several questions go together, once all have an answer', async () => {
  const { answers } = await ask([colour, sizes])
  // With two questions, one Escape skips the first at once and leads to the second. Control+Enter
  // then sends nothing, as sizes has no answer yet.
  await userEvent.keyboard('{Escape}{Control>}{Enter}{/Control}')
  expect([answers(), focused().dataset.option]).toEqual([[], 'S'])
  // Traced on sizes: 2 ticks M, 1 ticks S, 2 unticks M, 3 goes to the own field, and XL is typed
  // there.
  await userEvent.keyboard('2123XL')
  expect([...document.querySelectorAll('[role="checkbox"]')].map((box) => box.ariaChecked)).toEqual(['true', 'false'])
  await expect.element(page.getByRole('radiogroup', { name: 'Which colour?' })).toBeVisible()
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  expect(answers()).toEqual(['skipped,S,XL'])
})

test('digits answer the question that shows them, and lead on to the next', async () => {
  const { answers } = await ask([colour, sizes])
  const shown = () =>
    [...document.querySelectorAll('kbd')]
      .filter((key) => key.checkVisibility({ visibilityProperty: true }))
      .map((key) => `${key.closest<HTMLElement>('[data-ask]')!.dataset.ask} ${key.textContent}`)
  // The hints stand at the question that the keys would answer now. The 3 belongs to the own
  // field, after two options.
  expect(shown()).toEqual(['colour esc', 'colour 1', 'colour 2', 'colour 3'])
  await userEvent.keyboard('2')
  expect([focused().dataset.option, shown()[0]]).toEqual(['S', 'sizes esc'])
  await userEvent.keyboard('2')
  // A question with several choices keeps the focus on the option just toggled, where one with a
  // single choice would have moved on.
  expect(focused().dataset.option).toBe('M')
  one('textarea')!.focus()
  expect(shown()).toEqual([])
  card().focus()
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  expect(answers()).toEqual(['Blue,M'])
})

test.each([
  ['menu', 'right'],
  ['dialog', 'left'],
] as const)('keys in the %s of a link in the details answer nothing', async (role, button) => {
  const { answers } = await ask([{ ...colour, detail: '<https://a.example/>' }])
  await page.getByRole('link').click({ button })
  await expect.element(page.getByRole(role)).toBeVisible()
  // Without the check for an open overlay, the 1 would pick Red and send it at once. Escape has to
  // close the overlay and leave the focus on the link.
  await userEvent.keyboard('1{Escape}')
  await expect.element(page.getByRole(role)).not.toBeInTheDocument()
  await expect.poll(() => [answers(), focused().tagName]).toEqual([[], 'A'])
})

test('no secret shows in a question, nor in details that are too long for Markdown', async () => {
  const token = `ghp_${'a'.repeat(30)}`
  await ask([{ ...colour, question: `Use ${token}?`, detail: `${token}\n${'step\n'.repeat(10_000)}` }])
  // The match returns whichever comes first in the markup. The token stands before the steps, so a
  // leak would give "ghp_", while "step" also proves that the details were drawn. At over 50,000
  // characters they take the plain path.
  expect(card().outerHTML.match(/ghp_|step/)?.[0]).toBe('step')
})

test('a lost answer can be tried again; one that the Engine asks for anew opens with the old picks', async () => {
  const { fake, wait, again, answers } = await ask([colour])
  fake.answers = () => lost
  await userEvent.keyboard('2')
  await wait(120_000)
  fake.answers = () => ok()
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => card().dataset.state).toBe('answered')
  expect(answers().at(-1)).toBe('Blue')

  again({ delivery_error: 'The agent was gone.' })
  // The new round drops what was said about the old one but not the picks, so Blue is still
  // checked beside the reported problem.
  await expect.poll(() => textsOf('[data-checked], main [role="alert"]')).toEqual(['2Blue', 'The agent was gone.'])
})

test('what somebody else answered first isn’t shown as the person’s choice', async () => {
  const { fake } = await ask([colour])
  fake.answers = () => refusal(409)
  await userEvent.keyboard('2')
  // A refusal because of an earlier answer leaves delivered false, so the card isn't summed up and
  // never says that the person chose Blue.
  await expect.poll(() => card().textContent).toBe('Answered · 10:42Which colour?Already answered')
})

test('who may not answer only watches; a stop ends the form and folds its plan', async () => {
  const plan = {
    ...colour,
    detail: `# Plan\n${'step\n'.repeat(10_000)}`,
    intent: { kind: 'plan-review', approve: 'Go' },
  }
  const { tell, answers } = await ask([plan], false)
  await userEvent.keyboard('1')
  one('[data-option]')!.click()
  // Neither the key nor the click sends anything. No heading is drawn either, as a plan this long
  // is shown as plain text.
  expect([answers(), one('[data-detail] h1, [data-detail] h2')]).toEqual([[], null])
  await expect.element(page.getByRole('region', { name: 'Plan' })).toHaveAttribute('tabindex', '0')
  tell('turn.interrupt_requested', {})
  await expect.element(page.getByRole('button', { name: 'Plan' })).toHaveAttribute('aria-expanded', 'false')
  expect([card().dataset.state, one('[data-option]')]).toEqual(['not-answered', null])
})
