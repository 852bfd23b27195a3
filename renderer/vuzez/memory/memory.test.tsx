/*
 * Plays the person in a real browser page, against a fake Engine whose facts live in a plain
 * object. Requests from the mounted sheet or tool card reach `world.answer`, which changes or
 * lists those facts, and the tests then compare the rows on screen and the commands noted in
 * `done`. A test may also change `facts` or `status` directly, as if something else had happened
 * to the Engine. The window then has to read again, which a `focus` event on it brings about. Most
 * waiting is done by polling, since each answer comes asynchronously.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { MemoryCommand } from '#core/engine/memory.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { call, rowOf } from '#renderer/transcript/tools/testing/cards.tsx'
import { ToolsCard } from '#renderer/transcript/tools/ToolsCard.tsx'
import { memoryFactLine, readMemoryLens } from './lens.ts'
import { MemoryView } from './MemoryView.tsx'
import './register.ts'

interface Told {
  text: string
  status?: string
  folder?: string
  replaces?: string
  revision?: number
  /** Told only to who asks for just this one. */
  isElsewhere?: boolean
}
type Facts = Record<string, Told>

/** An Engine that remembers these, and notes what is done with them. */
function remembering(facts: Facts) {
  // `facts` is used as it was passed in, not copied, so a test that writes to `engine.facts`
  // changes the next answer.
  const world = createWorld()
  const engine = { world, facts, done: [] as MemoryCommand[], status: 200, changes: 1 }
  // The defaults make `{ text }` alone an active fact of revision 1 that belongs to no folder. The
  // time grows with the length of the id, so `tests` is four seconds newer than `a`.
  const recordOf = ([id, { text, status = 'active', folder, replaces, revision = 1 }]: [string, Facts[string]]) => ({
    ...{ id, revision, status, updated_at: 1_766_000_000 + id.length },
    draft: { scope: { workspace: folder ?? null }, body: text, parent_ids: replaces ? [replaces] : [] },
  })
  // Each command is noted before it is carried out, and `changes` grows with it, so the events
  // answer has a new position afterwards. Revisions are neither compared nor raised here.
  function act({ body }: RequestEnvelope) {
    const { command } = body as { command: MemoryCommand }
    engine.done.push(command)
    engine.changes++
    const { action } = command
    // What is remembered goes under the one id `said`, so a second such command would overwrite
    // the first. A forgotten fact keeps its entry with empty text, which lets a later replace
    // bring it back in the same folder. Replacing an unknown id makes a new active fact.
    if (action === 'remember') facts['said'] = { text: command.body }
    // It is kept without what nobody needs.
    else if (action === 'replace') facts[command.id] = { ...facts[command.id], text: command.body.replace(/ +/g, ' ') }
    else if (action === 'forget') facts[command.id] = { ...facts[command.id], text: '' }
    else if (action === 'approve') facts[command.id] = { ...facts[command.id]!, status: 'active' }
    else delete facts[command.id]
    return ok()
  }
  // Requests for anything but memory get undefined here.
  world.answer = (line, request) => {
    if (!line.includes('/v1/memory/')) return undefined
    // This comes before `act`, so a refused command changes nothing and isn't in `done`.
    if (engine.status !== 200) return refusal(engine.status)
    if (line.startsWith('POST')) return act(request)
    // It has to stand before the listing below, which would otherwise answer this request with
    // entries.
    if (line.includes('/events')) return ok({ events: [], next_after: engine.changes })
    // The comma may arrive as it is or encoded: `ids=a%2Cb` gives `a` and `b`. Without the
    // parameter this is undefined.
    const ids = /ids=([^&]*)/.exec(line)?.[1]?.split(/,|%2C/)
    // With ids, `includes` gives true or false and decides alone, so a fact from elsewhere is
    // found. Without them the right side decides, and such a fact is left out.
    const found = Object.entries(facts).filter(([id, { isElsewhere }]) => ids?.includes(id) ?? !isElsewhere)
    return ok({ entries: found.map((one) => ({ memory: recordOf(one) })) })
  }
  return engine
}

/**
 * Facts and suggestions in the order of the page. Unsaved words have list items too, but those
 * aren't counted here.
 */
const rows = () => [...document.querySelectorAll('li[data-memory-fact], li[data-memory-candidate]')]
/**
 * The struck words of a fact that is to be replaced are passed over, so each row gives its own
 * text.
 */
const texts = () => rows().map((row) => row.querySelector('[dir="auto"]:not(del)')!.textContent)
const button = (name: string) => page.getByRole('button', { name, exact: true })

/** By keyboard. */
async function press(name: string) {
  // Several rows can offer the same button; the first in the page is meant. It must be there
  // before `element()` is called, which throws when nothing is found.
  const one = button(name).first()
  await expect.element(one).toBeVisible()
  ;(one.element() as HTMLElement).focus()
  // The key goes to whatever has the focus, so these tests also show where the focus went.
  await userEvent.keyboard('{Enter}')
}

test('one Enter does one thing', async () => {
  const engine = remembering({
    a: { text: 'Likes tea', status: 'candidate' },
    b: { text: 'Lives in Lisbon', status: 'candidate' },
    c: { text: 'Tests need redis', folder: '/work' },
  })
  showInWindow(<MemoryView />, engine)
  await press('Not this')
  await expect.poll(texts).toEqual(['Lives in Lisbon', 'Tests need redis'])
  // The row that had the focus is gone. This second Enter must not answer the next suggestion too,
  // so the focus has to be on that row and not on one of its buttons.
  await userEvent.keyboard('{Enter}')
  expect(document.activeElement?.textContent).toContain('Lives in Lisbon')
  // The lengths are compared as well: a second command would fail this.
  expect(engine.done).toMatchObject([{ action: 'reject', id: 'a' }])

  await press('Forget')
  await expect.poll(texts).toEqual(['Lives in Lisbon'])
  await userEvent.keyboard('{Enter}')
  // With no other fact left to forget, the focus goes to what is labelled Memory, not to the
  // suggestion that remains.
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Memory')
})

test('the person agrees, changes, adds and forgets, and takes back what they didn’t mean', async () => {
  const engine = remembering({
    old: { text: 'Lives in Gothenburg' },
    asks: { text: 'Lives in Lisbon', status: 'candidate', replaces: 'old' },
    tests: { text: 'Tests need redis', folder: '/work' },
    gone: { text: '', status: 'active' },
    refused: { text: 'No', status: 'rejected' },
  })
  showInWindow(<MemoryView />, engine)
  // `old` has no row of its own: its words stand in the row of the suggestion that would replace
  // it. An empty fact and a rejected one aren't shown.
  await expect.poll(texts).toEqual(['Lives in Lisbon', 'Tests need redis'])
  await expect.element(page.getByText('Lives in Gothenburg')).toBeVisible()
  await button('Keep').click()
  await expect.element(page.getByText('Vuzez will remember this')).toBeVisible()
  // The Keep button disappears with the answer, and the focus must not fall back to the page with
  // it.
  expect(document.activeElement).not.toBe(document.body)

  await page.getByText('Tests need redis').hover()
  await page.getByRole('listitem').filter({ hasText: 'redis' }).getByRole('button', { name: 'Forget' }).click()
  await expect.element(page.getByText('Tests need redis')).not.toBeInTheDocument()
  expect(engine.done.at(-1), 'nobody is told of it any more').toMatchObject({ action: 'forget', id: 'tests' })
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.element(page.getByText('Tests need redis')).toBeVisible()

  await button('Add something').click()
  // Escape closes the box without sending anything, but the words are kept. The next opening has
  // them again, so Enter alone saves them.
  await userEvent.keyboard('Likes tea{Escape}')
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument()
  await button('Add something').click()
  await userEvent.keyboard('{Enter}')
  await expect.poll(texts).toContain('Likes tea')
  // Taking back the forgetting was a `replace` with the old words, and Escape left no trace in the
  // list.
  expect(engine.done.map(({ action }) => action)).toEqual(['approve', 'forget', 'replace', 'remember'])

  await page.getByText('Likes tea').hover()
  const tea = page.getByRole('listitem').filter({ hasText: 'Likes tea' })
  await tea.getByRole('button', { name: 'Edit' }).click()
  // The two spaces are typed on purpose. The fake Engine keeps one, and the row must show what was
  // kept, not what was typed.
  await userEvent.keyboard(' with  milk{Enter}')
  await expect.poll(texts).toContain('Likes tea with milk')
  expect(document.activeElement?.textContent).toContain('Likes tea with milk')
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(texts).toContain('Likes tea')
})

test('words that are being written stay, whatever the agent does to their fact meanwhile', async () => {
  const engine = remembering({ tea: { text: 'Likes tea' }, home: { text: 'Lives in Lisbon' } })
  showInWindow(<MemoryView />, engine)
  // The window getting the focus makes the sheet read the memory again.
  const lookAgain = () => dispatchEvent(new Event('focus'))
  await page.getByText('Likes tea').hover()
  await page.getByRole('listitem').filter({ hasText: 'tea' }).getByRole('button', { name: 'Edit' }).click()
  await userEvent.keyboard(' with')
  // A suggestion to replace the very fact that is being edited arrives between two words.
  engine.facts['asks'] = { text: 'Likes coffee', status: 'candidate', replaces: 'tea' }
  lookAgain()
  await expect.element(page.getByText('Likes coffee')).toBeVisible()
  await userEvent.keyboard(' milk')
  // Now the edited fact is gone and the suggestion has become a fact. Only when Keep has
  // disappeared is it certain that the sheet has seen this, so the typing goes on after that.
  delete engine.facts['tea']
  engine.facts['asks'].status = 'active'
  lookAgain()
  await expect.element(button('Keep')).not.toBeInTheDocument()
  await userEvent.keyboard(' and')
  await expect.element(page.getByRole('textbox')).toHaveValue('Likes tea with milk and')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument()
  expect(document.activeElement).not.toBe(document.body)
  // With their fact gone, the words have a list item of their own, whose single button opens them
  // again.
  await page.getByRole('listitem').filter({ hasText: 'Likes tea with milk and' }).getByRole('button').click()
  await expect.element(page.getByRole('textbox')).toHaveValue('Likes tea with milk and')
  // Cancel throws the words away, where Escape keeps them.
  await button('Cancel').click()
  await expect.element(page.getByText('Not saved yet')).not.toBeInTheDocument()
})

test('words that were left about a fact are seen, also once it is forgotten, and stay with its folder', async () => {
  const engine = remembering({ sea: { text: 'Likes the sea', folder: '/work' }, hill: { text: 'Likes hills' } })
  showInWindow(<MemoryView />, engine)
  await page.getByText('Likes the sea').hover()
  await page.getByRole('listitem').filter({ hasText: 'sea' }).getByRole('button', { name: 'Edit' }).click()
  await userEvent.keyboard(' in winter{Escape}')
  await expect.element(page.getByRole('listitem').filter({ hasText: 'sea' })).toHaveTextContent('Not saved yet')
  // Emptied, not deleted: that is how the fake Engine leaves a forgotten fact, with its folder
  // still known.
  engine.facts['sea']!.text = ''
  dispatchEvent(new Event('focus'))
  await expect.poll(texts).toEqual(['Likes hills'])
  await page.getByRole('listitem').filter({ hasText: 'Likes the sea in winter' }).getByRole('button').click()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  // Saving brings the fact back with the new words, and the mark for unsaved ones goes.
  await expect.poll(texts).toEqual(['Likes hills', 'Likes the sea in winter'])
  expect(rows()[1]!.closest('[data-memory-section]')).toHaveAttribute('data-memory-section', 'learned')
  await expect.element(page.getByText('Not saved yet')).not.toBeInTheDocument()
})

test('words that couldn’t be saved are there again', async () => {
  const engine = remembering({})
  showInWindow(<MemoryView />, engine)
  await button('Add something').click()
  await userEvent.keyboard('Likes tea')
  // Only now, so that the sheet has first been read without trouble and just the saving fails.
  engine.status = 500
  await button('Save').click()
  await expect.element(page.getByText('Couldn’t load the memory. It is still saved.').first()).toBeVisible()
  await expect.element(page.getByRole('textbox')).toHaveValue('Likes tea')
  engine.status = 200
  // The same button tries again with the words that stayed in the box.
  await button('Save').click()
  await expect.poll(texts).toEqual(['Likes tea'])
})

test('memory that is off can be turned on, but an Engine that starts isn’t taken for that', async () => {
  const engine = remembering({ a: { text: 'Likes tea' } })
  engine.status = 503
  const state = hostState()
  // The spread copies `status`, but `world.answer` still reads the original `engine`, so later
  // changes to `engine.status` count.
  const { tell } = showInWindow(<MemoryView />, {
    ...engine,
    state: { ...state, engine: { ...state.engine, state: 'starting' } },
  })
  await expect.element(page.getByText('Unavailable').first()).toBeVisible()
  // The same 503 means something else once the Engine runs: first it was unavailable, now memory
  // is off.
  tell(state)
  await expect.element(page.getByText('Memory is off')).toBeVisible()
  const { answer } = engine.world
  // The request itself succeeds; only its body says that nothing was kept. The sheet has to look
  // at that and show the message.
  const refused = ok({ persisted: false, requires_reload: false, message: 'The disk is full.' })
  engine.world.answer = (line, request) => (line === 'POST /v1/config' ? refused : answer(line, request))
  await button('Turn on memory').click()
  await expect.element(page.getByText('The disk is full.').first()).toBeVisible()
  // The first `answer` is put back, and with status 200 the memory can be read after the next try.
  Object.assign(engine.world, { answer })
  engine.status = 200
  await button('Turn on memory').click()
  await expect.element(page.getByText('Likes tea')).toBeVisible()
})

test('one searches where there is more than fits a glance', async () => {
  // Twenty facts still come without a search box; the one added below makes 21, and the box
  // appears.
  const facts = Object.fromEntries(Array.from({ length: 20 }, (_, at) => [`f${at}`, { text: `Fact ${at}` }]))
  const engine = remembering(facts)
  showInWindow(<MemoryView />, engine)
  await expect.poll(() => texts().length).toBe(20)
  await expect.element(page.getByRole('searchbox')).not.toBeInTheDocument()
  await button('Add something').click()
  await userEvent.keyboard('Likes tea{Enter}')
  // Capitals make no difference: `TEA` finds `Likes tea`.
  await page.getByRole('searchbox').fill('TEA')
  await expect.poll(texts).toEqual(['Likes tea'])
  await page.getByRole('searchbox').fill('coffee')
  await expect.element(page.getByText('No matching memories')).toBeVisible()
  // Emptying the box brings all 21 rows back and leaves the focus in it.
  await userEvent.keyboard('{Control>}a{/Control}{Backspace}')
  await expect.poll(() => texts().length).toBe(21)
  await expect.element(page.getByRole('searchbox')).toHaveFocus()
})

/**
 * A finished tool call as a transcript has it. The id in its metadata ties the card to the
 * Engine's fact.
 */
const remembered = (name: string, id: string, fact: string) =>
  rowOf(call(name, { fact }, { id: `item-${id}`, metadata: { fact: { id, revision: 1 } } }))

test('a conversation shows what it has remembered, and the same can be done there', async () => {
  const engine = remembering({
    a: { text: 'Likes tea', status: 'candidate' },
    b: { text: 'Wants tabs' },
  })
  // `c` isn't among the Engine's facts, so its words can come only from the call.
  const calls = [
    remembered('remember', 'a', 'Likes tea'),
    remembered('remember', 'b', 'Wants tabs'),
    remembered('forget', 'c', 'Lives in Lisbon'),
  ]
  showInWindow(<ToolsCard rows={calls} routine={false} settled />, engine)
  const focused = () => document.activeElement?.textContent
  await press('Not this')
  await expect.poll(focused).toBe('Likes teaForgotten')
  // The first Undo belongs to `c`, as the commands below show. Its words are sent back as a
  // `replace`.
  await press('Undo')
  await expect.poll(focused).toBe('Lives in LisbonForget')
  await expect
    .poll(() => engine.done)
    .toMatchObject([
      { action: 'reject', id: 'a' },
      { action: 'replace', id: 'c', body: 'Lives in Lisbon' },
    ])
  // `b` was remembered all along and `c` is again, so both can be forgotten.
  await expect.poll(() => button('Forget').all().length).toBe(2)
})

test('what a conversation remembers about another folder can be answered there, also once the window has moved', async () => {
  // A plain listing leaves this fact out; it is found only when asked for by its id.
  const engine = remembering({
    a: { text: 'Tests need redis', status: 'candidate', folder: '/other', isElsewhere: true },
  })
  const { tell } = showInWindow(
    <ToolsCard rows={[remembered('remember', 'a', 'Tests need redis')]} routine={false} settled />,
    engine,
  )
  await expect.element(button('Keep')).toBeVisible()
  const { engine: running } = hostState()
  tell(hostState({ workspace: '/other', engine: { ...running, state: 'starting' } }))
  // While the Engine starts, nothing can be answered, so the button has to go and come back
  // afterwards.
  await expect.element(button('Keep')).not.toBeInTheDocument()
  tell(hostState({ workspace: '/other' }))
  await button('Keep').click()
  await expect.element(button('Forget')).toBeVisible()
})

test('a lens is read to its tenth page, and a long fact has one short line', async () => {
  // A counter that hides the browser's `page` within this test.
  let page = 0
  // Each answer is empty but names a next page, so reading ends only through the limit.
  const host = { request: async () => ok({ entries: [], next_after: `${++page}` }) }
  // The array is filled from left to right, so `page` is read after the lens is done: 10.
  expect([await readMemoryLens(host), page]).toEqual([{ state: 'ready', facts: [] }, 10])
  // The space in front and the second line fall away, and 100 letters become 79 and an ellipsis,
  // 80 characters together.
  expect(memoryFactLine(` ${'x'.repeat(100)}\nmore`)).toBe(`${'x'.repeat(79)}…`)
})
