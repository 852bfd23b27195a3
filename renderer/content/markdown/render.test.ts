/*
 * Renders short Markdown texts and compares the node tree, in a compact written form, with an
 * expected string: a tag, its attributes in brackets, its children in parentheses. Tables of such
 * pairs go through one helper that makes a test of each pair. Link targets, media paths, plugin
 * links and carousel slides are checked by calling their functions directly. Some tests measure
 * time, to catch input whose cost grows much faster than its length. The last two rely on blocks
 * and parts being kept from one call to the next, and so compare by identity.
 */
import { describe, expect, test } from 'vitest'
import { carouselSlides } from './dialect/carousel.ts'
import { linkLabelSuffix, parsePluginLink, safeLinkTarget } from './dialect/linkTargets.ts'
import { relativeToWorkspace, safeLocalMediaPath } from './dialect/mediaPaths.ts'
import { type MarkdownElement, markdownMediaPaths, markdownText } from './nodes.ts'
import { splitMarkdownParts } from './parts.ts'
import { renderMarkdown } from './render.ts'
import { written } from './testing.ts'

/**
 * `%j` names each test by its source as JSON, so that line feeds and backslashes stay visible in
 * the title.
 */
const check = (cases: [markdown: string, nodes: string][]) =>
  test.each(cases)('%j', (markdown, nodes) => expect(written(renderMarkdown(markdown))).toBe(nodes))

// The edges matter most here: a footnote keeps the label as written at each place (`N`, then `n`),
// an issue number beyond the exact integers of JavaScript stays text, and of three nested carousel
// fences the innermost remains a code block.
describe('blocks', () =>
  check([
    ['', ''],
    ['# a\n\n## b', 'h2(a)h2(b)'],
    ['3. a', 'ol[start=3](li(a))'],
    ['  - a\n  - b', 'ul(li(a)li(b))'],
    ['- [x] done\n- [ ] open', 'ul(li([x] done)li([ ] open))'],
    ['|a|\n|-:|\n|b|', 'table(thead(tr(th(a)))tbody(tr(td(b))))'],
    ['```C++\r\na\r\n```\r\n$x$', 'pre(code[lang=C++](a\n))p(math[label=inline](x))'],
    ['a[^N]\n\n[^n]: note', 'p(asup(N))div(p(sup(n) note))'],
    ['[a]\n\n[a]: https://a "title"', 'p(a[href=https://a/ label=a](a))'],
    ['[a](b) \\[c](www.d.org', 'p(span(a (b)) [c](a[href=http://www.d.org/ label=www.d.org](www.d.org))'],
    ['> [!tip]\n> a', 'alert[label=tip](p(a))'],
    ['> [!NOTE]  \n> a\n>\n> b', 'alert[label=note](p(a)p(b))'],
    ['> [!NOTE]a', 'blockquote(p([!NOTE]a))'],
    ['> [!NOTE] o/r#1', 'alert[label=note](p(a[href=https://github.com/o/r/issues/1 label=o/r#1](o/r#1)))'],
    ['o/r#0 o/r#01 x/o/r#1 `o/r#1` o/r#9007199254740993', 'p(o/r#0 o/r#01 x/o/r#1 code(o/r#1) o/r#9007199254740993)'],
    ['```CarouseL\na\n<!-- Slide -->\nb\n```', 'carousel(slide(p(a))slide(p(b)))'],
    [
      '`````carousel\n````carousel\n```carousel\na\n```\n````\n`````',
      'carousel(slide(carousel(slide(pre(code[lang=carousel](a\n))))))',
    ],
  ]))

// Emphasis may close between full-width punctuation and a letter such as 请, but `**a:**b` stays
// literal, as CommonMark has it. Names that HTML doesn't know, such as `<string>`, stay as words,
// while `<b>` becomes a node that holds only its source.
describe('words that look like marks', () =>
  check([
    ['    a\n\n2. b\n3. c', 'pre(code(a\n))ol[start=2](li(b)li(c))'],
    ['- a\n\n      b\n\n  2. c', 'ul(li(p(a)pre(code(b\n))ol[start=2](li(c))))'],
    ['**注意：**请 は**「重要」**で **가(나)**은', 'p(strong(注意：)请 はstrong(「重要」)で strong(가(나))은)'],
    ['**a:**b 2 * 3 * 4 _一：_二', 'p(**a:**b 2 * 3 * 4 _一：_二)'],
    ['**~~一~~**二 ***一。***二', 'p(strong(del(一))二 em(strong(一。))二)'],
    ['Promise<string> <branch>\n\n<plan>\n- *a*', 'p(Promise<string> <branch>)p(<plan>)ul(li(em(a)))'],
    [
      'List<Object> \\<b> `<x>` <https://a.org>',
      'p(List<Object> <b> code(<x>) a[href=https://a.org/ label=https://a.org](https://a.org))',
    ],
    ['a<BR/>b\n<br>\nc', 'p(abr[html=<BR/>]()b\nbr[html=<br>]()\nc)'],
    ['<br>\n*a*', 'p(br[html=<br>]()em(a))'],
    ['a <!-- b --> <b>c</b>', 'p(a span[html=<!-- b -->]() span[html=<b>]()cspan[html=</b>]())'],
  ]))

describe('where a bare address ends', () => {
  const link = (words: string, href = words) => `a[href=${href} label=${words}](${words})`
  check([
    ['打开http://a.org/b，然后', `p(打开${link('http://a.org/b')}，然后)`],
    ['“https://a.org/b”', `p(“${link('https://a.org/b')}”)`],
    ['（https://a.org/b_(c)）。', `p(（${link('https://a.org/b_(c)')}）。)`],
    ['(**https://a.org/b**)，*c*', `p((strong(${link('https://a.org/b')}))，em(c))`],
    ['[看 https://a.org/b，c', `p([看 ${link('https://a.org/b')}，c)`],
    ['www.a.org—b', `p(${link('www.a.org', 'http://www.a.org/')}—b)`],
    ['https://a.org/l’été–2', `p(${link('https://a.org/l’été–2', 'https://a.org/l%E2%80%99%C3%A9t%C3%A9%E2%80%932')})`],
    [
      '[看https://a.org，](https://b.org)',
      'p(a[href=https://b.org/ label=看https://a.org，](看https://a.org， (https://b.org/)))',
    ],
    [
      '`https://a.org，b` <https://a.org/，>',
      `p(code(https://a.org，b) ${link('https://a.org/，', 'https://a.org/%EF%BC%8C')})`,
    ],
  ])
})

describe('what a stranger may have written', () => {
  // Refused targets stay readable as text behind the words. HTML ends up in the `html` attribute
  // of a node without children, a remote picture leaves only its label, and a local one keeps its
  // path in `media`.
  check([
    ['<script>alert(1)</script>', 'p[html=<script>alert(1)</script>]()'],
    ['a <img src=x onerror=alert(1)>', 'p(a span[html=<img src=x onerror=alert(1)>]())'],
    ['[a](JAVASCRIPT:x)', 'p(span(a (JAVASCRIPT:x)))'],
    ['[a](data:text/html,x)', 'p(span(a (data:text/html,x)))'],
    ['[a](https://u:p@h)', 'p(span(a (https://u:p@h)))'],
    ['![a](https://h/a.png)', 'p([Image: a])'],
    ['![a](./b/a.png)', 'p(span[label=a media=b/a.png]([Image: a]))'],
  ])

  // Null means refused. Encoded dots and slashes count as much as plain ones, so `%2e%2e/a.png`
  // fares like `../a.png`.
  test.each([
    ['../a.png', null],
    ['%2e%2e/a.png', null],
    ['a%2Fb.png', null],
    ['.git/a.png', null],
    ['%5Csrv%5Ca.png', null],
    ['//srv/a.png', null],
    ['file:a.png', null],
    ['a.png?b', null],
    ['a.txt', null],
    ['a%20b.mp4', 'a b.mp4'],
    ['C:%5Ca%5Cb.png', 'C:/a/b.png'],
  ])('the media path %s is %s', (path, safe) => expect(safeLocalMediaPath(path)).toBe(safe))

  test('media lie inside the folder', () => {
    // `/ab/c.png` shares its first characters with `/a` but lies in another folder, so comparing
    // bare prefixes would fail here.
    expect(['/a/b.png', '/ab/c.png', 'd.png'].map((path) => relativeToWorkspace(path, '/a/'))).toEqual([
      'b.png',
      null,
      'd.png',
    ])
    // `b.png` is missing because `markdownMediaPaths` doesn't look inside links.
    expect(markdownMediaPaths(renderMarkdown('![](a.png) [![](b.png)](https://h) [c](c.mp4)'))).toEqual([
      'a.png',
      'c.mp4',
    ])
  })

  // The last one ends in a malformed escape: it has to give null, not an exception.
  test.each(['plugin://a/../b', 'plugin://a/%2e%2e', 'plugin://a//b', 'plugin://a/%5c', 'plugin://A', 'plugin://a/%'])(
    '%s leads to no plugin',
    (link) => expect(parsePluginLink(link)).toBeNull(),
  )

  test('from a depth of 32 on, all is one text', () => {
    // 40 lies above the drawing limit of 32 but below the 48 marks at which `parseMarkdown` starts
    // hiding them, so only the first limit is at work.
    const nodes = written(renderMarkdown(`${'>'.repeat(40)} *a*`))
    expect(nodes.match(/blockquote/g)).toHaveLength(32)
    expect(nodes).not.toContain('em(')
  })

  // Many of these open something that never closes. A reader that searched to the end of the text
  // from each would need time quadratic in their number.
  test.each(['- ', '> ', '1. ', '> - ', '\\(', '\\[', '$a', '$$a', '](', '<p', '<b', 'www.', 'https://a，'])(
    '%j, 5,000 times, holds nothing up',
    (mark) => {
      const began = performance.now()
      expect(markdownText(renderMarkdown(`${mark.repeat(5000)}end`))).toContain('end')
      expect(performance.now() - began).toBeLessThan(4000)
    },
  )

  // The first shape goes through 0, 2, 4 up to 10 blanks and back to 0, so nested lists end again
  // and again, which is what `consume` in `edits.ts` has to handle cheaply. The second reaches 96
  // blanks at item 48, where `parseMarkdown` begins to hide the marks.
  test.each([
    ['lists of several depths', (at: number) => 2 * (at % 6)],
    ['lists that only get deeper', (at: number) => 2 * at],
  ])('%s take no longer than a plain one', (_, blanks) => {
    const timeFor = (blanksAt: (at: number) => number) => {
      // Nothing comes twice.
      let text = `${Math.random()}\n`
      // Length ends the loop, not the number of items, so all shapes weigh the same: about 4,700
      // items without indentation, but only some 240 when each is two blanks deeper.
      for (let at = 0; text.length < 60_000; at++) text += `${' '.repeat(blanksAt(at))}- point ${at}\n`
      const began = performance.now()
      expect(markdownText(renderMarkdown(`${text}end`))).toContain('end')
      return performance.now() - began
    }
    // The better of two runs counts, so that a single pause doesn't decide the result.
    const best = (blanksAt: (at: number) => number) => Math.min(...[1, 2].map(() => timeFor(blanksAt)))
    // Measured against a flat list on the same machine, the limit doesn't depend on its speed.
    expect(best(blanks)).toBeLessThan(4 * best(() => 0))
  })

  test('a line of marks in code stays as it is', () => {
    // With 200 marks the line passes the limit of 48, and `parseMarkdown` replaces the 49th
    // without knowing that it is in code. The test fails if `showMarks` doesn't bring it back.
    const line = `${'>'.repeat(200)}\n`
    expect(markdownText(renderMarkdown(`\`\`\`\n${line}\`\`\``))).toBe(line)
  })
})

// Dollar signs that are prices, shell variables or lone `$$` in list items and table cells must
// stay text. Display math may span blank lines and splits the paragraph around it, whereas `\(`
// doesn't reach across one. A card whose id is refused falls back to HTML, and a fence with broken
// JSON to code.
describe('math and plugins', () =>
  check([
    ['$x_1$ and \\(y_1\\)', 'p(math[label=inline](x_1) and math[label=inline](y_1))'],
    ['a $$x\n\ny$$ b', 'p(a)math[label=block](x\n\ny)p(b)'],
    ['> \\[a\n> b\\]', 'blockquote(math[label=block](a\nb))'],
    ['US$ 5, $5 and $10', 'p(US$ 5, $5 and $10)'],
    ['$HOME/$USER', 'p($HOME/$USER)'],
    ['$5 USD or 6$', 'p($5 USD or 6$)'],
    ['\\$a$ `$b$`', 'p($a$ code($b$))'],
    ['\\(a\n\nb\\)', 'p((a)p(b))'],
    ['https://h/$a$', 'p(a[href=https://h/$a$ label=https://h/$a$](https://h/$a$))'],
    ['- a\n\n      echo "$a$b"', 'ul(li(p(a)pre(code(echo "$a$b"\n))))'],
    ['- ~~~\n  echo "$a$b"\n  ~~~\n  $c$', 'ul(li(pre(code(echo "$a$b"\n))math[label=inline](c)))'],
    ['![$x$](https://h) [$x$](x.png)', 'p([Image: $x$] span[label=$x$ media=x.png](math[label=inline](x) (x.png)))'],
    ['1. a ($$) – b\n2. c ($$$)', 'ol(li(a ($$) – b)li(c ($$$)))'],
    ['- [a](https://h/?b=1): $$\n- c: $$', 'ul(li(a[href=https://h/?b=1 label=a](a (https://h/?b=1)): $$)li(c: $$))'],
    ['|a|b|\n|-|-|\n|$$|c|\n|$$|d|', 'table(thead(tr(th(a)th(b)))tbody(tr(td($$)td(c))tr(td($$)td(d))))'],
    ['$$ is the process, so echo $$ and $$x^2$$', 'p($$ is the process, so echo $$ and)math[label=block](x^2)'],
    ['**a**\n$$\nbest\n\n**c**\n$$', 'p(strong(a)\n$$\nbest)p(strong(c)\n$$)'],
    ['A $$E[X](t)$$ and $$ – $$', 'p(A)math[label=block](E[X](t))p(and $$ – $$)'],
    [
      '$$| \\psi \\rangle$$ and $$dy/dx$$ *b*',
      'math[label=block](| \\psi \\rangle)p(and)math[label=block](dy/dx)p(em(b))',
    ],
    ['a: $$\nb = c\n$$ d', 'p(a:)math[label=block](b = c)p(d)'],
    ['$$\nthe sum\n- all the rest\n$$', 'math[label=block](the sum\n- all the rest)'],
    ['a <Plugin-Card id="a/b" reason=\'why\'/>', 'p(a)plugin-card[label=a/b](why)'],
    ['<plugin-card catalog_id="a"> why </plugin-card>', 'plugin-card[label=a](why)'],
    ['<plugin-card id="a..b"/>', 'p[html=<plugin-card id="a..b"/>]()'],
    ['```plugin-card\na\n\nb\nc\n```', 'plugin-card[label=a](b c)'],
    ['```plugin-card\n{"catalogId":"a"}\n```', 'plugin-card[label=a]()'],
    ['```plugin-card\n{\n```', 'pre(code[lang=plugin-card]({\n))'],
    ['[a](PLUGIN://b/c)', 'p(plugin-pill[href=plugin://b/c label=b](a))'],
  ]))

// The suffix is empty when the words already name the host. `b/C d` names only the path, so the
// host follows; `bank.org` names another host, so the whole address does.
test.each([
  ['www.a.org', 'https://a.org/', ''],
  ['a.org/b', 'https://a.org/c', ''],
  ['b/C d', 'https://www.a.org/x/b/c%20d/', 'a.org'],
  ['bank.org', 'https://a.org/', 'https://a.org/'],
  ['a@b.org', 'mailto:a@b.org?subject=c', ''],
  ['', 'https://a.org/', 'https://a.org/'],
  ['here', 'src/a.ts', 'src/a.ts'],
])('the words %j of a link to %s are followed by %j', (words, destination, suffix) =>
  expect(linkLabelSuffix(words, destination)).toBe(suffix),
)

// Letters are decoded for reading, but escapes that would change the meaning or be invisible stay:
// `%2F`, `%25`, a direction override, a zero-width space. A Cyrillic letter in a host appears as
// punycode.
test.each([
  ['docs/%C3%9Cber.md', 'docs/Über.md'],
  ['a%20b%2Fc%25.md', 'a%20b%2Fc%25.md'],
  ['https://a.org/%E6%96%87?%D1%8F', 'https://a.org/文?я'],
  ['https://a.org/%E2%80%AEgnp.%E2%80%8B', 'https://a.org/%E2%80%AEgnp.%E2%80%8B'],
  ['https://\u0430.org/', 'https://xn--80a.org/'],
  ['//b%D0%B0nk.com', '//b%D0%B0nk.com'],
  ['mailto:a@b%D0%B0nk.com', 'mailto:a@b%D0%B0nk.com'],
])('the destination %s is shown as %s', (destination, shown) =>
  expect(safeLinkTarget(destination).destination).toBe(shown),
)

test('a carousel has at most 50 slides, and code is not cut', () => {
  expect(carouselSlides('a\n<!--slide-->\n'.repeat(60))).toHaveLength(50)
  expect(carouselSlides('```\n<!--slide-->\n```')).toHaveLength(1)
  // A separator alone gives one empty slide, not an empty list.
  expect(carouselSlides('<!--slide-->')).toEqual([''])
})

test('blocks are shared between texts of one language, and nobody can change them', () => {
  const [first] = renderMarkdown('Shared.\n\nOne.')
  // The block stands second here and first above: its place in the text must not matter for
  // sharing.
  expect(renderMarkdown('Two.\n\nShared.')[1]).toBe(first)
  expect(renderMarkdown('Shared.', { locale: 'de' })[0]).not.toBe(first)
  // Pushing to a frozen array throws, which protects every text that shares the block.
  expect(() => ((first as MarkdownElement).children as string[]).push('more')).toThrow()
})

test('a text that grows keeps its earlier parts, but not one that its last line joins', () => {
  // The tail stays at offset 7, where the list begins, because a last line of just `2` may still
  // become its next item. Only `Kept.` is settled.
  const [first] = splitMarkdownParts('Kept.\n\n1. a\n\n2', true)
  const grown = splitMarkdownParts('Kept.\n\n1. a\n\n2. b', true)
  // The second call parses from offset 7 on and reuses the first part as the same object.
  expect(grown[0]).toBe(first)
  expect(grown.map(({ source }) => source)).toEqual(['Kept.', '1. a\n\n2. b'])
})
