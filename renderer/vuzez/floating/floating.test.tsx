/*
 * Draws `FloatingApp` in a real browser page and plays the other side: a fake host sends snapshots
 * and modes, records commands, moves, heights and collapses, and gives whatever reply a test has
 * set. Searches for files don't pass through that host but over the floating channel, where a test
 * answers as a main window would. Drafts and the chosen folder are stored outside the page, so
 * some tests close it and open another to see what is left.
 */
import '#core/look/index.css'
import axe from 'axe-core'
import { createRoot } from 'react-dom/client'
import { page, userEvent } from 'vitest/browser'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import type { FloatingApi, PageGlobals } from '#core/bridge/hostApi.ts'
import type { FloatingCommand, FloatingMove, FloatingReply, FloatingSnapshot } from '#core/records/floating.ts'
import { createSignal } from '#core/signal.ts'
import { composerStore } from '#renderer/foundation/kept/drafts.ts'
import { deleteRecords } from '#renderer/foundation/kept/records.ts'
import { openFloatingChannel } from '#renderer/foundation/state/floating.ts'
import { FloatingApp } from './FloatingApp.tsx'
import { ASK_SCOPE, type FloatingMessage } from './messages.ts'
import { hearTypedAhead } from './typedAhead.ts'

const { poll } = expect

/**
 * Nothing going on and nothing asked. The tests state only how they differ from this.
 */
const quiet: FloatingSnapshot = {
  ...{ name: 'Mia', caption: 'Idle', label: '', mark: null, act: 'rest', state: 'resting', agents: 0, kind: null },
  ...{ turn: null, spans: [], failed: null, unread: 0, color: null, rows: [] },
  ...{ folder: '/work/tidepool', folders: ['/work/tidepool', '/work/harbor-docs'], mentions: [] },
}

// A fixed size gives the same layout in each test, and the told height of 72 depends on it.
beforeEach(() => page.viewport(296, 480))
// The draft is stored outside the page and would otherwise turn up in the next test's field.
afterEach(() => deleteRecords(`draft:${ASK_SCOPE}`))

/**
 * Opens a page whose first snapshot is `quiet` with the given changes, and resolves when that
 * snapshot has been drawn.
 */
async function open(first: Partial<FloatingSnapshot> = {}) {
  const snapshots = createSignal<[FloatingSnapshot]>()
  const modes = createSignal<['ask' | 'back' | 'away']>()
  const commands: FloatingCommand[] = []
  const moves: FloatingMove[] = []
  const heights: number[] = []
  const told = { collapsed: 0, hidden: 0 }
  // Looked up when a command arrives, so `answer` can change what the next one gets while the page
  // stays open.
  let reply: () => Promise<FloatingReply> = async () => ({ ok: true })
  const host: Partial<FloatingApi> = {
    onSnapshot: snapshots.on,
    onMode: modes.on,
    // Answers within the call itself. The page sees its first snapshot only if it subscribed
    // before it said it was ready.
    ready: () => snapshots.tell({ ...quiet, ...first }),
    command: (command) => {
      commands.push(command)
      return reply()
    },
    move: (step) => void moves.push(step),
    size: (height) => void heights.push(height),
    hide: async () => {
      told.hidden++
      return null
    },
    collapse: () => void told.collapsed++,
  }
  const globals = globalThis as Partial<PageGlobals>
  // Has to be there before the first render, since the page reads its host once, on mount.
  globals.ridavuzFloating = host as FloatingApi
  hearTypedAhead()
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  root.render(<FloatingApp />)
  // Some tests call this midway, to take the page away and open another. It is also registered for
  // the end of the test, and a second call has nothing left to unmount.
  function close() {
    root.unmount()
    delete globals.ridavuzFloating
    document.body.replaceChildren()
  }
  onTestFinished(close)
  // The name Mia comes from the snapshot, not from the default, so seeing it proves that the
  // snapshot has arrived.
  await expect.element(page.getByRole('button', { name: /^Mia, / })).toBeVisible()
  return {
    ...{ commands, moves, heights, told, close },
    ask: () => modes.tell('ask'),
    leave: () => modes.tell('away'),
    // Each call starts again from `quiet` and the first changes. What an earlier `tell` said is
    // gone unless it is repeated.
    tell: (snapshot: Partial<FloatingSnapshot>) => snapshots.tell({ ...quiet, ...first, ...snapshot }),
    answer: (next: typeof reply) => void (reply = next),
  }
}

const field = page.getByRole('combobox', { name: 'Ask Mia' })
const button = (name: string | RegExp) => page.getByRole('button', { name })

// Sends one question three times: the first is refused with a message, the second fails outright,
// the third is taken. The field keeps its text until then.
test('a question that isn’t taken stays, and goes out again under the same key, about the same folder', async () => {
  const { ask, commands, answer, told, heights } = await open()
  // Exactly one entry: the height is told once as the page opens, not again and again.
  await poll(() => heights).toEqual([72])
  ask()
  await expect.element(field).toHaveFocus()
  await page.getByRole('combobox', { name: 'Folder' }).selectOptions('harbor-docs')
  answer(async () => ({ ok: false, message: 'Not now' }))
  await userEvent.fill(field, ' Which tests? ')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Not now')).toBeVisible()
  // The spaces around it are still there. They are trimmed from the command, not from what the
  // person wrote.
  await expect.element(field).toHaveValue(' Which tests? ')
  // A rejected call brings no message to show, so the page falls back on words of its own.
  answer(() => Promise.reject(new Error('gone')))
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Not sent. Your message is still here.')).toBeVisible()
  answer(async () => ({ ok: true }))
  await userEvent.keyboard('{Enter}')
  await expect.element(field).not.toBeInTheDocument()
  // Three commands with one key between them. A repeated send can thus be recognised as the same
  // question and needn't be asked twice.
  const keys = commands.map((command) => command.kind === 'ask' && command.operationKey)
  expect([commands[0], new Set(keys).size, keys.length]).toMatchObject([
    { kind: 'ask', text: 'Which tests?', folder: '/work/harbor-docs' },
    1,
    3,
  ])
  // Only the send that was taken empties the draft and collapses the card, hence a single collapse
  // after three tries.
  expect([composerStore(ASK_SCOPE).getState().text, told.collapsed]).toEqual(['', 1])
})

// Both halves of an unsent question come back in a new page, the text and the folder.
test('a question that is half written keeps its folder when its page has gone', async () => {
  const folder = page.getByRole('combobox', { name: 'Folder' })
  const first = await open()
  first.ask()
  await folder.selectOptions('harbor-docs')
  await userEvent.fill(field, 'Which')
  first.close()
  const next = await open()
  next.ask()
  await expect.element(field).toHaveValue('Which')
  await expect.element(folder).toHaveValue('/work/harbor-docs')
  await userEvent.keyboard('{Enter}')
  await expect.element(field).not.toBeInTheDocument()
  // Once the question has been sent, its folder is forgotten as well: the third page shows the
  // workspace from the snapshot again.
  next.close()
  ;(await open()).ask()
  await expect.element(folder).toHaveValue('/work/tidepool')
})

// Keys pressed before the field exists are added to the stored draft. "why" with two spaces loses
// one to Backspace, "no" follows, and the "t" typed into the field makes "So: why not".
test('a question begins with what was typed before there was a field for it, and presses no button on its way', async () => {
  const { ask, commands } = await open()
  // The focus is on the Vuzez button, where a space would normally count as a press and send the
  // home command. The empty list of commands at the end shows that it didn't.
  composerStore(ASK_SCOPE).setState({ text: 'So: ' })
  ;(button('Mia, Idle').element() as HTMLElement).focus()
  await userEvent.keyboard('why  {Backspace}no')
  ask()
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('t')
  await expect.element(field).toHaveValue('So: why not')
  expect(commands).toEqual([])
})

test('a question that is closed on its way lets the next one be written, and its failure is told', async () => {
  const { ask, commands, answer, told } = await open()
  const folder = page.getByRole('combobox', { name: 'Folder' })
  // Holds the resolver of each command, so that a question stays on its way until the test answers
  // it.
  const answers: ((reply: FloatingReply) => void)[] = []
  answer(() => new Promise((done) => void answers.push(done)))
  ask()
  await folder.selectOptions('harbor-docs')
  await userEvent.fill(field, 'One')
  await userEvent.keyboard('{Enter}')
  await poll(() => answers.length).toBe(1)
  // Closing the box doesn't take the question back. Its refusal arrives afterwards and is shown
  // below the first line.
  await userEvent.keyboard('{Escape}')
  await expect.element(field).not.toBeInTheDocument()
  answers[0]!({ ok: false, message: 'Not now' })
  await expect.element(page.getByText('Not now')).toBeVisible()
  ask()
  await expect.element(folder).toHaveValue('/work/harbor-docs')
  await expect.element(field).toHaveValue('One')
  ;(folder.element() as HTMLElement).focus()
  // Asking again with the box already open brings the focus from the folder back to the field.
  ask()
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await poll(() => answers.length).toBe(2)
  await userEvent.keyboard('{Escape}')
  await expect.element(field).not.toBeInTheDocument()
  // Opened while the second question is still on its way, the box says so. When that question is
  // taken, the field empties and keeps the focus, and the box stays open.
  ask()
  await expect.element(page.getByText('Sending')).toBeVisible()
  answers[1]!({ ok: true })
  await expect.element(field).toHaveValue('')
  await expect.element(field).toHaveFocus()
  // The two collapses are the two presses of Escape; the late success added none.
  expect([told.collapsed, commands]).toMatchObject([
    2,
    [{ folder: '/work/harbor-docs' }, { folder: '/work/harbor-docs' }],
  ])
})

// The files in the snapshot serve until a main window answers. After that, an answer counts if it
// belongs to the latest search.
test('files are named by a main window; only the newest answer counts', async () => {
  const { ask, commands, told } = await open({ mentions: [{ path: 'old.ts', dir: false }] })
  // A second end of the same channel, in the place of a main window.
  const channel = openFloatingChannel()!
  onTestFinished(() => channel.close())
  const searches: Extract<FloatingMessage, { type: 'mention-search' }>[] = []
  channel.onmessage = ({ data }) => void (data.type === 'mention-search' && searches.push(data))
  const answer = (at: number, path: string, dir = false) =>
    channel.postMessage({ ...searches[at]!, type: 'mention-results', hits: [{ path, dir }] } satisfies FloatingMessage)
  ask()
  await userEvent.type(field, 'Why @')
  await expect.element(page.getByRole('option', { name: 'old.ts' })).toBeVisible()
  await userEvent.keyboard('src')
  await poll(() => searches.at(-1)?.query).toBe('src')
  // Answers the first search after a newer one has gone out, so "late.ts" mustn't be offered.
  answer(0, 'late.ts')
  answer(searches.length - 1, 'src', true)
  // Another window, whose Engine isn't ready.
  channel.postMessage({ ...searches.at(-1)!, type: 'mention-results', hits: [] } satisfies FloatingMessage)
  // The empty list came last and for the right search, but it doesn't push out the hit that
  // another window found.
  await expect.element(page.getByRole('option', { name: 'src/' })).toBeVisible()
  // Taking a folder writes it with a slash and searches on inside it. Taking a file would have
  // ended the search.
  await userEvent.keyboard('{Tab}')
  await expect.element(field).toHaveValue('Why @src/')
  await poll(() => searches.at(-1)?.query).toBe('src/')
  answer(searches.length - 1, 'src/a b.ts')
  const file = page.getByRole('listbox', { name: 'Files' }).getByRole('option')
  // The name comes first and its folder after it, with nothing between them in the text: "a b.ts"
  // and "src".
  await expect.element(file).toHaveTextContent('a b.tssrc')
  // The first Escape closes the list and the second collapses the card, so the count goes from 0
  // to 1.
  await userEvent.keyboard('{Escape}')
  await expect.element(file).not.toBeInTheDocument()
  expect(told.collapsed).toBe(0)
  await userEvent.keyboard('{Escape}')
  expect([told.collapsed, commands]).toEqual([1, []])
})

/**
 * A row that needs the person. It has neither id, approval nor subject, so that each test says for
 * itself what can be read and allowed.
 */
const row = { title: 'Uploads', state: 'needs_you', mark: 'lantern' as const, word: 'Needs you · approve a command' }

// Three rows ask for approval and one can be allowed. "Long" has no subject to read, and "High"
// hides its last command below 60 lines of "ls".
test('only who can read all of it can allow it, by keyboard too, and not in its first moments', async () => {
  const long = { ...row, id: 'long', title: 'Long', approvalId: 'b' }
  const high = { ...row, id: 'high', title: 'High', approvalId: 'c', subject: `${'ls\n'.repeat(60)}rm -r /` }
  const short = { ...row, id: 'a', approvalId: 'x', subject: 'npm test' }
  const { commands, answer, tell } = await open({ rows: [short, long, high] })
  const activity = button('Activity (3)')
  ;(activity.element() as HTMLElement).focus()
  // Opens the tray and lands on the first row, without the mouse.
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(button(/^Uploads/)).toHaveFocus()
  expect(button('Allow').elements()).toHaveLength(1)
  answer(async () => ({ ok: false }))
  // Enter follows at once on a button that has just appeared, and nothing may be sent. The poll
  // below presses again until the button takes it.
  await userEvent.keyboard('{Tab}{Enter}')
  expect(commands).toEqual([])
  await poll(async () => {
    await userEvent.keyboard('{Enter}')
    return commands[0]
  }).toEqual({ kind: 'approve', id: 'a', approvalId: 'x', decision: 'allow' })
  await expect.element(page.getByText('Couldn’t send your decision')).toBeVisible()
  await button(/^Long/).click()
  expect(commands.at(-1)).toEqual({ kind: 'open', id: 'long' })
  ;(button('Deny').element() as HTMLElement).focus()
  tell({ rows: [{ ...row, id: 'a', state: 'running', mark: 'live', word: 'Running' }, long] })
  await expect.element(page.getByRole('listitem').filter({ hasText: 'Uploads' })).toHaveFocus()
  tell({ rows: [long] })
  await expect.element(button(/^Long/)).toHaveFocus()
  tell({ rows: [] })
  await expect.element(button('Activity')).toHaveFocus()
})

// After the first approval the rows change places and "Lower" comes up under the pointer. A press
// there counts only when its button has stood for a while.
test('a second click doesn’t allow what comes up to where the first one was', async () => {
  const upper = { ...row, id: 'upper', approvalId: 'x', subject: 'npm test' }
  const lower = { ...row, id: 'lower', title: 'Lower', approvalId: 'y', subject: 'rm -r build' }
  const { commands, tell } = await open({ rows: [upper, lower] })
  await button('Activity (2)').click()
  // Takes the button by its place and not by its row, as a hand that clicks twice in one spot
  // does.
  const press = (at: number) => (button('Allow').elements()[at] as HTMLElement).click()
  await poll(() => {
    press(0)
    return commands.length
  }).toBe(1)
  tell({ rows: [lower, { ...row, id: 'upper', state: 'running', mark: 'live', word: 'Running' }] })
  await poll(() => button('Allow').elements().length).toBe(1)
  press(0)
  expect(commands).toHaveLength(1)
  await poll(() => {
    press(0)
    return commands.at(-1)
  }).toMatchObject({ id: 'lower', decision: 'allow' })
})

// Five pixels are a drag: start, move and end, and the click that follows opens nothing. Three
// pixels are still a press: no new moves, and one home command.
test('a press carries the window or opens the home session, never both', async () => {
  const { moves, commands } = await open()
  const vuzez = button('Mia, Idle')
  await expect.element(vuzez).toBeVisible()
  const press = (type: string, x: number) =>
    vuzez.element().dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 1, screenX: x, screenY: 0 }))
  const capture = Element.prototype.setPointerCapture
  // The real method throws for a pointer that isn't active, and the pointers of these made-up
  // events never are.
  Element.prototype.setPointerCapture = () => {}
  onTestFinished(() => void (Element.prototype.setPointerCapture = capture))
  const drag = (x: number) => {
    press('pointerdown', 0)
    press('pointermove', x)
    press('pointerup', x)
    ;(vuzez.element() as HTMLElement).click()
  }
  drag(5)
  expect([moves, commands]).toEqual([[{ phase: 'start' }, { phase: 'move', dx: 5, dy: 0 }, { phase: 'end' }], []])
  drag(3)
  expect([moves.length, commands]).toEqual([3, [{ kind: 'home' }]])
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}')
  ;(vuzez.element() as HTMLElement).focus()
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}')
  // With Shift held, one press of the left arrow nudges the window by 40, to the left and so
  // negative.
  expect(moves.at(-1)).toEqual({ phase: 'nudge', dx: -40, dy: 0 })
})

test('off the screen nothing moves', async () => {
  const { leave } = await open({ caption: 'Running · One', mark: 'live' })
  const moving = () => document.getAnimations().filter(({ playState }) => playState === 'running').length
  // First makes sure that something does move, or the zero below would prove nothing.
  await poll(moving).toBeGreaterThan(0)
  leave()
  await poll(moving).toBe(0)
})

// "Two" and "Three" come within the same second as "One" and are held back. The lantern marks a
// need, and its caption skips the wait.
test('words change at most once a second, but a need is said at once', async () => {
  const { tell } = await open({ caption: 'Running · One', mark: 'live' })
  const vuzez = page.getByRole('button', { name: /^Mia/ })
  await expect.element(vuzez).toHaveAccessibleName('Mia, Running · One')
  tell({ caption: 'Running · Two', mark: 'live' })
  tell({ caption: 'Running · Three', mark: 'live' })
  // Gives the page a frame to draw. Without it the old name could pass simply because nothing had
  // been rendered yet.
  await new Promise(requestAnimationFrame)
  await expect.element(vuzez).toHaveAccessibleName('Mia, Running · One')
  tell({ caption: 'Needs you · Uploads', mark: 'lantern' })
  await expect.element(vuzez).toHaveAccessibleName('Mia, Needs you · Uploads')
})

test.each(['dark', 'light'])('in the %s theme axe finds nothing serious, whatever is open', async (theme) => {
  const { dataset } = document.documentElement
  // The theme is set on the root element, which outlives the page, so it has to be removed by
  // hand.
  onTestFinished(() => void delete dataset['theme'])
  dataset['theme'] = theme
  const { ask } = await open({ rows: [{ ...row, id: 'a', approvalId: 'x', subject: 'npm test' }], mark: 'lantern' })
  const faults = async () => {
    // It takes the number in "Activity (1)" for another name.
    const rules = { 'label-content-name-mismatch': { enabled: false } }
    const { violations } = await axe.run(document.body, { rules })
    // Lesser findings are let through. Those that count are listed with their rule and the start
    // of their markup, so a failure names its element.
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 200)}`))
  }
  await button('Activity (1)').click()
  await expect.element(button('Allow')).toBeVisible()
  // Polled, so that a state halfway through appearing isn't taken for a fault.
  await poll(faults).toEqual([])
  // Replaces the tray with the ask box, so that both are examined in each theme.
  ask()
  await expect.element(field).toBeVisible()
  await poll(faults).toEqual([])
})
