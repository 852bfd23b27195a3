/*
 * Runs the transcript in a real browser to test its search, the quoting of selected words and the
 * rail of turns, and checks a few of their plain functions directly. The browser tests build a
 * conversation with a helper that waits for the last reply to be drawn, then work by keys, clicks
 * and selections. What is found is read from the CSS highlight registry and from data attributes.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ComposerContext } from '#renderer/foundation/kept/composer.ts'
import { createWorld, message } from '#renderer/foundation/state/testing/world.ts'
import { useConversation } from '#renderer/foundation/state/useConversation.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import type { TranscriptCell } from '#renderer/transcript/cells/kinds.ts'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { Transcript } from '#renderer/transcript/list/Transcript.tsx'
import { createFinder, FIND_MATCH_LIMIT } from './findMatches.ts'
import { clampPreviewTop, plainPreview } from './turns.ts'

const one = (selector: string) => document.querySelector<HTMLElement>(selector)
const count = () => one('[data-transcript-find-count]')?.textContent
/**
 * The highlighted ranges as text; an unregistered name gives an empty list.
 */
const painted = (name = 'transcript-find-active') => [...(CSS.highlights.get(name) ?? [])].map(String)
/**
 * Throws when nothing is highlighted, so it is used only after a match has been seen.
 */
const activeRect = () => ([...CSS.highlights.get('transcript-find-active')!][0] as Range).getBoundingClientRect()
const keys = (text: string) => userEvent.keyboard(text)

const fixed = {
  ...{ shared: false, approvers: null, canAnswer: true, bandApprovalId: null, isMine: () => true, mayStop: () => true },
  ...{ agentTitle: () => null, at: () => null, stoppedAfter: new Map(), hidden: new Set<string>() },
}

/**
 * Transcript and message field side by side, as the search must give the focus back and a quote
 * must land somewhere.
 */
function Pane({ composer }: { composer: { focus(): void; insert(text: string): void } }) {
  useOpened('a')
  const conversation = useConversation()
  if (!conversation?.state.hydrated) return null
  const { view, state, commands } = conversation
  return (
    <ComposerContext value={composer}>
      <div style={{ display: 'flex', height: 440, width: 900 }}>
        <Transcript {...fixed} rows={view.transcript} threadId={state.threadId} commands={commands} />
      </div>
      <textarea aria-label="Message" />
    </ComposerContext>
  )
}

/** So many turns; the reply of turn `n` is `replies[n]`. */
async function open(turns: number, replies: Record<number, string> = {}) {
  const world = createWorld()
  // Two messages for each turn, question and answer, numbered from 0: turn n has the cells asksn
  // and saysn.
  const said = Array.from({ length: turns }, (_, n) => [
    message(`asks${n}`, `Question ${n}`),
    message(`says${n}`, replies[n] ?? 'A line of the answer.', { kind: 'agent_message' }),
  ])
  world.thread('a', {}, said.flat())
  // focus is real, so tests can check where the focus went; insert only records its text.
  const composer = { focus: () => one('textarea')!.focus(), insert: vi.fn() }
  await page.viewport(1000, 700)
  showInWindow(<Pane composer={composer} />, { world })
  // The world settles anew at each poll, until the last answer stands in the page.
  await expect.poll(() => world.settle().then(() => one(`[data-cell-id="says${turns - 1}"]`))).toBeTruthy()
  return composer
}

test('what stands far above is found, stepped through and left as the next stop of the Tab key', async () => {
  const long = 'Filler.\n\n'.repeat(60)
  // Two matches are expected: one in reply 3 and one in reply 150. The word split by bold marks
  // does not count. The capital İ grows to two code units in lower case, so a position taken from
  // lowered text would be off; the highlighted text checked below shows that it is not.
  await open(200, { 3: `İstanbul has a lighthouse. ${long}Another **light**house.`, 150: 'The lighthouse again.' })
  one('textarea')!.focus()
  await keys('{Control>}f{/Control}')
  await expect.poll(() => document.activeElement).toBe(one('[data-transcript-find-input]'))
  await keys('lighthouse')
  await expect.poll(count).toBe('1 / 2')
  await expect.poll(painted).toEqual(['lighthouse'])
  expect(one('[data-find-active]')?.dataset.cellId).toBe('says3')

  // In a reply that is longer than the view, the match itself comes into it.
  const view = one('[data-ocean-channel]')!.getBoundingClientRect()
  // Finding the cell is not enough in a reply this long: the highlighted range must lie wholly
  // inside the view.
  await expect.poll(() => activeRect().top > view.top && activeRect().bottom < view.bottom).toBe(true)

  // From 1 to 2, then past the end to 1 again, and back over the start to 2.
  await keys('{Enter}')
  await expect.poll(() => one('[data-find-active]')?.dataset.cellId).toBe('says150')
  await keys('{Enter}')
  await expect.poll(count).toBe('1 / 2')
  await keys('{Shift>}{Enter}{/Shift}')
  await expect.poll(count).toBe('2 / 2')
  await expect.poll(() => one('[data-find-active]')?.dataset.cellId).toBe('says150')

  // Closing returns the focus to where it was before the search, removes the highlights, and
  // leaves the message of the last match as the Tab stop.
  await keys('{Escape}')
  await expect.poll(() => document.activeElement).toBe(one('textarea'))
  expect([painted('transcript-find'), one('[data-transcript-find]')]).toEqual([[], null])
  expect(one('article[tabindex="0"]')?.dataset.messageId).toBe('says150')
})

test('a text field or a dialog with a search of its own keeps the key', async () => {
  await open(1)
  // Put in by hand, outside React, so the test has to remove it itself.
  document.body.insertAdjacentHTML('beforeend', '<div data-pane="terminal"><button id="shell"></button></div>')
  one('#shell')!.focus()
  await keys('{Control>}f{/Control}')
  expect(one('[data-transcript-find]')).toBeNull()
  one('#shell')!.parentElement!.remove()
})

test('thoughts are counted apart from replies, and the search ends at its limit', () => {
  const cells = [
    { kind: 'reply', id: 'a', row: { text: 'B b' }, thought: { text: 'b' } },
    { kind: 'person', id: 'b', row: { text: 'b'.repeat(FIND_MATCH_LIMIT) } },
  ] as unknown as TranscriptCell[]
  // The spaces around the query and its case do not matter. The first cell gives one match in its
  // thought and two in its body, each section counting from 0; the second alone could fill the
  // limit, so the total would pass it by 3.
  const found = createFinder().find(cells, ' B ')
  expect(found.slice(0, 3).map(({ section, occurrence }) => `${section} ${occurrence}`)).toEqual([
    ...['thought 0', 'body 0', 'body 1'],
  ])
  expect(found).toHaveLength(FIND_MATCH_LIMIT)
})

test('words selected in one reply go into the message', async () => {
  const composer = await open(2, { 0: 'Say hello there.', 1: 'And goodbye.' })
  const text = (id: string) => one(`[data-cell-id="${id}"] [data-find-section] p`)!.firstChild as Text
  const selection = document.getSelection()!
  const button = () => one('[data-selection-quote-button]')
  // Reaches from one reply into the next, which offers no quote.
  selection.setBaseAndExtent(text('says0'), 4, text('says1'), 3)
  // Gives the selectionchange event time to arrive; an immediate check for null would prove
  // nothing.
  await new Promise(requestAnimationFrame)
  expect(button()).toBeNull()
  // Characters 4 to 9 of "Say hello there." are "hello".
  selection.setBaseAndExtent(text('says0'), 4, text('says0'), 9)
  await expect.poll(button).toBeTruthy()
  await userEvent.click(button()!)
  // Quoted as Markdown, with a blank line after it for the person's own words.
  expect(composer.insert.mock.calls).toEqual([['> hello\n\n']])
  expect([document.activeElement, selection.isCollapsed]).toEqual([one('textarea'), true])
  await expect.poll(button).toBeNull()
})

test('each turn has its dot, with one stop for the Tab key and a card that Escape puts away', async () => {
  await open(30, { 0: 'The **first** answer.' })
  const dots = () => [...document.querySelectorAll<HTMLElement>('[data-turn-dot]')]
  // The transcript opens at its end, so the last dot is active.
  await expect.poll(() => one('[data-active]')?.dataset.turnDot).toBe('30')
  expect(dots().filter(({ tabIndex }) => tabIndex === 0)).toHaveLength(1)
  one('[data-turn-dot="30"]')!.focus()
  // Wraps from the last dot to the first, which lies outside the visible part of a long rail
  // unless it was drawn for the focus.
  await keys('{ArrowDown}')
  await expect.poll(() => (document.activeElement as HTMLElement).dataset.turnDot).toBe('1')
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Turn 1 of 30: Question 0')
  expect(one('[data-turn-minimap-card]')?.textContent).toContain('The first answer.')
  await keys('{Escape}')
  expect(one('[data-turn-minimap-card]')).toBeNull()
  // Works because Escape took away only the card: dot 1 still has the focus, and Enter presses it.
  await keys('{Enter}')
  await expect.poll(() => one('[data-minimap-target]')?.dataset.cellId).toBe('asks0')
})

// The last case is cut to the limit of 240 with the ellipsis included: 239 letters and one sign.
test.each([
  ['```ts\nconst a = 1\nconst b = 2\n```', 'const a = 1'],
  ['## See [the *docs*](https://a.b) and `x_y`\n- one', 'See the docs and xy one'],
  ['a'.repeat(300), `${'a'.repeat(239)}…`],
])('a preview is plain: %j', (text, plain) => expect(plainPreview(text, 240)).toBe(plain))

test('the card stays inside the minimap', () => {
  // The result is the card's centre. A card of 100 in a frame of 400 may be centred from 50 to
  // 350, so 5 becomes 50 and 390 becomes 350. One of 500 does not fit and is centred at 200.
  expect([clampPreviewTop(5, 100, 400), clampPreviewTop(390, 100, 400), clampPreviewTop(5, 500, 400)]).toEqual([
    ...[50, 350, 200],
  ])
})
