/*
 * Mounts CodeBlock in a real browser page and reads the result back through data attributes, roles
 * and focus. A few tests skip the block and call the highlighter or tokenizer directly, since the
 * drawn colours depend on them. Highlighting, the copied state and layout changes arrive late, so
 * those checks poll, whereas a check without a poll asserts what holds right after the render.
 * Some tests change state that outlives a render, such as the work pane slot, held timers and copy
 * listeners.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { HIGHLIGHT_LANGUAGES, highlightCode } from '#renderer/content/highlight/highlight.ts'
import { type Grammar, tokenize } from '#renderer/content/highlight/tokenize.ts'
import { hasWorkPane } from '#renderer/content/slots.ts'
import { ComposerContext } from '#renderer/foundation/kept/composer.ts'
import { setInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { PopoverContentPart, PopoverRoot, PopoverTrigger } from '#renderer/kit/popover/popoverParts.tsx'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { takePendingShellCommand } from '#renderer/shell/stores/shellCommand.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { CodeBlock } from './CodeBlock.tsx'

const all = (selector: string) => [...document.querySelectorAll(selector)]
/**
 * Tokens without a role get no data-role attribute, so plain text never turns up here. The text is
 * trimmed because a token may carry the blanks beside it.
 */
const roles = () => all('[data-role]').map((token) => `${token.getAttribute('data-role')} ${token.textContent?.trim()}`)

// The slot is shared by the whole module, and the terminal test fills it with true. Without this
// reset, later blocks would believe that a terminal pane exists.
afterEach(() => fill(hasWorkPane, () => false))

// The rows sit on both sides of the thresholds: 27 lines are drawn whole, 28 fold to 16, and 50
// stay whole while they stream. The header sticks from 16 lines on, but not when the block is
// folded. Empty code still draws one blank line, yet has no line count, hence undefined.
test.each([
  { lines: 0, streaming: false, drawn: 1, sticky: 0, count: undefined },
  { lines: 2, streaming: false, drawn: 2, sticky: 0, count: '2 lines' },
  { lines: 27, streaming: false, drawn: 27, sticky: 1, count: '27 lines' },
  { lines: 28, streaming: false, drawn: 16, sticky: 0, count: '28 lines' },
  { lines: 50, streaming: true, drawn: 50, sticky: 1, count: '50 lines' },
])('of $lines lines, $drawn are drawn (streaming: $streaming)', ({ lines, streaming, drawn, sticky, count }) => {
  showInWindow(<CodeBlock code={'a\n'.repeat(lines)} streaming={streaming} />)
  expect(all('[data-code-line]')).toHaveLength(drawn)
  expect(all('[data-sticky]')).toHaveLength(sticky)
  expect(all('[data-code-lines]')[0]?.textContent).toBe(count)
})

test('the footer shows all, and leaves the focus in the block', async () => {
  showInWindow(<CodeBlock code={'a\n'.repeat(40)} />)
  await userEvent.click(all('[data-code-expand-footer]')[0]!)
  expect(all('[data-code-line]')).toHaveLength(40)
  // The clicked footer is gone by now. Had the focus gone with it, the active element would be the
  // body of the page.
  expect(document.activeElement?.tagName).toBe('PRE')
  await page.getByRole('button', { name: 'Show less' }).click()
  expect(all('[data-code-line]')).toHaveLength(16)
})

test('code that grows keeps its colours; other code never gets them', async () => {
  const { show } = showInWindow(<CodeBlock lang="TS" code={'const a = 1\n'} streaming />)
  await expect.poll(roles).toEqual(['keyword const', 'keyword =', 'constant 1'])
  show(<CodeBlock lang="TS" code={'const a = 1 + b\nnext()\n'} streaming />)
  // No poll here: the three known tokens must survive the very render that brings longer code.
  // What was added is drawn plain until its own colours arrive.
  expect(roles()).toHaveLength(3)
  expect(all('code')[0]?.textContent).toBe('const a = 1 + b\nnext()\n')
  show(<CodeBlock lang="TS" code={'// other\n'} streaming />)
  // Checked at once as well, because colours that belong to other code must not show even for a
  // moment.
  expect(roles()).toEqual([])
  await expect.poll(roles).toEqual(['comment // other'])
})

// Several language names may share a grammar, so the set tests each grammar once.
test.each([...new Set<Grammar>(Object.values(HIGHLIGHT_LANGUAGES))])('%s has a grammar', async (grammar) => {
  // A diff is coloured by its line beginnings, the others by a string, which is the syntax this
  // sample counts on them to share. The empty line in the middle shows whether blank lines
  // survive.
  const code = grammar === 'diff' ? '+a\n\n-b' : 'a = "b"\n\n"c"'
  const lines = await highlightCode(code, grammar)
  // The tokens must add up to the exact code, because CodeLine measures their length to find where
  // the uncoloured rest of a line begins.
  expect(lines.map((line) => line.map(({ text }) => text).join('')).join('\n')).toBe(code)
  expect(lines.flat().some(({ role }) => role)).toBe(true)
})

test('a comment goes on through long code', async () => {
  const lines = await highlightCode(`/*\n${'if\n'.repeat(60)}*/`, 'javascript')
  // Exactly one role in the set means that none of the 60 lines of "if" was taken for a keyword or
  // left plain.
  expect(new Set(lines.flat().map(({ role }) => role))).toEqual(new Set(['comment']))
})

test('it is copied as it came, and quoted between fences that it cannot close', async () => {
  const copied = vi.fn()
  // While the copy event fires, the focus is in a text field that holds the code, so its value is
  // what was handed over.
  const note = () => copied((document.activeElement as HTMLTextAreaElement).value)
  document.addEventListener('copy', note)
  onTestFinished(() => document.removeEventListener('copy', note))
  const composer = { insert: vi.fn(), focus() {} }
  showInWindow(
    <ComposerContext value={composer}>
      <CodeBlock lang="md" code={'```\n'} />
    </ComposerContext>,
  )
  // With timers held, the button can't fall back from "Copied" before it is checked. Letting go
  // then shows that the mark does disappear.
  const letGo = holdTimers()
  await page.getByRole('button', { name: 'Copy' }).click()
  expect(copied).toHaveBeenCalledWith('```\n')
  await expect.element(page.getByRole('button', { name: 'Copied' })).toHaveFocus()
  letGo()
  await expect.poll(() => all('[data-copied]')).toEqual([])

  await userEvent.click(all('pre')[0]!, { button: 'right' })
  await page.getByRole('menuitem', { name: 'Quote' }).click()
  // The block drops the last line feed, which leaves three backticks as the text. The fence
  // therefore needs four, and the menu adds the two line feeds at the end.
  expect(composer.insert).toHaveBeenCalledWith('````md\n```\n````\n\n')
})

test('a copy keeps indents and runs of blanks', async () => {
  // A tab, doubled blanks, a blank at a line's end, an empty line and an indent: all things that a
  // selection of ordinary page text could collapse.
  const code = 'if a:\n\tb  =  1 \n\n    c()'
  let selected = ''
  // What the browser takes, which needn't be the field's value.
  document.addEventListener('copy', () => (selected = String(getSelection())), { once: true })
  showInWindow(<CodeBlock code={code} />)
  await page.getByRole('button', { name: 'Copy' }).click()
  expect(selected).toBe(code)
})

test('a copy leaves the popover open in which it is made', async () => {
  // The popover is controlled and stays open whatever happens, so a wish to close it shows only as
  // a call of this function.
  const onOpenChange = vi.fn()
  showInWindow(
    <PopoverRoot open onOpenChange={onOpenChange}>
      <PopoverTrigger>Open</PopoverTrigger>
      <PopoverContentPart aria-label="Preview">
        <CodeBlock code="a" />
      </PopoverContentPart>
    </PopoverRoot>,
  )
  holdTimers()
  await page.getByRole('button', { name: 'Copy' }).click()
  await expect.element(page.getByRole('button', { name: 'Copied' })).toHaveFocus()
  expect(onOpenChange).not.toHaveBeenCalled()
})

test('folding it from far below keeps it in view', async () => {
  showInWindow(
    <div data-scroller style={{ height: 400, overflow: 'auto' }}>
      <CodeBlock code={'a\n'.repeat(200)} />
      <div style={{ height: 5000 }} />
    </div>,
  )
  await userEvent.click(all('[data-code-expand-footer]')[0]!)
  // The block's first line is now far above the view, while the sticky header still offers "Show
  // less". The tall filler below leaves room to scroll after folding, so the browser doesn't bring
  // the block back by itself.
  all('[data-scroller]')[0]!.scrollTop = 2000
  await page.getByRole('button', { name: 'Show less' }).click()
  await expect.element(page.getByRole('button', { name: 'Copy' })).toBeInViewport()
})

test('a command can be run where a terminal would open, and hides nothing', async () => {
  // The host has a terminal, but no work pane is there yet, so the first check finds no run
  // button.
  const host = { terminal: {} } as Partial<HostApi>
  const { show } = showInWindow(<CodeBlock lang="bash" code={'$ make\u202e test\n'} />, { host })
  expect(all('code')[0]?.textContent).toBe('$ make<U+202E> test\n')
  expect(all('[data-code-run]')).toEqual([])

  fill(hasWorkPane, () => true)
  show(<CodeBlock lang="bash" code={'$ make test\n'} />)
  await page.getByRole('button', { name: 'Run in the terminal' }).click()
  // The prompt sign and the blank behind it are not part of the command.
  expect(takePendingShellCommand()).toBe('make test')
  setInterfaceLayout('knowledge')
  await expect.poll(() => all('[data-code-run]')).toEqual([])
})

test('code that has grown is coloured as if it had come at once', async () => {
  const code = `const a = "b"\n/*\n${'a\n'.repeat(100)}*/ a(\`\n${'b\n'.repeat(50)}\`)\n`
  // The cuts at 50 and 150 fall inside the long comment and the one at 250 inside the template
  // string, so each later run has to go on from an unfinished construct.
  for (const end of [50, 150, 250]) await tokenize(code.slice(0, end), 'typescript')
  const grown = await tokenize(code, 'typescript')
  // Other code comes in between, so that the comparison run isn't simply handed what the run
  // before it left behind.
  await tokenize('{}', 'json')
  expect(grown).toEqual(await tokenize(code, 'typescript'))
})
