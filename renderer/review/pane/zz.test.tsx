/*
 * Drives the review pane in a browser over invented changes to two files. The cases cover a patch
 * with CRLF line ends, the way from a pending comment to its file, a target set in one
 * conversation while another has its own file open, and a half-written comment whose file changes
 * underneath it. All of them start from show, which settles the world first and returns readers
 * that look at the page anew on each call.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { useReviewTarget } from '#renderer/foundation/state/contexts.ts'
import { queuePendingComment } from '#renderer/review/comments/pending.ts'
import { type FakeChange, worldOfChanges } from '#renderer/review/testing.ts'
import { rememberReviewScope } from '#renderer/shell/stores/review.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { Review } from './Review.tsx'

const hunk = (at: number, was: string, is: string) => `@@ -${at},3 +${at},3 @@\n before\n-${was}\n+${is}\n after`
const changes: FakeChange[] = [
  { path: 'a.ts', status: 'modified', hunks: [hunk(1, 'one', 'ONE'), hunk(40, 'two', 'TWO')] },
  { path: 'b.ts', status: 'modified', hunks: [hunk(7, 'three', 'THREE'), hunk(70, 'four', 'FOUR')] },
]
/**
 * Shares the window with the pane and points it at b.ts from outside, through the review target
 * and not through the pane's own rows. The thread goes to useOpened, so a test changes
 * conversations by rendering with another id.
 */
function Leads({ thread }: { thread: string }) {
  const { set } = useReviewTarget()
  useOpened(thread)
  return (
    <button type="button" onClick={() => set({ path: 'b.ts' })}>
      Show b.ts
    </button>
  )
}
/**
 * Both threads must be in the world before the window is shown, as the tests move between them
 * with go.
 */
async function show(files = changes, thread = '') {
  const made = worldOfChanges(files)
  for (const id of ['t', 'u']) made.world.thread(id)
  const view = (thread: string) => (
    <div style={{ height: 600, width: 700 }}>
      <Review />
      <Leads thread={thread} />
    </div>
  )
  const window = showInWindow(view(thread), { world: made.world })
  await made.world.settle()
  return {
    ...made,
    ...window,
    go: (id: string) => window.show(view(id)),
    title: () => window.element.querySelector('header strong')?.textContent,
    lines: () => [...window.element.querySelectorAll('.cm-line')].map((line) => line.textContent),
    // The cast by ! hides that the row is missing until the file is listed, so tests poll for it
    // before they click.
    row: (path: string) => window.element.querySelector<HTMLElement>(`[data-review-file-path="${path}"]`)!,
    // Polling calls the reader again until the matcher holds, so it must be given a function:
    // until(title) and not until(title()).
    until: (read: () => unknown) => expect.poll(read),
  }
}
test('crlf', async () => {
  // The lines are parted by CRLF and the last one ends in a bare CR. Two hunks of different
  // length, 4 and 3 lines a side, follow each other.
  const crlf = `@@ -1,4 +1,4 @@ f()\r\n before\r\n-one\r\n+ONE\r\n after\r\n more\r\n@@ -20,3 +20,3 @@ g()\r\n before\r\n-one\r\n+ONE\r\n after\r`
  const { until, lines, element } = await show([{ path: 'a.txt', status: 'modified', hunks: [crlf] }])
  await until(() => lines().length).toBeGreaterThan(3)
  console.log(
    JSON.stringify(lines()),
    element.querySelectorAll('.cm-added').length,
    [...element.querySelectorAll('.cm-line.cm-added, .cm-line.cm-removed')].map((e) => e.textContent),
    [...element.querySelectorAll('.cm-beside .cm-gutterElement')].map((e) => e.textContent),
  )
})
for (const cut of [false, true])
  test(`jump ${cut}`, async () => {
    rememberReviewScope('t', 'working')
    queuePendingComment(draftScope(null, 't'), { path: 'b.ts', startLine: 71, endLine: 71, snippet: 'FOUR', text: 'x' })
    const { until, title, lines, row } = await show(
      changes.map((f) => ({ ...f, cut })),
      't',
    )
    await until(() => row('a.ts')).toBeTruthy()
    // Opens the other file first, so that the later title b.ts can only come from the jump.
    await userEvent.click(row('a.ts'))
    await until(title).toBe('a.ts')
    await page.getByRole('button', { name: '1 comment' }).first().click()
    await page.getByRole('button', { name: /b.ts/ }).first().click()
    await until(title).toBe('b.ts')
    await new Promise((r) => setTimeout(r, 1000))
    console.log(
      'jump',
      cut,
      getSelection()?.anchorNode?.parentElement?.closest('.cm-line')?.textContent,
      document.activeElement?.className,
    )
  })
test('target', async () => {
  rememberReviewScope('t', 'working')
  rememberReviewScope('u', 'working')
  const { until, title, row, go, world } = await show(changes, 'u')
  await until(() => row('a.ts')).toBeTruthy()
  await userEvent.click(row('a.ts'))
  await until(title).toBe('a.ts')
  // By now u has a.ts open. The target is set while t is in view, and the title is awaited there
  // before going back to u.
  go('t')
  await world.settle()
  await page.getByRole('button', { name: 'Show b.ts' }).click()
  await until(title).toBe('b.ts')
  go('u')
  await world.settle()
  await new Promise((r) => setTimeout(r, 500))
  console.log('target: should be a.ts:', title())
})

test('begun', async () => {
  rememberReviewScope('t', 'working')
  const { until, lines, title, row, state, world } = await show(changes, 't')
  await until(() => row('a.ts')).toBeTruthy()
  await userEvent.click(row('a.ts'))
  await until(lines).toContain('ONE')
  // The keys that follow go to whatever has the focus, so the editor must have it before the
  // arrows are pressed.
  document.querySelector<HTMLElement>('.cm-content')!.focus()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Tab}{Enter}')
  await until(() => document.activeElement?.tagName).toBe('TEXTAREA')
  await userEvent.keyboard('Half')
  // From here the world answers with another patch for a.ts, ONCE in place of ONE and without the
  // second hunk, while b.ts stays as it was. The focus event stands for a return to the window,
  // and the wait for ONCE makes sure that the new patch is drawn before typing goes on.
  state.changes = [{ ...changes[0]!, hunks: [hunk(1, 'one', 'ONCE')] }, changes[1]!]
  dispatchEvent(new Event('focus'))
  await world.settle()
  await until(lines).toContain('ONCE')
  await new Promise((r) => setTimeout(r, 300))
  console.log('active', document.activeElement?.tagName)
  // Typed without another click, so the words reach the comment only if its field still has the
  // focus after the redraw. Together with the first part they make "Half a word", which must also
  // outlast the visit to b.ts.
  await userEvent.keyboard(' a word')
  await userEvent.click(row('b.ts'))
  await until(title).toBe('b.ts')
  await userEvent.click(row('a.ts'))
  await until(() => document.querySelector('textarea')?.value).toBe('Half a word')
  console.log('active', document.activeElement?.tagName)
})
