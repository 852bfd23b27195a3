/*
 * Mounts the transcript in a real browser, on a simulated world, and checks what a person would
 * see: where the view stands, what is drawn, where the focus is. `open` builds the conversations,
 * shows them through `Pane` and waits until the layout is at rest; the script it returns then
 * sends events to conversation "a", and the small DOM readers below look at the result. Heights
 * are measured and corrected over several pictures, so an exact position means something only
 * after `rest` or within a poll. The slot filled with `underReply` is shared by all tests here, so
 * a test that counts its calls has to clear it first.
 */
import { createRef } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { fill, requestComposerFocus } from '#renderer/foundation/slots.ts'
import { createWorld, message, type World } from '#renderer/foundation/state/testing/world.ts'
import { useConversation } from '#renderer/foundation/state/useConversation.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { createScript } from '#renderer/transcript/cells/testing/script.ts'
import { turnFileArtifacts } from '#renderer/transcript/slots.ts'
import { seekMessage } from './soughtMessage.ts'
import { Transcript } from './Transcript.tsx'
import { useOpened } from './testing/useOpened.ts'
import type { TranscriptHandle, TranscriptProps } from './types.ts'

/** Asked when a finished reply looks at its turn anew. */
const underReply = vi.fn(() => [])
fill(turnFileArtifacts, underReply)

const one = (selector: string) => document.querySelector<HTMLElement>(selector)
const cell = (id: string) => one(`[data-cell-id="${id}"]`)
const scroller = () => one('[data-ocean-channel]')!
const pill = () => one('[data-jump-to-bottom]')
/**
 * Pixels still hidden below the view, 0 at the very end. `scrollTop` may be a fraction while the
 * two heights are whole numbers, hence the rounding.
 */
const distance = () => Math.round(scroller().scrollHeight - scroller().clientHeight - scroller().scrollTop)
const focused = () => (document.activeElement as HTMLElement).dataset.messageId
const frame = () => new Promise(requestAnimationFrame)

/** Until nothing has moved for a few pictures. */
async function rest() {
  // The first look can't equal the empty `last`, so even a still page takes six looks: one to
  // remember, five that agree. Any change of place or height starts the count again, and content
  // that keeps moving holds the test here until it times out.
  for (let calm = 0, last = ''; calm < 5; await frame()) {
    const now = `${scroller().scrollTop} ${scroller().scrollHeight}`
    calm = now === last ? calm + 1 : 0
    last = now
  }
}

/**
 * A made-up wheel event scrolls nothing by itself; it just tells listeners which way the person
 * wants to go. The scrolling follows a picture later, by hand, and the browser clamps it, so a
 * distance that is too large ends at the top or bottom.
 */
async function scrollBy(deltaY: number) {
  scroller().dispatchEvent(new WheelEvent('wheel', { deltaY }))
  await frame()
  scroller().scrollTop += deltaY
  await rest()
}

/**
 * Stands in for the window around the transcript. The fixed height is what makes the content
 * scroll.
 */
function Pane({ id, ...given }: { id: string } & Omit<TranscriptProps, 'rows' | 'threadId' | 'commands'>) {
  useOpened(id)
  const conversation = useConversation()
  if (!conversation) return null
  const { view, state, commands } = conversation
  // Waits while the first reading is under way. A conversation that couldn't be read is shown
  // nevertheless, because its connection is no longer loading.
  if (!state.hydrated && state.connection.state === 'loading') return null
  return (
    <div style={{ display: 'flex', height: 440, width: 400 }}>
      <Transcript {...given} rows={view.transcript} threadId={state.threadId} commands={commands} />
    </div>
  )
}

/** Two conversations with so many exchanges each; "a" is open. */
async function open(
  exchanges: number,
  given: Partial<TranscriptProps> = {},
  answer: World['answer'] = () => undefined,
) {
  const world = createWorld()
  world.answer = answer
  for (const id of ['a', 'b']) {
    // Answers have one to five paragraphs, so real heights differ from the list's guess: exchange
    // 7 gets 1 + 7 % 5 = 3. With 0 exchanges the conversation exists but is empty.
    const said = Array.from({ length: exchanges }, (_, n) => [
      message(`${id}-asks${n}`, `Question ${n}`),
      message(`${id}-says${n}`, 'A line of the answer.\n\n'.repeat(1 + (n % 5)), { kind: 'agent_message' }),
    ])
    world.thread(id, {}, said.flat())
  }
  const apiRef = createRef<TranscriptHandle>()
  const isMine = vi.fn(() => true)
  // Made once and handed to each `show`, so maps, sets and functions stay the very same between
  // renders, as `TranscriptProps` demands. `given` comes last and can replace any of them.
  const fixed = {
    ...{ shared: false, approvers: null, canAnswer: true, bandApprovalId: null, apiRef, isMine },
    ...{
      mayStop: () => true,
      agentTitle: () => null,
      at: () => null,
      stoppedAfter: new Map(),
      hidden: new Set<string>(),
    },
    ...given,
  }
  const { show } = showInWindow(<Pane id="a" {...fixed} />, { world })
  await expect.poll(() => world.settle().then(() => world.line('a') && scroller())).toBeTruthy()
  await rest()
  // Bound to "a": what is played after `switchTo('b')` still goes to the first conversation.
  const script = createScript((event, payload, more) => world.tell('a', event, payload, more), 'a')
  return {
    ...script,
    world,
    isMine,
    // Read at the time of the call, since the ref is filled only once the transcript is mounted.
    handle: () => apiRef.current!,
    switchTo: (id: string) => show(<Pane id={id} {...fixed} />),
  }
}

test('a long conversation opens at its end, and stays there while only the streaming reply is drawn anew', async () => {
  const { play, add, isMine } = await open(500)
  expect([distance(), cell('a-says499')?.isConnected]).toEqual([0, true])
  // Out of 1000 messages. The rest is represented by empty gaps.
  expect(document.querySelectorAll('[data-cell-id]').length).toBeLessThan(20)
  // Nor were there ever others.
  expect(isMine).not.toHaveBeenCalledWith(expect.objectContaining({ id: 'a-asks0' }))
  // In a live region, screen readers would announce the text of a reply again and again as it
  // streams.
  expect(scroller().closest('[aria-live], [role="log"]')).toBeNull()

  play('start you writing')
  await rest()
  expect(one('[data-arrived]')?.dataset.messageId).toBe('you1')
  // Drawing the new cells has called both mocks already. Cleared here, they record just what the
  // streaming causes, and the last expectation wants no call at all: no message of a person was
  // drawn anew, and no finished reply looked at its turn.
  isMine.mockClear()
  underReply.mockClear()
  for (let line = 0; line < 20; line++) {
    add(`Line ${line}.\n\n`)
    await frame()
  }
  await expect.poll(() => cell('writing1')?.textContent).toContain('Line 19.')
  await rest()
  expect([distance(), pill(), isMine.mock.calls, underReply.mock.calls]).toEqual([0, null, [], []])
})

test('a reader is left alone, is told what has come, and finds back', async () => {
  const { play, add } = await open(50)
  play('start writing')
  await rest()
  // Three pixels up are enough to stop following.
  await scrollBy(-3)
  add('More.\n\n'.repeat(10))
  await expect.poll(distance).toBeGreaterThan(200)
  expect(pill()?.textContent).toBe('Live')

  await scrollBy(-2000)
  expect(one('[data-pinned-prompt]')?.textContent).toBe('Question 49')
  play('reply reply read reply end')
  // Four items came in, and the expected number is that of the replies among them.
  await expect.poll(() => pill()?.textContent).toMatch(/^3 /)
  await page.getByRole('button', { name: 'Jump to this message' }).click()
  await expect.element(page.getByText('Question 49').first()).toBeInViewport()
  // The button that was clicked goes away together with the pinned prompt. The focus has to land
  // on the scroller, or the keyboard would start from the top of the page.
  expect([one('[data-pinned-prompt]'), document.activeElement]).toEqual([null, scroller()])

  await userEvent.click(pill()!)
  await expect.poll(() => [distance(), pill()]).toEqual([0, null])
})

test('who is back at the bottom too soon follows a moment later; where nothing scrolls, nobody is away', async () => {
  const { world } = await open(50)
  // The wheel turns up but nothing scrolls, so the view is still at the bottom. The way down shows
  // at once, before the next picture, and goes again by itself.
  scroller().dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }))
  await Promise.resolve()
  expect(pill()).not.toBeNull()
  await expect.poll(pill).toBeNull()

  await scrollBy(-100)
  expect(pill()).not.toBeNull()
  // Now everything fits and there is no way to scroll down, so a reader who was away must count as
  // being at the bottom.
  scroller().parentElement!.parentElement!.style.height = '100000px'
  await expect.poll(() => world.settle().then(pill)).toBeNull()
})

test('who turns the wheel down at the bottom still follows when something grows between two pictures', async () => {
  await open(50)
  // These three steps run without a picture in between. When the scroll event is heard, the view
  // is 100px from the end, but through growth and not because the person went up.
  scroller().dispatchEvent(new WheelEvent('wheel', { deltaY: 100 }))
  cell('a-says49')!.style.paddingBottom = '100px'
  scroller().dispatchEvent(new Event('scroll'))
  await rest()
  expect([distance(), pill()]).toEqual([0, null])
})

test('who follows stays at the end while something gets shorter and longer again between two pictures', async () => {
  await open(50)
  const last = cell('a-says49')!
  last.style.paddingBottom = '400px'
  await rest()
  // Code becomes a drawing as the cells are measured, which is too late for this picture, and the next one is already there.
  const sizes = new ResizeObserver(() => {
    sizes.disconnect()
    last.style.paddingBottom = '0'
    // Measuring forces a layout, in which the browser clamps `scrollTop` to the shorter content.
    // Without this line the two changes of padding would melt into one and nothing would be
    // tested.
    expect(distance()).toBe(0)
    last.style.paddingBottom = '700px'
  })
  sizes.observe(last)
  await rest()
  expect([distance(), pill()]).toEqual([0, null])
})

test('content that gets shorter leaves a reader above, until they come down themselves', async () => {
  const { play, add } = await open(50)
  play('start writing')
  cell('a-says49')!.style.paddingBottom = '2000px'
  await rest()
  await scrollBy(-1000)
  // Taking the 2000px away pulls the end up to a reader who stood 1000px above it. They are at the
  // bottom without having scrolled there.
  cell('a-says49')!.style.paddingBottom = ''
  await expect.poll(() => [distance(), pill()]).toEqual([0, null])
  await rest()
  const { scrollTop } = scroller()
  add('More.\n\n'.repeat(10))
  await expect.poll(distance).toBeGreaterThan(200)
  // The same `scrollTop` as before the text came: arriving at the bottom through shrinking doesn't
  // make anybody follow.
  expect([scroller().scrollTop, pill()?.textContent]).toEqual([scrollTop, 'Live'])
  await scrollBy(1000)
  await expect.poll(pill).toBeNull()
})

test.each([
  ['think', 'A thought.\n\n'.repeat(100), 'Thinking', 'Thinking'],
  ['reply', `\`\`\`\n${'code\n'.repeat(100)}\`\`\``, /^Show all 100$/, 'Show less'],
])(
  'what one opens at the end stays under the pointer; closed again, the end is followed: %s',
  async (word, detail, opener, closer) => {
    const { item, play } = await open(20)
    item(word, { detail })
    // `place` looks into the cell of `reply1` in both cases, so a thought needs a reply after it
    // that takes it in.
    if (word === 'think') play('reply')
    await rest()
    const place = () => cell('reply1')!.querySelector('article button, pre')!.getBoundingClientRect().top
    const before = place()
    await page.getByRole('button', { name: opener }).last().click()
    await expect.poll(distance).toBeGreaterThan(1000)
    await rest()
    // Opening adds more than 1000px below the clicked place. Following the end would have carried
    // it away from under the pointer.
    expect([place(), pill()?.isConnected]).toEqual([before, true])
    await page.getByRole('button', { name: closer }).click()
    await expect.poll(() => [distance(), pill()]).toEqual([0, null])
  },
)

test('what one reads keeps its place while many cells above it come and go', async () => {
  const { play } = await open(20)
  play(`start you ${'edit '.repeat(40)} end start ${'you reply '.repeat(30)} end`)
  await rest()
  // The folded work of the first turn lies far above and isn't in the document until the view
  // comes near, so the way up is made in steps.
  while (!cell('work:turn1')) await scrollBy(-400)
  const toggle = cell('work:turn1')!.querySelector('button')!
  // Drawn, but above the view.
  await scrollBy(toggle.getBoundingClientRect().bottom + 200)
  const top = () => cell('reply3')?.getBoundingClientRect().top
  const before = top()
  for (const open of ['true', 'false']) {
    // The focus keeps this cell drawn while it is out of view. `preventScroll` stops the browser
    // from bringing it into view, which would move the very place that is measured.
    toggle.focus({ preventScroll: true })
    toggle.click()
    await rest()
    expect([toggle.ariaExpanded, top()]).toEqual([open, before])
  }
})

test('a voice that reads a reply goes on, however far one scrolls away from it', async () => {
  const answer: World['answer'] = (line) => {
    if (line === 'GET /v1/voice') return ok({ tts_available: true })
    // Never answered, so the reading can't come to an end by itself during the test.
    return line === 'POST /v1/voice/tts' ? new Promise(() => {}) : undefined
  }
  await open(60, {}, answer)
  await userEvent.click(page.getByRole('button', { name: 'Read aloud' }).last())
  const stop = page.getByRole('button', { name: 'Stop reading' })
  await expect.element(stop).toBeInTheDocument()
  ;(document.activeElement as HTMLElement).blur()
  await scrollBy(-3000)
  await expect.element(stop).toBeInTheDocument()
  // A reply close to the one being read is gone, so the list did drop the cells down there. The
  // voice alone holds its cell, as the focus was taken away before scrolling.
  expect(cell('a-says57')).toBeNull()
})

test('a turn folds when it ends, unless the person is reading above', async () => {
  const { play, handle } = await open(20)
  play('start edit reply')
  await rest()
  expect(one('[data-turn-changes]')).toBeNull()
  play('end')
  await expect
    .poll(() => [cell('edit1'), !!cell('work:turn1'), !!one('[data-turn-changes]')])
    .toEqual([null, true, true])

  play('start edit')
  await rest()
  // The element itself is kept, to tell later that the same card is still in the document and
  // wasn't folded away.
  const card = cell('edit2')
  await scrollBy(-60)
  play('end')
  await expect.poll(() => cell('work:turn2')).not.toBeNull()
  // Going back down doesn't fold the turn belatedly either.
  handle().follow()
  await rest()
  expect([card?.isConnected, distance()]).toEqual([true, 0])
})

test('the arrows go from message to message, and End leads down from wherever it means nothing else', async () => {
  await open(100)
  // One message at a time can be reached with Tab; it moves along with the focus.
  const stops = () => [...document.querySelectorAll<HTMLElement>('article[tabindex="0"]')]
  expect(stops().map(({ dataset }) => dataset.messageId)).toEqual(['a-says99'])
  stops()[0]!.focus()
  // With 200 messages and the focus on index 199: up leads to 198, Home to 0, down to 1 and End to
  // 199 again. Home and End lead to messages that aren't drawn yet, so the focus is polled for.
  for (const [key, reached] of [
    ['ArrowUp', 'a-asks99'],
    ['Home', 'a-asks0'],
    ['ArrowDown', 'a-says0'],
    ['End', 'a-says99'],
  ]) {
    await userEvent.keyboard(`{${key}}`)
    await expect.poll(focused).toBe(reached)
    await expect.element(document.activeElement as HTMLElement).toBeInViewport()
    expect(stops()).toEqual([document.activeElement])
  }
  await expect.poll(distance).toBe(0)

  await scrollBy(-3000)
  // Scrolling doesn't move the focus, and its cell stays drawn for that reason.
  expect(focused()).toBe('a-says99')
  const field = one('#root')!.appendChild(document.createElement('input'))
  field.focus()
  await userEvent.keyboard('{End}')
  expect(pill()).not.toBeNull()
  // With the field gone the focus falls back to the body, where End has no meaning of its own.
  field.remove()
  await userEvent.keyboard('{End}')
  await expect.poll(() => [distance(), pill()]).toEqual([0, null])
})

test('Tab comes to a message also from a link in one above it', async () => {
  const { item, play } = await open(0)
  play('start')
  item('reply', { detail: '<https://a.example/>' })
  play('reply end')
  await rest()
  one('[data-cell-id="reply1"] a')!.focus()
  // Past what can be done with the first one.
  await userEvent.keyboard('{Tab}{Tab}')
  expect(focused()).toBe('reply2')
})

test('a card that waits far away is fetched and takes the focus', async () => {
  const { play, handle } = await open(5)
  play(`start running ask ${'you reply '.repeat(30)}`)
  await rest()
  await expect
    .poll(() => {
      // Asked again on each try until the focus is in a card, and then left alone.
      if (!document.activeElement?.closest('[data-approval]')) handle().focusApproval('ask1')
      return document.activeElement?.closest('[data-approval]')?.getAttribute('data-approval')
    })
    .toBe('ask1')
  await expect.element(one('[data-approval]')).toBeInViewport()
})

test('who is led to a message finds it, in a conversation that is opened for it too', async () => {
  let isAway = true
  // Reading "b" is refused until `isAway` is cleared. The sought message has to outlast that, and
  // is taken from the store only when the thread has been read.
  const answer = (line: string) => (isAway && line.startsWith('GET /v1/threads/b') ? refusal(503) : undefined)
  const { switchTo } = await open(30, {}, answer)
  for (const id of ['a', 'b']) {
    seekMessage(id, `${id}-asks7`)
    switchTo(id)
    // Nothing of the other could be read so far.
    await rest()
    if (id === 'b') isAway = false
    await expect.poll(focused).toBe(`${id}-asks7`)
    // Cells above are measured after the jump. The message must still be in view when that is
    // over.
    await rest()
    await expect.element(cell(`${id}-asks7`)).toBeInViewport()
  }
})

test.each([
  ['the details of a step', 'dialog', () => page.getByRole('button', { name: 'Show details' }).click()],
  ['the menu of a step', 'menu', () => userEvent.click(cell('fail1')!.querySelector('button')!, { button: 'right' })],
] as const)('%s stay open while the agent goes on and the step leaves the view', async (_, role, show) => {
  const { play } = await open(20)
  play('start fail')
  await rest()
  await show()
  const popup = page.getByRole(role)
  await expect.element(popup).toBeVisible()
  // Thirty replies push the step far out of view while its popup is open.
  for (let at = 0; at < 30; at++) {
    play('reply')
    await frame()
  }
  play('end start reply')
  await rest()
  // `reply1` came right after the step and is no longer drawn. The step's own cell is, because the
  // focus inside a popup counts for the cell that opened it.
  expect([distance(), cell('reply1')]).toEqual([0, null])
  await expect.element(popup).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(popup).not.toBeInTheDocument()
})

test('another conversation opens at its end, whatever was going on in the one before', async () => {
  const { switchTo, world } = await open(100)
  await scrollBy(-3000)
  switchTo('b')
  await expect.poll(() => world.settle().then(() => cell('b-says99'))).not.toBeNull()
  await rest()
  // Messages that were there when a conversation opens don't count as arrived, and the reader's
  // place in the other one isn't carried over.
  expect([distance(), pill(), one('[data-arrived]')]).toEqual([0, null, null])
})

test('only the end of a conversation can be tried again or carried on', async () => {
  const stoppedAfter = new Map([['reply2', { time: '10:00', mine: false }]])
  const { play, world } = await open(0, { onRetry: () => {}, stoppedAfter })
  play('start limited reply reply end')
  const carryOn = page.getByRole('button', { name: 'Continue' })
  await expect.element(carryOn).toBeVisible()
  const retries = page.getByRole('button', { name: 'Retry' }).elements()
  // Two replies came, and the button stands under the last one alone. The failure before them
  // offers no new try, since the turn went on after it.
  expect(retries.map((button) => button.closest('[data-cell-id]')?.getAttribute('data-cell-id'))).toEqual(['reply2'])
  expect(page.getByRole('button', { name: 'Try again' }).query()).toBeNull()

  const writeOn = vi.fn()
  fill(requestComposerFocus, writeOn)
  const turn = { id: 'turn2', thread_id: 'a', status: 'in_progress' }
  world.answer = (line) => (line === 'POST /v1/threads/a/turns' ? ok({ turn }) : undefined)
  await carryOn.click()
  await expect
    .poll(() => world.fake.asked('POST /v1/threads/a/turns'))
    .toMatchObject([{ body: { prompt: 'Continue' } }])
  await expect.poll(() => writeOn.mock.calls.length).toBe(1)
  // Now the failure is the last thing, so the offers swap: trying again appears and carrying on
  // disappears.
  play('start limited end')
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  expect(carryOn.query()).toBeNull()
})

test('each message tells its first words, and its place among all', async () => {
  await open(30)
  const { ariaDescription, ariaPosInSet, ariaSetSize } = one('[data-message-id="a-asks29"]')!
  // The question of exchange 29 has 29 × 2 messages before it, so it is number 59 of 60. The
  // browser couldn't count this itself, as few of them are in the document.
  expect([ariaDescription, ariaPosInSet, ariaSetSize]).toEqual(['Question 29', '59', '60'])
})

test('a failure is said when it comes, and not again when one scrolls back to it, goes on or opens the conversation', async () => {
  const { play, switchTo } = await open(30)
  // Screen readers speak an element with the role `alert` when it is inserted. Cells are inserted
  // anew whenever one scrolls back, so the role may be there just the first time.
  const troubles = () => [...document.querySelectorAll('[data-provider-problem], [data-retry]')].map(({ role }) => role)
  play('start badKey end')
  await expect.poll(troubles).toEqual(['alert'])
  await rest()
  await scrollBy(-4000)
  expect(troubles()).toEqual([])
  await scrollBy(8000)
  expect(troubles()).toEqual([null])

  play('start badKey end')
  // The earlier failure stays silent while the new one speaks.
  await expect.poll(troubles).toEqual([null, 'alert'])
  switchTo('b')
  await rest()
  switchTo('a')
  await expect.poll(troubles).toEqual([null, null])
})

test('where no room could be made, trying again makes room, and doesn’t go on with the work', async () => {
  const { play, world } = await open(1, {}, (line) => (line.endsWith('/compact') ? ok({}) : undefined))
  play('start limited')
  // Told by hand, because the ended turn has to carry `makes_room`, whose text is sent along as
  // the reason.
  const turn = { id: 'turn1', thread_id: 'a', status: 'failed', makes_room: 'the plan' }
  world.tell('a', 'turn.completed', { turn }, { turn_id: 'turn1' })
  const again = page.getByRole('button', { name: 'Try again' })
  await again.click()
  // The list must match in length too, so a second request, such as one that starts a turn, would
  // fail here.
  await expect
    .poll(() => world.fake.asked('POST /v1/threads/a/'))
    .toMatchObject([{ path: '/v1/threads/a/compact', body: { reason: 'the plan' } }])
  play('start room end')
  await expect.poll(() => again.query()).toBeNull()
})

test('a thought opens, folds when it runs away, and stands above its reply in the end', async () => {
  const { play, add } = await open(0)
  play('start thinking')
  await expect.poll(() => cell('thinking1')).not.toBeNull()
  // Without any text there is nothing to open yet.
  expect(cell('thinking1')!.querySelector('button')).toBeNull()
  add('First.\n\n')
  await expect.poll(() => cell('thinking1')!.querySelector('button')).not.toBeNull()
  await userEvent.click(cell('thinking1')!.querySelector('button')!)

  // Once the thought is long, what came before folds under the first sentence of its last finished
  // paragraph: "Really." is left out, and the unfinished paragraph stays visible below.
  add(`${'Between.\n\n'.repeat(30)}Last whole one. Really.\n\nStill open`)
  await expect
    .poll(() => one('[data-find-section="thought"]')?.textContent)
    .toMatch(/^Last whole one\.Show detailsStill/)
  const fold = page.getByRole('button', { name: /Last whole one/ })
  await fold.click()
  await expect.element(page.getByText('First.')).toBeInTheDocument()
  await fold.click()
  await expect.poll(() => scroller().dataset.following).toBe('')

  play('reply')
  await expect.poll(() => cell('reply1')?.querySelector('button')?.ariaExpanded).toBe('false')
  // The thought's own cell is gone, and with it the button that had the focus, so the scroller
  // takes it.
  expect([cell('thinking1'), document.activeElement]).toEqual([null, scroller()])
})

test('who reads above in an open thought goes on reading when it ends and its reply begins', async () => {
  const { play, add, world } = await open(20)
  play('start read thinking')
  add('First.\n\n')
  await rest()
  await userEvent.click(cell('thinking1')!.querySelector('button')!)
  await rest()
  add(`${'Between.\n\n'.repeat(30)}Last whole one.\n\n${'- And then\n'.repeat(100)}`)
  await expect.element(page.getByRole('button', { name: /Last whole one/ })).toBeInTheDocument()
  await scrollBy(-150)
  // One line in the middle of the long list serves as the mark for the reader's place.
  const top = () => page.getByText('And then').nth(80).element().getBoundingClientRect().top
  const before = top()

  // The end of the thought is told separately, so that the place can be checked before the reply
  // takes the thought over.
  const ended = { id: 'thinking1', turn_id: 'turn1', kind: 'agent_reasoning', status: 'completed' }
  world.tell('a', 'item.completed', { item: ended }, { turn_id: 'turn1', item_id: 'thinking1' })
  await rest()
  expect(top()).toBe(before)
  play('reply')
  // Open, unlike for somebody who follows the end: folding it would take away the text being read.
  await expect.poll(() => cell('reply1')?.querySelector('button')?.ariaExpanded).toBe('true')
  // A line about the work comes in above.
  play('end')
  await rest()
  // The line hasn't moved by a pixel, although the cell around it was replaced by that of the
  // reply.
  expect([top(), cell('thinking1')]).toEqual([before, null])
})
