/*
 * Draws the whole review in a real browser against a made-up world and drives it by keys and
 * clicks, as a person would. Most of the tests start with show(), which mounts the review beside a
 * button that leads to a file and returns functions that read the page afresh. To change the
 * files, a test replaces state.changes and then usually sends the window a focus event, upon which
 * the review asks again. What takes time is polled with until. Scopes and comments are kept
 * outside the component by conversation, so tests that depend on them use an id of their own.
 */
import { Activity } from 'react'
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { hasWorkPane } from '#renderer/content/slots.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { useReviewTarget } from '#renderer/foundation/state/contexts.ts'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { pendingComments, queuePendingComment } from '#renderer/review/comments/pending.ts'
import { type FakeChange, worldOfChanges } from '#renderer/review/testing.ts'
import { rememberReviewScope } from '#renderer/shell/stores/review.ts'
import { WorkPaneStore } from '#renderer/shell/stores/workPane.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { Review } from './Review.tsx'

const hunk = (at: number, was: string, is: string) => `@@ -${at},3 +${at},3 @@\n before\n-${was}\n+${is}\n after`

/**
 * Two changes in the first file and one in the second, so that a step can stay within a file or
 * leave it.
 */
const changes: FakeChange[] = [
  { path: 'a.ts', status: 'modified', hunks: [hunk(1, 'one', 'ONE'), hunk(40, 'two', 'TWO')] },
  { path: 'b.ts', status: 'modified', hunks: [hunk(7, 'three', 'THREE')] },
]

/** What opens the review from elsewhere. */
function Leads({ thread }: { thread: string }) {
  // The target is shared through context, so this has to be drawn in the same window as the review
  // that it leads.
  const { set } = useReviewTarget()
  useOpened(thread)
  return (
    <button type="button" onClick={() => set({ path: 'a.ts' })}>
      Show a.ts
    </button>
  )
}

/** `thread`: the conversation that is open. */
async function show(files = changes, thread = '') {
  const made = worldOfChanges(files)
  // A named conversation gets a second one called other beside it, so that goTo has somewhere to
  // go. Without a name neither is made.
  for (const id of thread ? [thread, 'other'] : []) made.world.thread(id)
  const view = (thread: string) => (
    <div style={{ height: 600, width: 700 }}>
      <Review />
      <Leads thread={thread} />
    </div>
  )
  const window = showInWindow(view(thread), { world: made.world })
  // Waits for the answers to the first requests, so that a test starts from a review that has
  // asked already.
  await made.world.settle()
  return {
    ...made,
    ...window,
    // Draws the same tree with another conversation, so the review stays mounted and has to change
    // over by itself.
    goTo: (thread: string) => window.show(view(thread)),
    /** The file that is open. */
    title: () => window.element.querySelector('header strong')?.textContent,
    // The editor draws only the lines near the visible part, so a line missing here may still be
    // in the file.
    lines: () => [...window.element.querySelectorAll('.cm-line')].map((line) => line.textContent),
    // A row out of sight may not be drawn, and then this is null in spite of its type.
    row: (path: string) => window.element.querySelector<HTMLElement>(`[data-review-file-path="${path}"]`)!,
    until: (read: () => unknown) => expect.poll(read),
  }
}

test('the brackets go from change to change and on to the next file, and the cursor goes along', async () => {
  const { until, title, lines, row, element } = await show()
  // Read from the browser's own selection, which shows where the cursor really is and not where
  // the review believes it to be.
  const cursorLine = () => {
    const selection = getSelection()
    return selection?.anchorNode?.parentElement?.closest('.cm-line')?.textContent ?? null
  }
  const where = () => element.querySelector('header')?.textContent?.match(/Change \d of \d/)?.[0]
  await until(where).toBe('Change 1 of 2')
  await until(lines).toContain('ONE')
  // The focus is in the list of files here, so the brackets have to work from outside the lines
  // too.
  row('a.ts').focus()
  await userEvent.keyboard(']')
  await until(where).toBe('Change 2 of 2')
  // The cursor goes to the start of the hunk, which is the unchanged line above the change.
  await until(cursorLine).toBe('before')
  await userEvent.keyboard(']')
  // The second change was the last in a.ts, so one more step opens the next file.
  await until(title).toBe('b.ts')
  await until(() => document.activeElement?.getAttribute('aria-label')).toBe('Changes in b.ts')
  // Back, one comes to the end of the file before.
  await userEvent.keyboard('[[')
  await until(title).toBe('a.ts')
  await until(where).toBe('Change 2 of 2')
})

test('Tab leaves the lines for the button that comments on the one with the cursor, and back', async () => {
  // Set before the review is drawn, because a conversation may otherwise start with the changes of
  // its session.
  rememberReviewScope('t', 'working')
  const { until, lines, element } = await show(changes, 't')
  await until(lines).toContain('ONE')
  const editor = document.querySelector<HTMLElement>('.cm-content')!
  editor.focus()
  // What is said to a screen reader is taken away after a moment.
  const letGo = holdTimers()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  expect(document.querySelector('.cm-announced')?.textContent).toBe('Line 2, added')
  letGo()
  await userEvent.keyboard('{Tab}')
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Comment on line 2')
  await userEvent.keyboard('{Enter}')
  await until(() => document.activeElement?.tagName).toBe('TEXTAREA')
  // Types one bracket into the text, which must stay a letter there and not jump to another
  // change. Control and Enter then file the comment.
  await userEvent.keyboard('Why[[?{Control>}{Enter}{/Control}')
  expect(pendingComments(draftScope(null, 't')).getState().comments).toMatchObject([
    { path: 'a.ts', startLine: 2, endLine: 2, snippet: 'ONE', text: 'Why[?' },
  ])
  // Checked without polling: the focus must be back in the lines as soon as the comment is filed.
  expect(document.activeElement).toBe(editor)
  await until(() => element.querySelector('[data-comment="pending"]')).toBeTruthy()
})

test('one goes on at the line on which one has commented, wherever the cursor was', async () => {
  rememberReviewScope('hovered', 'working')
  const { until, lines } = await show(changes, 'hovered')
  await until(lines).toContain('TWO')
  await page.getByText('TWO', { exact: true }).hover()
  await page.getByRole('button', { name: 'Comment on line 41' }).click()
  await until(() => document.activeElement?.tagName).toBe('TEXTAREA')
  await userEvent.keyboard('Why?{Control>}{Enter}{/Control}')
  await until(() => getSelection()?.anchorNode?.parentElement?.closest('.cm-line')?.textContent).toBe('TWO')
})

test('undoing in the lines takes back nothing that was written elsewhere', async () => {
  const { until, lines } = await show()
  await until(lines).toContain('ONE')
  // The field lies outside the review but in the same document, where the browser's own undo could
  // reach it from the lines.
  const field = document.body.appendChild(document.createElement('textarea'))
  onTestFinished(() => field.remove())
  field.focus()
  await userEvent.keyboard('Words')
  document.querySelector<HTMLElement>('.cm-content')!.focus()
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(field.value).toBe('Words')
  field.focus()
  await userEvent.keyboard('{Control>}z{/Control}')
  // Undoing in the field itself still works, so the check before didn't pass merely because there
  // was nothing to undo.
  expect(field.value).toBe('')
})

test('a comment that was begun waits where it was left, while the file changes and others are looked at', async () => {
  rememberReviewScope('begun', 'working')
  const { until, title, lines, row, state, world } = await show(changes, 'begun')
  // Looked up anew at each call, as the field goes away and comes back in the course of the test.
  const field = () => document.querySelector('textarea')
  await until(lines).toContain('ONE')
  document.querySelector<HTMLElement>('.cm-content')!.focus()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Tab}{Enter}')
  await until(() => document.activeElement).toBe(field())
  await userEvent.keyboard('Half')
  // The file changes on the very line that the comment is about, while the comment is being
  // written.
  state.changes = [{ ...changes[0]!, hunks: [hunk(1, 'one', 'ONCE')] }, changes[1]!]
  dispatchEvent(new Event('focus'))
  await world.settle()
  await until(lines).toContain('ONCE')
  // The new content must not take the focus away, or the words typed next would be lost.
  await until(() => document.activeElement).toBe(field())
  await userEvent.keyboard(' a word')
  await userEvent.click(row('b.ts'))
  await until(title).toBe('b.ts')
  // The field goes with the file it belongs to, so its text has to be kept outside of it.
  expect(field()).toBeNull()
  await userEvent.click(row('a.ts'))
  await until(() => field()?.value).toBe('Half a word')
  // Opening the file again brings the text back but leaves the focus alone, since the person only
  // went to look at the file.
  expect(document.activeElement).not.toBe(field())
  field()!.focus()
  await userEvent.keyboard('{Escape}')
  await until(field).toBeNull()
  // Escape throws the comment away at once, and the offer to undo brings back the whole text.
  await page.getByRole('button', { name: /^Undo/ }).click()
  await until(() => field()?.value).toBe('Half a word')
})

test('whoever scrolls away from a comment writes on in it, and is taken back', async () => {
  rememberReviewScope('away', 'working')
  const long = Array.from({ length: 1000 }, (_, at) => `+line ${at}`).join('\n')
  const { until, lines } = await show(
    [{ path: 'a.ts', status: 'added', hunks: [`@@ -0,0 +1,1000 @@\n${long}`] }],
    'away',
  )
  await until(lines).toContain('line 0')
  document.querySelector<HTMLElement>('.cm-content')!.focus()
  await userEvent.keyboard('{ArrowDown}{Tab}{Enter}')
  await until(() => document.activeElement?.tagName).toBe('TEXTAREA')
  await userEvent.keyboard('Half')
  document.querySelector('.cm-scroller')!.scrollTop = 10_000
  // Waits until the beginning is really no longer drawn; before that, typing would prove nothing.
  await until(lines).not.toContain('line 0')
  // The line of the comment isn't drawn now, yet the keys must still reach the field and bring the
  // view back to it.
  await userEvent.keyboard(' a word')
  await until(lines).toContain('line 0')
  await userEvent.keyboard(' more')
  const field = document.querySelector('textarea')!
  // Looks at the text and the place together: nothing was lost on the way, and the field is inside
  // the lines again.
  expect([field.value, field.closest('.cm-content') !== null]).toEqual(['Half a word more', true])
})

test('a comment leads to its line, in a file that is only read then', async () => {
  rememberReviewScope('leads', 'working')
  const comment = { path: 'b.ts', startLine: 71, endLine: 71, snippet: 'FOUR', text: 'Why?' }
  queuePendingComment(draftScope(null, 'leads'), comment)
  const cut = [changes[0]!, { ...changes[1]!, hunks: [hunk(7, 'three', 'THREE'), hunk(70, 'four', 'FOUR')], cut: true }]
  const { until, title } = await show(cut, 'leads')
  // Starting at a.ts makes sure that b.ts hasn't been opened before the comment leads there.
  await until(title).toBe('a.ts')
  await page.getByRole('button', { name: '1 comment to send' }).click()
  await page.getByRole('button', { name: /^Go to .*b\.ts/ }).click()
  await until(() => getSelection()?.anchorNode?.parentElement?.closest('.cm-line')?.textContent).toBe('FOUR')
})

test('a comment on what was committed since leads to the changes of the branch', async () => {
  rememberReviewScope('committed', 'working')
  const { path } = changes[1]!
  queuePendingComment(draftScope(null, 'committed'), { path, startLine: 8, endLine: 8, snippet: 'THREE', text: 'Why?' })
  // The working changes hold a.ts alone, so the file of the comment can't be found in the scope
  // that is shown.
  const { until, title, world, state } = await show([changes[0]!], 'committed')
  // The answer from before is kept, as the new one only swaps the changes and leaves the answering
  // to it.
  const { answer } = world
  world.answer = (line, request) => {
    // Only there does git still tell of it.
    state.changes = line.includes('base=main') ? changes : [changes[0]!]
    return answer?.(line, request)
  }
  await until(title).toBe('a.ts')
  await page.getByRole('button', { name: '1 comment to send' }).click()
  await page.getByRole('button', { name: /^Go to .*b\.ts/ }).click()
  await until(() => getSelection()?.anchorNode?.parentElement?.closest('.cm-line')?.textContent).toBe('THREE')
})

test('a comment on what is no change any more leads to the file itself', async () => {
  // Tells the review that there is a work pane to open a file in. The slot is shared, so it is set
  // back when the test ends.
  fill(hasWorkPane, () => true)
  onTestFinished(() => fill(hasWorkPane, () => false))
  rememberReviewScope('merged', 'branch')
  // This path is in none of the changes, which leaves no scope to switch to.
  const comment = { path: 'merged.ts', startLine: 8, endLine: 8, snippet: 'FIVE', text: 'Why?' }
  queuePendingComment(draftScope(null, 'merged'), comment)
  const { until, title } = await show(changes, 'merged')
  await until(title).toBe('a.ts')
  await page.getByRole('button', { name: '1 comment to send' }).click()
  await page.getByRole('button', { name: /^Go to .*merged\.ts/ }).click()
  // The file opens in the editor of the work pane, at the line of the comment.
  await until(WorkPaneStore.getState).toMatchObject({ editorPath: 'merged.ts', editorLine: 8 })
})

test('lines with carriage returns are lines like all others', async () => {
  // The line ends in the hunk headers are changed as well, so reading those has to cope with them
  // too.
  const returns = [hunk(1, 'one', 'ONE'), hunk(40, 'two', 'TWO')].map((text) => text.replaceAll('\n', '\r\n'))
  const { until, lines, element } = await show([{ path: 'a.txt', status: 'modified', hunks: returns }])
  const marked = () => [...element.querySelectorAll('[data-diff]')].map((line) => line.textContent?.trim())
  await until(marked).toEqual(['one', 'ONE', 'two', 'TWO'])
  // Two hunks of four drawn lines each: before, the old line, the new line and after. A carriage
  // return taken for a break of its own would make more.
  expect(lines()).toHaveLength(8)
})

test('lines that differ only in how they end don’t look the same', async () => {
  // Both sides read the same and differ only in the carriage return at the end of the new one.
  const hunks = ['@@ -1,1 +1,1 @@\n-one\n+one\r']
  const { until, element } = await show([{ path: 'a.txt', status: 'modified', hunks }])
  // Goes from the drawn mark up to its line, to show that it stands on the added side.
  const marked = () => element.querySelector('.cm-return')?.closest('[data-diff]')?.getAttribute('data-diff')
  await until(marked).toBe('added')
})

test('a file that came without its patch is read when it is opened, and its mark holds until its content changes', async () => {
  const cut = changes.map((file) => ({ ...file, cut: true }))
  const { until, lines, asked, row, state, world, element } = await show(cut)
  const reads = () => asked.filter((line) => line.startsWith('GET /v1/diff'))
  await until(lines).toContain('ONE')
  // Only the open file has been read; b.ts is in the list, but its patch waits until somebody
  // opens it.
  expect(reads()).toHaveLength(1)
  expect(element.textContent).not.toContain('too long')

  const mark = page.getByRole('checkbox', { name: 'Viewed: a.ts' })
  await mark.click()
  await expect.element(mark).toBeChecked()
  // The same file, and this time its patch came along.
  state.changes = changes
  dispatchEvent(new Event('focus'))
  await world.settle()
  await userEvent.click(row('b.ts'))
  await until(lines).toContain('THREE')
  // The mark hangs on the content. That the patch is there now and was missing before must not
  // count as a change.
  await expect.element(mark).toBeChecked()

  // Now the content itself is different, and a mark that was made for the old one no longer holds.
  state.changes = changes.map((file) => ({ ...file, hunks: [hunk(1, 'one', 'something else')] }))
  dispatchEvent(new Event('focus'))
  await world.settle()
  await expect.element(mark).not.toBeChecked()
})

test('of many files only those in sight are drawn, and the arrow keys reach the last', async () => {
  const many = Array.from({ length: 300 }, (_, at) => ({ ...changes[1]!, path: `file${at}.ts` }))
  const { until, title, element, row } = await show(many)
  await until(title).toBe('file0.ts')
  // A loose bound: it leaves room for the rows in sight and some around them, but fails if all 300
  // are drawn.
  expect(element.querySelectorAll('[data-review-file]').length).toBeLessThan(40)
  row('file0.ts').focus()
  // Up from the first row goes round to the last, which wasn't drawn until then and has to be
  // before it can take the focus.
  await userEvent.keyboard('{ArrowUp}')
  await until(title).toBe('file299.ts')
  await until(() => (document.activeElement as HTMLElement).dataset.reviewFilePath).toBe('file299.ts')
  // Positions count from 1, so file299 is number 300. A screen reader hears the true place
  // although few rows exist.
  expect(document.activeElement?.closest('li')?.getAttribute('aria-posinset')).toBe('300')
})

test('when the open file is changed no more, the focus goes on to the next', async () => {
  const { until, title, row, state, world } = await show()
  // The click puts the focus on the row that is about to vanish.
  await userEvent.click(row('a.ts'))
  await until(title).toBe('a.ts')
  state.changes = changes.slice(1)
  dispatchEvent(new Event('focus'))
  await world.settle()
  await until(title).toBe('b.ts')
  // Without this step the browser would drop the focus to the body, and the arrow keys would no
  // longer work in the list.
  await until(() => document.activeElement).toBe(row('b.ts'))
})

test('what leads one conversation to a file leaves the others at theirs', async () => {
  for (const id of ['led', 'other']) rememberReviewScope(id, 'working')
  const { until, title, row, goTo } = await show(changes, 'led')
  await until(title).toBe('a.ts')
  await userEvent.click(row('b.ts'))
  await until(title).toBe('b.ts')
  goTo('other')
  await until(title).toBe('a.ts')
  // The other conversation shows a.ts already, so nothing moves here. What counts is that the
  // first is still at b.ts afterwards.
  await page.getByRole('button', { name: 'Show a.ts' }).click()
  goTo('led')
  await until(title).toBe('b.ts')
})

test('what has happened to the files while it was out of sight is there when it comes back', async () => {
  const { world, state } = worldOfChanges([changes[0]!])
  // Activity keeps the state and the DOM of what is hidden but takes its effects down, and runs
  // them again when it is shown.
  const view = (mode: 'visible' | 'hidden') => (
    <Activity mode={mode}>
      <Review />
    </Activity>
  )
  const { element, show } = showInWindow(view('visible'), { world })
  const lines = () => element.querySelector('.cm-content')?.textContent
  await expect.poll(lines).toContain('ONE')
  show(view('hidden'))
  // No focus event follows, so only coming back into sight can make the review ask again.
  state.changes = [{ ...changes[0]!, hunks: [hunk(1, 'one', 'ONCE')] }]
  show(view('visible'))
  await expect.poll(lines).toContain('ONCE')
})

test('it comes back with its scope and its file, unless somebody leads elsewhere', async () => {
  const { until, title, row, element } = await show()
  await until(title).toBe('a.ts')
  await userEvent.click(row('b.ts'))
  await until(title).toBe('b.ts')
  await page.getByRole('button', { name: 'Branch', exact: true }).click()
  // Takes the first window off the page, so that the searches by role below find the buttons of
  // the second one.
  element.remove()
  const again = await show()
  await until(again.title).toBe('b.ts')
  expect(again.element.querySelector('[data-review-scope="branch"]')?.getAttribute('aria-pressed')).toBe('true')
  // A new lead outweighs the file that was remembered.
  await page.getByRole('button', { name: 'Show a.ts' }).click()
  await until(again.title).toBe('a.ts')
})
