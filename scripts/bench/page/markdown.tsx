/** Runs in a page: a long reply arrives, piece by piece, in our view or in a common one that parses all each time. */
import '#core/look/index.css'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import Markdown from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import markdownStyles from '#renderer/content/markdown/markdown.module.css'
import { stillMotion } from '#renderer/foundation/page/look/stillMotion.ts'

const item = (n: string) => `- Step ${n} reads **the offset** from \`session.probe\` and sends what is left\n`
const tableHead = '| File | What changed | Lines |\n|---|---|---|\n'
const row = (n: string) => `| \`part${n}\` | Asks the server *before* it cuts the file | ${n} |\n`

const section = (n: string) => `## Attempt ${n}

After reconnect ${n} the client trusted its own \`offset\`. Now it **asks the server first**, and cuts the file there, as
[the protocol](https://example.com/uploads) wants. Nothing is sent twice, and nothing is *left out*.

${item(`${n}a`)}${item(`${n}b`)}${item(`${n}c`)}
\`\`\`ts
export async function resume${n}(file: File, token: Token) {
  const { offset } = await session.probe(token)
  // The server keeps whole chunks only.
  return send(file.slice(offset), { from: offset, label: 'resumed' })
}
\`\`\`

${tableHead}${row(`${n}1`)}${row(`${n}2`)}${row(`${n}3`)}
`

/** 8 formulas and a diagram, or the same text as code. */
function drawing(n: string, isCode: boolean) {
  const inline = (latex: string) => (isCode ? `\`${latex}\`` : `$${latex}$`)
  const block = (latex: string) => (isCode ? `\`\`\`\n${latex}\n\`\`\`` : `$$\n${latex}\n$$`)
  return `## Estimate ${n}

The chunk ${inline(`c_{${n}} = \\frac{s}{2^{k}}`)} is sent again after ${inline(`t_{${n}} = t_0 \\cdot 2^{n}`)} seconds, at most
${inline(`n_{${n}} \\le 6`)} times. With ${inline(`p_{${n}} < 1`)} as the chance that one is lost, and ${inline(`q_{${n}} = 1 - p`)}:

${block(`E_{${n}} = \\sum_{i=1}^{n} i \\cdot p^{i-1} (1 - p) = \\frac{1 - p^{n}}{1 - p}`)}

${block(`\\sigma_{${n}} = \\sqrt{\\int_0^{1} \\left(x - \\mu\\right)^2 f(x) \\, dx}`)}

So ${inline(`E_{${n}} \\approx 1.2`)} is what one pays for it.

\`\`\`${isCode ? '' : 'mermaid'}
flowchart TD
  A${n}[Connect] --> B{Is there an offset?}
  B -->|Yes| C[Cut the file]
  B -->|No| D[Begin anew]
  C --> E[Send what is left]
  D --> E
  E --> F[Ask the server]
  F --> B
\`\`\`

`
}
const drawings = (isCode: boolean) => (n: string) =>
  Array.from({ length: 5 }, (_, at) => drawing(`${n}${at}`, isCode)).join('')

const replies = {
  drawn: { head: '', piece: drawings(false) },
  asCode: { head: '', piece: drawings(true) },
  mixed: { head: '', piece: section },
  list: { head: '', piece: item },
  table: { head: tableHead, piece: row },
  quote: { head: '', piece: (n: string) => `> Step ${n} reads the offset, and sends what is left.\n>\n` },
  code: { head: '```ts\n', piece: (n: string) => `const part${n} = await send(file.slice(offset), ${n})\n` },
}

/** No piece comes twice in a page's life: nothing is drawn from a cache. */
let pieces = 0

function write(kind: keyof typeof replies, length: number) {
  const { head, piece } = replies[kind]
  let text = head
  while (text.length < length) text += piece(String(pieces++))
  return text
}

const plugins = [remarkGfm]

const views = {
  ours: (text: string, streaming: boolean): ReactNode => (
    <MarkdownView text={text} streaming={streaming} size="reading" />
  ),
  common: (text: string): ReactNode => (
    <div className={markdownStyles.prose} data-size="reading">
      <Markdown remarkPlugins={plugins}>{text}</Markdown>
    </div>
  ),
}

function openReply() {
  const host = document.createElement('div')
  host.style.cssText = 'overflow: auto; width: 720px; height: 700px'
  document.body.replaceChildren(host)
  return { host, root: createRoot(host) }
}

/** Each step is drawn and laid out at once, and none waits for a frame: that costs the same whatever is in it. */
async function stream(view: keyof typeof views, kind: keyof typeof replies, length: number, step: number) {
  const text = write(kind, length)
  const { host, root } = openReply()
  for (let end = 0; end < text.length + step; end += step) {
    flushSync(() => root.render(views[view](text.slice(0, end), end < text.length)))
    host.getBoundingClientRect()
    // What a step has begun, such as colouring, goes on here.
    await null
  }
  await new Promise((rested) => requestIdleCallback(rested))
  root.unmount()
}

/** A reply that has got so long already. Answers what shows some more words, a frame for each. */
async function begin(kind: keyof typeof replies, length: number) {
  const text = write(kind, length + 2000)
  const { host, root } = openReply()
  async function show(end: number) {
    flushSync(() => root.render(views.ours(text.slice(0, end), true)))
    host.scrollTop = host.scrollHeight
    await new Promise(requestAnimationFrame)
  }
  for (let part = 1; part <= 100; part++) await show(Math.round((length * part) / 100))
  return async (words: number) => {
    for (let word = 1; word <= words; word++) await show(length + 5 * word)
  }
}

// Else our view would choose its own steps.
stillMotion.setState({ still: true })

Object.assign(globalThis, { stream, begin })
