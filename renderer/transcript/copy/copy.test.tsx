/*
 * Checks what Ctrl+A selects in a drawn transcript and what a copy then holds, as plain text and
 * as HTML. `open` fills a conversation with questions and replies and waits for the last reply to
 * be drawn. The tests then select by key or by setting the ends themselves, and `copied` reads
 * what the copy handler has put on the clipboard.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createWorld, message } from '#renderer/foundation/state/testing/world.ts'
import { useConversation } from '#renderer/foundation/state/useConversation.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { Transcript } from '#renderer/transcript/list/Transcript.tsx'

const one = (selector: string) => document.querySelector<HTMLElement>(selector)
const selection = () => getSelection()!

const fixed = {
  ...{ shared: false, approvers: null, canAnswer: true, bandApprovalId: null, isMine: () => true, mayStop: () => true },
  ...{ agentTitle: () => null, at: () => null, stoppedAfter: new Map(), hidden: new Set<string>() },
}

/**
 * The paragraph beside the transcript would turn up in the copy if Ctrl+A took the whole page. The
 * fixed height keeps most of a long conversation undrawn.
 */
function Pane() {
  useOpened('a')
  const conversation = useConversation()
  if (!conversation?.state.hydrated) return null
  const { view, state, commands } = conversation
  return (
    <div style={{ display: 'flex', height: 440, width: 900 }}>
      <p>Sidebar</p>
      <Transcript {...fixed} rows={view.transcript} threadId={state.threadId} commands={commands} />
    </div>
  )
}

async function open(replies: string[]) {
  const world = createWorld()
  const said = replies.map((text, n) => [
    message(`asks${n}`, `Question ${n}\nand more`),
    message(`says${n}`, text, { kind: 'agent_message' }),
  ])
  world.thread('a', {}, said.flat())
  showInWindow(<Pane />, { world })
  await expect.poll(() => world.settle().then(() => one(`[data-cell-id="says${replies.length - 1}"]`))).toBeTruthy()
}

/**
 * Needs a selection, since the event starts at its anchor and bubbles up to the handler. Both
 * texts are empty if the handler sets nothing.
 */
function copied() {
  const clipboardData = new DataTransfer()
  const element = selection().anchorNode as Node
  element.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
  return { text: clipboardData.getData('text/plain'), html: clipboardData.getData('text/html') }
}

const selectAll = () => userEvent.keyboard('{Control>}a{/Control}')

test('a reply is copied as one would write it, and without our colours', async () => {
  await open([
    'So $x^2$ is:\n\n3. one **two**\n4. `three`\n\n```sh\n  npm install\nnpm test\n```\n\n| a | b |\n|---|---|\n| 1 | 2 |',
  ])
  await expect.poll(() => one('math')).toBeTruthy()
  // The key is sent to the focused element, and `selectByKey` looks from there for the message.
  one('[data-message-id="says0"]')!.focus()
  await selectAll()
  const { text, html } = copied()
  expect(text).toBe('So x^2 is:\n\n3. one two\n4. three\n\n  npm install\nnpm test\n\na\tb\n1\t2')
  expect(html.replaceAll('>\n<', '><')).toContain(
    '<ol start="3"><li>one <strong>two</strong></li><li><code>three</code></li></ol>',
  )
  expect(html).toContain('<pre>  npm install\nnpm test\n</pre>')
  expect(html).not.toMatch(/style|class|<button|<svg/)

  const [first, last] = ['li:last-child code', '[data-code-line]'].map((place) => one(place)!)
  // Starts two letters into 'three' and ends with the first line of code. The item keeps its
  // number 4 though only 'ree' of it is selected.
  selection().setBaseAndExtent(first!.firstChild!, 2, last!, last!.childNodes.length)
  expect(copied().text).toBe('4. ree\n\n  npm install')
  // As a triple click does it.
  selection().setBaseAndExtent(one('li')!.firstChild!, 0, first!.firstChild!, 0)
  expect(copied().text).toBe('one two')
})

// The numbers start at 5, so item 36 is at index 31. The end lies four letters into the last item,
// which leaves 'item' without its number.
test('of a long list, what is selected keeps its numbers', async () => {
  await open([Array.from({ length: 100 }, (_, n) => `${n + 5}. item ${n + 5}`).join('\n')])
  const items = [...document.querySelectorAll('li')]
  const select = (from: number, to: number) =>
    selection().setBaseAndExtent(items[from - 5]!.firstChild!, 0, items[to - 5]!.firstChild!, 4)
  select(36, 37)
  expect(copied().text).toBe('36. item 36\n37. item')
  select(50, 51)
  expect(copied().text).toBe('50. item 50\n51. item')
})

// The first press takes the words of the focused message. Once they are selected whole, the second
// takes the column. Both copies are made from the text of the cells, so folded code and undrawn
// replies are in them: all 100 answers, down to the last line of code.
test('Ctrl+A selects the message that has the focus, and then all of the conversation, drawn or not', async () => {
  const code = Array.from({ length: 100 }, (_, n) => `line ${n}`).join('\n')
  await open(Array.from({ length: 100 }, (_, n) => `Answer ${n}.${n === 99 ? `\n\n\`\`\`\n${code}\n\`\`\`` : ''}`))
  one('[data-message-id="says99"]')!.focus()
  await selectAll()
  expect(copied().text).toBe(`Answer 99.\n\n${code}`)
  await selectAll()
  const { text } = copied()
  expect(text).toMatch(/^Question 0\nand more\n\nAnswer 0\.\n\nQuestion 1\n/)
  expect([text.match(/Answer/g)?.length, text.endsWith(code)]).toEqual([100, true])
})
