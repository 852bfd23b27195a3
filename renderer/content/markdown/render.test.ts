import { describe, expect, test } from 'vitest'
import { carouselSlides } from './dialect/carousel.ts'
import { linkLabelSuffix, parsePluginLink } from './dialect/linkTargets.ts'
import { relativeToWorkspace, safeLocalMediaPath } from './dialect/mediaPaths.ts'
import { type MarkdownElement, markdownMediaPaths, markdownText } from './nodes.ts'
import { splitMarkdownParts } from './parts.ts'
import { renderMarkdown } from './render.ts'
import { written } from './testing.ts'

const check = (cases: [markdown: string, nodes: string][]) =>
  test.each(cases)('%j', (markdown, nodes) => expect(written(renderMarkdown(markdown))).toBe(nodes))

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

describe('what a stranger may have written', () => {
  check([
    ['<script>alert(1)</script>', ''],
    ['a <img src=x onerror=alert(1)>', 'p(a )'],
    ['[a](JAVASCRIPT:x)', 'p(span(a (JAVASCRIPT:x)))'],
    ['[a](data:text/html,x)', 'p(span(a (data:text/html,x)))'],
    ['[a](https://u:p@h)', 'p(span(a (https://u:p@h)))'],
    ['![a](https://h/a.png)', 'p([Image: a])'],
    ['![a](./b/a.png)', 'p(span[label=a media=b/a.png]([Image: a]))'],
  ])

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
    expect(['/a/b.png', '/ab/c.png', 'd.png'].map((path) => relativeToWorkspace(path, '/a/'))).toEqual([
      'b.png',
      null,
      'd.png',
    ])
    expect(markdownMediaPaths(renderMarkdown('![](a.png) [![](b.png)](https://h) [c](c.mp4)'))).toEqual([
      'a.png',
      'c.mp4',
    ])
  })

  test.each(['plugin://a/../b', 'plugin://a/%2e%2e', 'plugin://a//b', 'plugin://a/%5c', 'plugin://A', 'plugin://a/%'])(
    '%s leads to no plugin',
    (link) => expect(parsePluginLink(link)).toBeNull(),
  )

  test('from a depth of 32 on, all is one text', () => {
    const nodes = written(renderMarkdown(`${'>'.repeat(40)} *a*`))
    expect(nodes.match(/blockquote/g)).toHaveLength(32)
    expect(nodes).not.toContain('em(')
  })

  test.each(['- ', '> ', '1. ', '> - ', '\\(', '\\[', '$a', '](', '<p'])(
    '%j, 5,000 times, holds nothing up',
    (mark) => {
      const began = performance.now()
      expect(markdownText(renderMarkdown(`${mark.repeat(5000)}end`))).toContain('end')
      expect(performance.now() - began).toBeLessThan(4000)
    },
  )

  test('a line of marks in code stays as it is', () => {
    const line = `${'>'.repeat(200)}\n`
    expect(markdownText(renderMarkdown(`\`\`\`\n${line}\`\`\``))).toBe(line)
  })
})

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
    ['a <Plugin-Card id="a/b" reason=\'why\'/>', 'p(a)plugin-card[label=a/b](why)'],
    ['<plugin-card catalog_id="a"> why </plugin-card>', 'plugin-card[label=a](why)'],
    ['<plugin-card id="a..b"/>', ''],
    ['```plugin-card\na\n\nb\nc\n```', 'plugin-card[label=a](b c)'],
    ['```plugin-card\n{"catalogId":"a"}\n```', 'plugin-card[label=a]()'],
    ['```plugin-card\n{\n```', 'pre(code[lang=plugin-card]({\n))'],
    ['[a](PLUGIN://b/c)', 'p(plugin-pill[href=plugin://b/c label=b](a))'],
  ]))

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

test('a carousel has at most 50 slides, and code is not cut', () => {
  expect(carouselSlides('a\n<!--slide-->\n'.repeat(60))).toHaveLength(50)
  expect(carouselSlides('```\n<!--slide-->\n```')).toHaveLength(1)
  expect(carouselSlides('<!--slide-->')).toEqual([''])
})

test('blocks are shared between texts of one language, and nobody can change them', () => {
  const [first] = renderMarkdown('Shared.\n\nOne.')
  expect(renderMarkdown('Two.\n\nShared.')[1]).toBe(first)
  expect(renderMarkdown('Shared.', { locale: 'de' })[0]).not.toBe(first)
  expect(() => ((first as MarkdownElement).children as string[]).push('more')).toThrow()
})

test('a text that grows keeps its earlier parts, but not one that its last line joins', () => {
  const [first] = splitMarkdownParts('Kept.\n\n1. a\n\n2', true)
  const grown = splitMarkdownParts('Kept.\n\n1. a\n\n2. b', true)
  expect(grown[0]).toBe(first)
  expect(grown.map(({ source }) => source)).toEqual(['Kept.', '1. a\n\n2. b'])
})
