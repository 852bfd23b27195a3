/*
 * Drives the window's keyboard in a real browser, from key press to what the window then shows or
 * asks for. Most tests put up the bench, press keys through `keys`, `ctrl` or `send`, and read the
 * command context, the overlay state or the list of actions asked for. The ones on typing ahead,
 * on editable elements and on the chord's timer do without the bench. Stores, overrides and the
 * address are shared by the whole page, so what a test leaves in them matters to the next.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { fill } from '#renderer/foundation/slots.ts'
import { isSessionPinned } from '#renderer/foundation/state/shared/pinned.ts'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { registerActionHandler } from '#renderer/shell/actions/handlers.ts'
import { scheduleDelete } from '#renderer/shell/actions/pendingDeletes.ts'
import { setShortcutOverrides } from '#renderer/shell/actions/shortcuts/overrides.ts'
import { showBench } from '#renderer/shell/actions/testing/bench.tsx'
import { SettingsSlot } from '#renderer/shell/slots.ts'
import { LinkStore } from '#renderer/shell/stores/link.ts'
import { getPaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { isEditableTarget } from './editable.ts'
import { createGoChord, GO_CHORD_WINDOW_MS } from './goTo.ts'
import { endTypingAhead, keepTyping, keepTypingUntilTold } from './typingAhead.ts'

const keys = userEvent.keyboard
/**
 * Control stays down for the whole text, so ';;' is the same chord pressed twice.
 */
const ctrl = (key: string) => keys(`{Control>}${key}{/Control}`)
const hint = () => document.querySelector('[data-chord-hud]')

/** For keyboards and states that the test's browser doesn't have. Answers whether the key was taken. */
const send = (key: KeyboardEventInit) =>
  !document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...key }))

test('a command that leads nowhere yet has no key, no entry in the hint, and no answer to the host', async () => {
  const { chooseInHostMenu } = await showBench()
  // No settings and no right panel are filled here, so neither chord may be kept from the browser.
  expect([send({ key: ',', ctrlKey: true }), send({ key: 'b', ctrlKey: true, altKey: true })]).not.toContain(true)
  chooseInHostMenu('app.settings')
  expect(location.hash).toBe('')
  holdTimers()
  await keys('g')
  // Home is offered without any slot; the other six targets need one that is not filled.
  expect([...hint()!.querySelectorAll('button')].map(({ dataset }) => dataset.chordItem)).toEqual(['H'])
})

test('numbers and brackets go through the conversations as the list shows them, and into the composer', async () => {
  const { context, field, until } = await showBench()
  // Opening is not finished when the key returns, so the open conversation is polled.
  const opened = () => until(() => context().app.activeId)
  await ctrl('1')
  await opened().toBe('b')
  await expect.element(field).toHaveFocus()
  await ctrl('9')
  await ctrl('{Shift>}[BracketLeft]{/Shift}')
  // The list begins with b, yet one step back leads to c and one step on from c to b again: the
  // steps go round the ends.
  await opened().toBe('c')
  await ctrl('{Shift>}[BracketRight]{/Shift}')
  await opened().toBe('b')
  // Held, it goes on.
  send({ key: ']', ctrlKey: true, shiftKey: true, repeat: true })
  await opened().toBe('a')
  // Without the list, the window's own order counts.
  await ctrl('b')
  // The numbers follow the list for as long as it is on the page, so it must be gone before the
  // next key.
  await until(() => document.querySelector('[data-sidebar]')).toBeNull()
  await ctrl('1')
  // The same key that opened b from the list now opens c, first in the window's order.
  await opened().toBe('c')
  // What is written in one that is being deleted would go with it.
  const takeBack = scheduleDelete('c', async () => {})
  // A scheduled delete would outlast the test, so it is taken back.
  onTestFinished(() => void takeBack())
  await ctrl('1')
  // With c on its way out, b moves up to the first number.
  await opened().toBe('b')
})

test('a field keeps what writes and erases; chords and function keys still get out of it', async () => {
  const { context, field, open, asked, row } = await showBench()
  await open('a')
  await userEvent.click(field)
  // Outside a field, G, C and the question mark would each start something; here they are just
  // text.
  await keys('gc? two')
  await ctrl('{Backspace}')
  // Ctrl+Backspace erased the word 'two' and left 'gc? '. The same chord deletes a conversation
  // elsewhere, so `asked` must still be empty.
  expect([field.value, hint(), asked, context().app.activeId]).toEqual(['gc? ', null, [], 'a'])
  await ctrl('{Alt>}p{/Alt}')
  expect(isSessionPinned('a')).toBe(true)
  // F9 carries no modifier and Alt+P has Alt alone; both leave the field here, though on a Mac
  // Alt+P would stay in it.
  setShortcutOverrides({ 'conversation.pin': ['F9', 'Alt+P'] })
  await keys('{F9}')
  expect(isSessionPinned('a')).toBe(false)
  await keys('{Alt>}p{/Alt}')
  expect(isSessionPinned('a')).toBe(true)
  await keys('{F6}')
  await expect.element(row('b')).toHaveFocus()
  await ctrl('{Backspace}')
  // The row with the focus wins over the open conversation: b is asked about while a is open.
  expect(asked).toEqual(['conversation.delete b false'])
})

test('what is typed before a field is there waits for it, also while another one has the focus', async () => {
  const inputs = [document.createElement('input'), document.createElement('input'), document.createElement('input')]
  const [before, between, late] = inputs as [HTMLInputElement, HTMLInputElement, HTMLInputElement]
  document.body.append(...inputs)
  onTestFinished(() => {
    for (const input of inputs) input.remove()
  })
  before.focus()
  let isDue = false
  // As long as `isDue` answers false, keys are withheld from whichever field has the focus, and
  // the focus moving to `between` does not release them.
  keepTyping({ isDue: () => isDue })
  await keys('ne')
  between.focus()
  // The Backspace works on what is waiting: 'ne' and 'xx' make 'nexx', less one letter 'nex', and
  // the t completes 'next'.
  await keys('xx{Backspace}t{Enter}')
  // This comes before the focus, so that the late field is due when it gets it.
  isDue = true
  late.focus()
  await expect.poll(() => late.value).toBe('next')
  // The waiting is over by now, so this key goes straight into the field.
  await keys('!')
  // The next time nothing is left of it.
  keepTyping()
  await keys('{Escape}')
  // The two earlier fields stay empty: nothing was written there while it waited.
  expect(inputs.map(({ value }) => value)).toEqual(['', '', 'next!'])
})

test('an Enter that waits counts after words; one before them was the key that had called', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => field.remove())
  const sent: string[] = []
  // Noting the value at the moment of the Enter shows the order in which the keys are given back,
  // not just the final text.
  field.addEventListener('keydown', ({ key }) => key === 'Enter' && sent.push(field.value))
  field.focus()
  // The field has the focus already, so it takes `endTypingAhead` to end this waiting.
  keepTypingUntilTold()
  await keys('{Enter}one{Enter}two')
  endTypingAhead()
  await expect.poll(() => field.value).toBe('onetwo')
  // The first Enter is dropped, or an empty string would stand before 'one'. The second arrives
  // between the words, when 'two' is not written yet.
  expect(sent).toEqual(['one'])
})

test('the keys of a row also work in the archive, which only the list knows', async () => {
  const { asked, row } = await showBench(
    <nav data-sidebar>
      <button type="button" data-row-id="old" data-session-id="old" />
    </nav>,
  )
  // The id comes from the focused row, so the action reaches a conversation that was never opened
  // here.
  row('old').focus()
  await ctrl('{Alt>}e{/Alt}')
  expect(asked).toEqual(['conversation.archive old false'])
})

test('a key for a row opens the sidebar first', async () => {
  const { context, open, asked, until } = await showBench()
  await open('a')
  context().layout.setLeft(false)
  // The sidebar must really be gone, or the key would find the row without opening anything.
  await until(() => document.querySelector('[data-sidebar]')).toBeNull()
  await ctrl('{Alt>}r{/Alt}')
  // The rename is asked for some time after the key, hence the polling.
  await until(() => asked).toEqual(['conversation.rename a false'])
})

// The two answers differ for a held key: it is taken from the browser but does not toggle again. A
// letter counts by its key, B even at the place of N; in another script the place decides, so 'и'
// at KeyB is a B. AltGr and composing are ways of writing and stay with the field.
test.for<[string, KeyboardEventInit, boolean, boolean]>([
  ['typed on another place', { key: 'b', code: 'KeyN' }, true, true],
  ['in another script', { key: 'и', code: 'KeyB' }, true, true],
  ['held', { key: 'b', repeat: true }, true, false],
  ['with one modifier more', { key: 'B', shiftKey: true }, false, false],
  ['with AltGr', { key: 'b', modifierAltGraph: true }, false, false],
  ['while composing', { key: 'b', isComposing: true }, false, false],
])('Ctrl+B %s', async ([, key, isTaken, acts]) => {
  const { context } = await showBench()
  // The sidebar starts open, so a closed one means the command ran.
  expect([send({ ctrlKey: true, ...key }), !context().layout.leftOpen]).toEqual([isTaken, acts])
})

test('in a terminal, Shift stands for the chord that its shell takes', async () => {
  const { context } = await showBench(<textarea className="xterm" aria-label="Terminal" />)
  await page.getByLabelText('Terminal').click()
  // Outside a terminal this same chord does nothing, as the table above shows; in one, plain
  // Ctrl+B belongs to the shell.
  await ctrl('{Shift>}B{/Shift}')
  expect(context().layout.leftOpen).toBe(false)
})

test("the person's keys stand in place of the usual ones", async () => {
  const { context } = await showBench()
  setShortcutOverrides({ 'app.sidebar': ['F4', 'Alt+S'] })
  await ctrl('b')
  // The usual chord is replaced, not joined, by the new ones.
  expect(context().layout.leftOpen).toBe(true)
  await keys('{Alt>}s{/Alt}')
  expect(context().layout.leftOpen).toBe(false)
})

test('stop has its key at all times, and acts while a turn runs: by handler, else by its button', async () => {
  const stops: string[] = []
  const { open, beginTurn } = await showBench(<button type="button" data-stop onClick={() => stops.push('button')} />)
  await open('a')
  // The key is taken though no turn runs; had it acted too, the button would be noted a second
  // time below.
  expect(send({ key: '.', ctrlKey: true })).toBe(true)
  await beginTurn('a')
  const unregister = registerActionHandler('app.stop', () => stops.push('handler'))
  await ctrl('.')
  // With the handler gone, the next press falls back to clicking the element marked `data-stop`.
  unregister()
  await ctrl('.')
  expect(stops).toEqual(['handler', 'button'])
})

test('a pressed chord reaches components, never the actions', async () => {
  const { context } = await showBench()
  const heard = vi.fn()
  // The listener is on the window and goes after one call, so it hears just the pressed chord.
  addEventListener('keydown', heard, { once: true })
  context().s.press('Mod+B')
  expect(heard.mock.calls).toMatchObject([[{ key: 'b', code: 'KeyB', ctrlKey: true }]])
  // Ctrl+B from a real key would have closed the sidebar.
  expect(context().layout.leftOpen).toBe(true)
})

test("neither keys nor the host's menu act behind a dialog", async () => {
  const newWindow = vi.fn(async () => {})
  const { chooseInHostMenu } = await showBench(<p role="dialog">Sure?</p>, { newWindow })
  await ctrl('{Shift>}N{/Shift}')
  await keys('g')
  chooseInHostMenu('app.new_window')
  expect([newWindow.mock.calls, hint()]).toEqual([[], null])

  // A hidden dialog no longer blocks, though it is still in the page.
  document.querySelector<HTMLElement>('[role="dialog"]')!.hidden = true
  // 'constructor' is a name that plain objects inherit; looked up as an action it must find
  // nothing and throw nothing.
  for (const action of ['app.new_window', 'conversation.delete', 'constructor']) chooseInHostMenu(action)
  expect(newWindow).toHaveBeenCalledOnce()
})

test('on the page about a wrong link, keys lead away from it and do nothing below it', async () => {
  const { context, open, asked, chooseInHostMenu, until } = await showBench()
  await open('a')
  LinkStore.setState({ isWrong: true })
  // The store belongs to the page, not to the bench, and would block the commands of later tests.
  onTestFinished(() => LinkStore.setState({ isWrong: false }))
  // In turn these would close the sidebar, archive, pin and delete.
  for (const key of ['b', '{Alt>}e{/Alt}', '{Alt>}p{/Alt}', '{Backspace}']) await ctrl(key)
  chooseInHostMenu('app.sidebar')
  expect([context().layout.leftOpen, asked, isSessionPinned('a')]).toEqual([true, [], false])
  // Opening another conversation leads away from the page, so this key still works.
  await ctrl('1')
  await until(() => context().app.activeId).toBe('b')
})

test('C begins a conversation, unless a pull request is selected', async () => {
  const { context, open, field, until } = await showBench(<p data-pull-selected="true" />)
  await open('a')
  // The composer must lose the focus, or C would be written into it.
  field.blur()
  // The key is left untaken here, free for whatever handles the selected pull request.
  expect(send({ key: 'c' })).toBe(false)
  document.querySelector<HTMLElement>('[data-pull-selected]')!.dataset.pullSelected = 'false'
  await keys('c')
  await until(() => context().app.activeId).toBeNull()
  await expect.element(field).toHaveFocus()
  // The field gets the focus because of this C, but the letter itself must not land in it.
  expect(field.value).toBe('')
})

// A checkbox is an input but takes no text. The last two rows differ in the element alone: inside
// a review's editor, a link is for reading, while the editor's own input still takes keys.
test.for<[string, boolean]>([
  ['<input id="it">', true],
  ['<input id="it" type="checkbox">', false],
  ['<div contenteditable="plaintext-only"><b id="it"></b></div>', true],
  ['<canvas id="it" data-takes-keys></canvas>', true],
  ['<div class="monaco-editor"><a id="it"></a></div>', true],
  ['<div data-review-editor><div class="monaco-editor"><a id="it"></a></div></div>', false],
  ['<div data-review-editor><div class="monaco-editor"><div id="it" class="native-edit-context">', true],
])('%s takes what is typed: %s', ([html, isEditable]) => {
  const holder = document.body.appendChild(Object.assign(document.createElement('div'), { innerHTML: html }))
  onTestFinished(() => holder.remove())
  expect(isEditableTarget(holder.querySelector('#it'))).toBe(isEditable)
})

test('the second key is waited for a moment, and for as long as the person is at the hint', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const chord = createGoChord()
  // `advanceTimersByTime` returns `vi`, which is truthy, so the answer is the chord's state after
  // that time.
  const waitsAfter = (ms: number) => vi.advanceTimersByTime(ms) && chord.pending.getState()
  chord.start()
  chord.hold('hover', true)
  chord.hold('focus', true)
  // The focus still holds the chord, so 10,000 ms pass without an end, far beyond the usual 1200.
  chord.hold('hover', false)
  expect(waitsAfter(10_000)).toBe(true)
  chord.hold('focus', false)
  // Letting go starts a full new wait: it still waits after 1199 ms and has ended one later.
  expect([waitsAfter(GO_CHORD_WINDOW_MS - 1), waitsAfter(1)]).toEqual([true, false])
})

describe('with everything there', () => {
  async function showAll() {
    // The slot is filled before the bench goes up, so S has a place to lead to.
    fill(SettingsSlot, () => null)
    return showBench()
  }

  // Shift alone keeps the chord waiting, and Shift+S counts as S. A second G, Escape or a letter
  // without a place ends it, so the S that follows means nothing. Ctrl+K ends it as well but goes
  // on to open the palette.
  test.for<[string, { hash?: string; palette?: boolean; waits?: boolean }]>([
    ['gs', { hash: '#/settings' }],
    ['g{Shift>}S{/Shift}', { hash: '#/settings' }],
    ['g{Shift}', { waits: true }],
    ['ggs', {}],
    ['g{Escape}s', {}],
    ['gzs', {}],
    ['g{Control>}k{/Control}', { palette: true }],
  ])('%s', async ([typed, { hash = '', palette = false, waits = false }]) => {
    await showAll()
    holdTimers()
    await keys(typed)
    // Another address may remain from the bench, so anything but the settings counts as none.
    const settings = location.hash.includes('settings') ? location.hash : ''
    expect([settings, getPaletteOverlay().palette, hint() !== null]).toEqual([hash, palette, waits])
  })

  test('the hint can be used by pointer', async () => {
    await showAll()
    holdTimers()
    await keys('g')
    await page.getByRole('button', { name: 'S Settings' }).click()
    // The click both opens the settings and ends the waiting, though the pointer is still where
    // the hint was.
    expect([location.hash, hint()]).toEqual(['#/settings', null])
  })

  test('the palette changes its mode before it closes, and keeps other commands out', async () => {
    const { context } = await showAll()
    await ctrl('p')
    expect(getPaletteOverlay()).toMatchObject({ palette: true, mode: 'files' })
    await ctrl('k')
    await ctrl('b')
    // Ctrl+K first turns the file mode into the full one. Ctrl+B has no effect under the palette,
    // so the sidebar stays open.
    expect([getPaletteOverlay(), context().layout.leftOpen]).toMatchObject([{ palette: true, mode: 'all' }, true])
    // Now the palette is already in the mode this key asks for, so it closes.
    await ctrl('k')
    expect(getPaletteOverlay().palette).toBe(false)
  })

  test("the switcher's key only opens it, the host's menu closes it too; a question mark opens and closes the sheet", async () => {
    const { chooseInHostMenu } = await showAll()
    // The second press finds the switcher open and must leave it so.
    await ctrl(';;')
    expect(getPaletteOverlay().switcher).toBe(true)
    chooseInHostMenu('app.switcher')
    // The G after the question mark meets an open sheet, so no hint appears.
    await keys('?g')
    expect([getPaletteOverlay(), hint()]).toMatchObject([{ switcher: false, shortcuts: true }, null])
    await keys('?')
    expect(getPaletteOverlay().shortcuts).toBe(false)
  })

  test('the key of the settings belongs to the host until the person chooses another', async () => {
    await showAll()
    // The settings are filled this time, so the key is refused because the host hears it, not for
    // want of a page.
    expect(send({ key: ',', ctrlKey: true })).toBe(false)
    setShortcutOverrides({ 'app.settings': ['Mod+I'] })
    // An override hands the action to the window, which now acts by itself.
    await ctrl('i')
    expect(location.hash).toBe('#/settings')
  })
})
