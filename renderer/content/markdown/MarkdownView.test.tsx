/*
 * Draws Markdown in a real browser and checks what a reader gets: elements, text, directions,
 * positions and accessible names. A test mounts a view with `showInWindow` and looks at the
 * document; many then call `show` to replace the view in place, which is how a growing or ending
 * stream is played. Text that streams in, and diagrams that load late, are polled for. What must
 * be there at once is checked without waiting, so turning such a check into a poll would weaken
 * it.
 */
import axe from 'axe-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { CodeRenderBoundary } from '#renderer/content/elements/CodeRenderBoundary.tsx'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { MarkdownView } from './MarkdownView.tsx'

const texts = (selector: string) => [...document.querySelectorAll(selector)].map((each) => each.textContent)

test('a hostile reply fetches nothing, runs nothing and leads nowhere', async () => {
  const reply = [
    '![far](https://evil.invalid/a.png) <img src=x onerror="alert(1)">',
    '[one](javascript:alert(1)) [two](file:///etc/passwd)',
    '```mermaid\ngraph TD\nA["<script>alert(1)</script>"]\n```',
  ]
  const { element } = showInWindow(<MarkdownView text={reply.join('\n\n')} mediaTurnId="turn" />)
  expect(element.querySelector('img, script, a, [href], [src], [onerror]')).toBeNull()
  // The HTML image leaves nothing but the space before it. Links without a safe address become
  // words with the destination behind them, in parentheses.
  expect(texts('p')).toEqual(['[Image: far] ', 'one (javascript:alert(1)) two (file:///etc/passwd)'])
  await expect.poll(() => texts('svg[role=img] tspan')).toEqual(['<script>alert(1)</script>'])
  // Checked a second time because the diagram loads late: before the poll its source may stand in,
  // after it there is an SVG, whose label must be text too.
  expect(element.querySelector('img, script, a, [href], [src], [onerror]')).toBeNull()
})

test('a stream is revealed into the same elements, and ends at once', async () => {
  const { element, show } = showInWindow(<MarkdownView text="First **wo" streaming />)
  const paragraph = element.querySelector('p')
  // Emphasis that isn't closed yet is already drawn as such, so the words don't change their look
  // when the closing signs arrive.
  expect(texts('strong')).toEqual(['wo'])

  const text = `First **words**.\n\n${'More. '.repeat(40)}`
  show(<MarkdownView text={text} streaming />)
  // The source has 16 + 2 + 240 = 258 characters. Fewer than 129 may show right after the call,
  // which proves that the text is revealed bit by bit.
  expect(element.textContent.length).toBeLessThan(text.length / 2)
  // 40 times six characters are 240, less the space at the end, which Markdown drops.
  await expect.poll(() => texts('p')[1]).toHaveLength(239)
  show(<MarkdownView text={`${text}\n\nThe end of it all.`} />)
  expect(texts('p')[2]).toBe('The end of it all.')
  // Compares identity, not content: a paragraph that was mounted anew would fail here, even with
  // the same words.
  expect(element.querySelector('p')).toBe(paragraph)
})

test('diagrams wait for the end of the message', async () => {
  const reply = '```mermaid\ngraph TD\nA-->B\n```'
  const { show } = showInWindow(<MarkdownView text={reply} streaming />)
  expect(texts('pre')).toEqual(['graph TD\nA-->B\n'])
  show(<MarkdownView text={reply} />)
  await expect.element(page.getByRole('img', { name: 'Mermaid flowchart diagram' })).toBeVisible()
  // The source, which stands in while the diagram loads, must be gone once the diagram is there.
  expect(texts('pre')).toEqual([])
})

function Drawing({ code }: { code: string }) {
  if (code === 'bad') throw new Error('no diagram')
  return <output>{code}</output>
}

test('a drawing that fails is its code, until the code is another', () => {
  // React reports errors on the console even when a boundary catches them. The spy keeps that
  // quiet, and is taken away even if the test fails.
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => complaints.mockRestore())
  const drawn = (code: string) => (
    <CodeRenderBoundary code={code} fallback={<pre>{code}</pre>}>
      <Drawing code={code} />
    </CodeRenderBoundary>
  )
  const { show } = showInWindow(drawn('bad'))
  expect(texts('pre')).toEqual(['bad'])
  // The boundary stays mounted, so it must forget its failure when `code` changes, or the fallback
  // would remain.
  show(drawn('good'))
  expect(texts('output')).toEqual(['good'])
})

test('mentions are marked outside code and links', () => {
  const text = '@dev.team a@b @-no `@code` @notes.md'
  showInWindow(<MarkdownView text={text} mentions />)
  expect(texts('p span')).toEqual(['@dev.team', '@b', '@notes.md'])
})

// With an empty line between them the items are loose and hold paragraphs, which must neither hide
// the box nor change its name.
test.each(['\n', '\n\n'])('tasks have boxes that are named by their words (%j between them)', async (gap) => {
  showInWindow(<MarkdownView text={['- [X] **all** done', '- [ ] open', '- [-] neither'].join(gap)} />)
  await expect.element(page.getByRole('checkbox', { name: 'all done', exact: true })).toBeChecked()
  await expect.element(page.getByRole('checkbox', { name: 'open' })).not.toBeChecked()
  expect(texts('li').map((text) => text?.trim())).toEqual(['all done', 'open', '[-] neither'])
})

// Code and addresses don't decide a direction: in the second case an item of nothing but code
// still runs from right to left, like its list. The five are the list and its four items. Digits
// alone, as in the last case, leave the default.
test.each([
  ['English\n\nעברית\n\n- عربي\n\n- English', 'div > p, li', ['ltr', 'rtl', 'rtl', 'ltr']],
  ['- `npm i` עברית\n- `npm i`\n- https://a.org/ עברית\n- [x] `a` עברית', 'ul, li', Array(5).fill('rtl')],
  ['`npm i` עברית\n\n> `a`\n>\n> עברית', 'div > p, blockquote', ['rtl', 'rtl']],
  ['> [!NOTE]\n> עברית\n\n|`a`|עברית|\n|-|-|\n|1|b|', 'aside, table', ['rtl', 'rtl']],
  ['1. 2\n\n|1|\n|-|\n|2|', 'li, table', ['ltr', 'ltr']],
])('%j runs in the direction of its own words', (text, selector, directions) => {
  const { element } = showInWindow(<MarkdownView text={text} />)
  expect([...element.querySelectorAll(selector)].map((each) => getComputedStyle(each).direction)).toEqual(directions)
})

test('among words from right to left, an address ends at its right', () => {
  const { element } = showInWindow(<MarkdownView text="ראו https://a.org/ [כאן](https://b.org/)" />)
  for (const address of element.querySelectorAll('bdi')) {
    const range = document.createRange()
    const { length } = address.textContent
    // The last character is a slash, which has no direction of its own. Without isolation it would
    // take that of the paragraph and jump to the left end.
    range.setStart(address.firstChild!, length - 1)
    range.setEnd(address.firstChild!, length)
    expect(range.getBoundingClientRect().right).toBeCloseTo(address.getBoundingClientRect().right)
  }
  // Also makes sure that the loop above had something to check, as it would pass without any
  // `bdi`.
  expect(texts('bdi')).toEqual(['https://a.org/', 'https://b.org/'])
})

test('HTML is text where a person wrote it, and nothing but a line break elsewhere', () => {
  const text = 'a<br>b <b>c</b> [<i>d</i>](https://e.org)\n\n<div>\n  <p>f</p>\n</div>\n\n- <hr>\n\n<!-- g -->'
  const { element, show } = showInWindow(<MarkdownView text={text} />)
  expect([texts('p'), element.querySelectorAll('br').length]).toEqual([['ab c d (https://e.org/)'], 1])
  show(<MarkdownView text={text} mentions />)
  // The tags inside the link are words too, because `inLink` passes `showsHtml` on while it drops
  // the other flags.
  expect(texts('p')).toEqual([
    'a<br>b <b>c</b> <i>d</i> (https://e.org/)',
    '<div>\n  <p>f</p>\n</div>',
    '<hr>',
    '<!-- g -->',
  ])
  expect(element.querySelector('br, b, i')).toBeNull()
})

test('what a person typed for a shell keeps its dollar signs', () => {
  // Text between two dollar signs could be taken for a formula. None here has a caret or a
  // backslash with two letters, so `drawMath` puts the dollar signs back.
  const typed = 'A=$(date) B=$A/$USER echo $HOME/$USER'
  showInWindow(<MarkdownView text={typed} mentions />)
  expect(texts('p')).toEqual([typed])
})

// Markdown would swallow parts of these: a backslash before punctuation is an escape, and
// '[ERROR]: timeout' defines a link reference, which draws nothing.
test.each([
  "sed 's/\\(foo\\)\\.c/bar/' | grep '\\[a\\]' \\\nC:\\_b\\*c\\*",
  '[ERROR]: timeout\n[WARN]: slow\nWhy does it say [ERROR]?',
])('nothing of a command or a log that a person sent goes: %j', (typed) => {
  showInWindow(<MarkdownView text={typed} mentions />)
  expect(texts('p')).toEqual([typed])
})

test('long code folds when all of the message is there, not before', async () => {
  const code = `\`\`\`\n${'a\n'.repeat(40)}\`\`\``
  const { show } = showInWindow(<MarkdownView text={code} streaming />)
  const shown = () => [texts('[data-code-line]').length, texts('p')]
  show(<MarkdownView text={`${code}\n\nNow`} streaming />)
  await expect.poll(shown).toEqual([40, ['Now']])
  show(<MarkdownView text={`${code}\n\nNow this.\n\nAnd`} streaming />)
  // The code is long finished here, yet all 40 lines must stay: `holdsCode` keeps a block
  // streaming until the whole message ends. Only then do 16 remain.
  await expect.poll(shown).toEqual([40, ['Now this.', 'And']])
  show(<MarkdownView text={`${code}\n\nNow this.\n\nAnd`} />)
  expect(shown()).toEqual([16, ['Now this.', 'And']])
})

test('a carousel turns by keys and dots, and stays within its slides', async () => {
  const carousel = (...slides: string[]) => `\`\`\`carousel\n${slides.join('\n<!-- slide -->\n')}\n\`\`\``
  const shown = () => texts('[data-carousel-slide], [data-carousel-count]')
  const { show } = showInWindow(<MarkdownView text={carousel('a', 'b', 'c')} />)
  await expect.element(page.getByRole('button', { name: 'Previous slide' })).toBeDisabled()

  await page.getByRole('button', { name: 'Go to slide 2 of 3' }).click()
  expect(shown()).toEqual(['b', '2 / 3'])
  // End leads to the third slide, and the arrow after it must not go beyond. With two slides left,
  // the place then falls back from 3 to 2.
  await userEvent.keyboard('{Home}{End}{ArrowRight}')
  expect(shown()).toEqual(['c', '3 / 3'])
  show(<MarkdownView text={carousel('a', 'b')} />)
  expect(shown()).toEqual(['b', '2 / 2'])
})

test('the columns of a long table stand still while it arrives, and fit all its rows at the end', async () => {
  // Columns are held only above 32 rows. These 40 count as 80 children with their line feeds,
  // which is more than 64.
  const table = `| File | Change |\n|-|-|\n${'| `a` | Asks the server first |\n'.repeat(40)}`
  const longer = `${table}| \`${'wide'.repeat(12)}\` | Last |\n`
  const edge = (cell: string) => Math.round(document.querySelector(cell)!.getBoundingClientRect().left)
  const edges = () => [edge('th + th'), edge('tbody tr:last-child td + td')]

  const { show } = showInWindow(<MarkdownView text={table} />)
  const before = edges()
  // The widths are measured when streaming sets in, so this must come before the wide row, or that
  // row would be part of what is held.
  show(<MarkdownView text={table} streaming />)
  show(<MarkdownView text={longer} streaming />)
  await expect.element(page.getByRole('cell', { name: 'Last' })).toBeInTheDocument()
  expect(edges()).toEqual(before)
  show(<MarkdownView text={longer} />)
  expect(edge('th + th')).toBeGreaterThan(before[0]!)
})

// Groups hold 32 items, so 100 of them make four, with seams after 32, 64 and 96. Those from 950
// run to 1049 and so pass from three digits to four.
test.each(['- a\n', '- a\n\n', '950. a\n', '950. a\n\n', '> a\n>\n'])(
  'a list or quote of %j has the same air from its beginning to its end, and counts on',
  (item) => {
    const view = (streaming: boolean) => <MarkdownView text={item.repeat(100)} size="reading" streaming={streaming} />
    const { element, show } = showInWindow(view(true))
    const range = document.createRange()
    const places = () =>
      [...element.querySelectorAll('li, blockquote p')].map((each) => {
        // Measures the words rather than the item's box, since a loose item has its words in a
        // paragraph with margins of its own.
        range.selectNodeContents(each.querySelector('p') ?? each)
        return range.getBoundingClientRect()
      })
    const lastEdges = new Set(
      places()
        .map(({ left }) => Math.round(left))
        .slice(-4),
    )
    expect(lastEdges.size, 'numbers of four digits take more room').toBe(1)
    show(view(false))
    const tops = places().map(({ top }) => top)
    const gaps = tops.slice(1).map((top, at) => Math.round(10 * (top - tops[at]!)))
    expect(gaps).toEqual(Array(99).fill(gaps[0]))
  },
)

test('a long list is one list for whoever hears it', async () => {
  // Both lists exceed one group, so elements stand between list and items. Those must not break
  // the list for assistive technology.
  const text = `${'- a\n'.repeat(100)}\n${'1. a\n'.repeat(100)}`
  const { element } = showInWindow(<MarkdownView text={text} size="reading" />)
  const { violations } = await axe.run(element)
  expect(violations.map(({ id }) => id)).toEqual([])
})

test('a long text has the same air between its blocks from its beginning to its end', () => {
  const text = Array.from({ length: 70 }, (_, at) => `## Step ${at}\n\nFirst.\n\nSecond.`).join('\n\n')
  const { element } = showInWindow(<MarkdownView text={text} size="reading" />)
  const boxes = [...element.querySelectorAll('h3, h2, p')].map((block) => block.getBoundingClientRect())
  const gaps = boxes.slice(1).map(({ top }, at) => top - boxes[at]!.bottom)
  expect(gaps).toHaveLength(209)
  // 70 steps of three blocks have 209 gaps, of three kinds in turn: heading to first, first to
  // second, second to the next heading. Each must equal the earliest of its kind, also where a new
  // group begins.
  expect(gaps).toEqual(gaps.map((_, at) => gaps[at % 3]))
})
