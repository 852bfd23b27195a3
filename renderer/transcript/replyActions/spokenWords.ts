/** A reply for the ear: without code and addresses, and some sentences at a time. */
import type { MarkdownNodes } from '#renderer/content/markdown/nodes.ts'
import { renderMarkdown } from '#renderer/content/markdown/render.ts'
import { nodesText } from '#renderer/content/plainText/nodesText.ts'

/** The first is there soon, and while one is read the next is made. */
const firstLetters = 160
const mostLetters = 600

const withoutCode = (nodes: MarkdownNodes): MarkdownNodes =>
  nodes.flatMap((node): MarkdownNodes => {
    if (typeof node === 'string') return [node]
    return node.tag === 'pre' ? [] : [{ ...node, children: withoutCode(node.children) }]
  })

const address = / ?\(?\b(?:https?:\/\/|www\.)[^\s)]*[^\s).,;:!?]\)?/gi

export function spokenWords(markdown: string): string[] {
  const text = nodesText(withoutCode(renderMarkdown(markdown)))
    .replace(/^ *- /gm, '')
    .replace(address, '')
    .replaceAll('\t', ', ')
  const sentences = [...new Intl.Segmenter(undefined, { granularity: 'sentence' }).segment(text)]
  const portions: string[] = []
  let portion = ''
  const close = () => {
    if (/[\p{L}\p{N}]/u.test(portion)) portions.push(portion.trim())
    portion = ''
  }
  for (const { segment } of sentences.flatMap(({ segment }) => pieces(segment))) {
    const most = portions.length === 0 ? firstLetters : mostLetters
    if (portion && portion.length + segment.length > most) close()
    portion += segment
  }
  close()
  return portions
}

/** A list of names can be one endless sentence. */
const pieces = (sentence: string) =>
  [...sentence.matchAll(new RegExp(`[^]{1,${mostLetters}}(?=\\s|$)|[^]{1,${mostLetters}}`, 'g'))].map(([segment]) => ({
    segment,
  }))
