import { hasTag, isContent, type MarkdownElement, type MarkdownNodes } from '#renderer/content/markdown/nodes.ts'

const marker = /^\[!(note|tip|important|warning|caution)\](?:[ \t]*\r?\n|[ \t]+|$)/i

/** The alert that a quote is when it begins with a marker such as `[!NOTE]`. */
export function readCallout(quoted: MarkdownNodes): MarkdownElement | null {
  const [paragraph, ...blocks] = quoted.filter(isContent)
  if (!hasTag(paragraph, 'p')) return null
  const [first, ...others] = paragraph.children
  // Words that name an issue come wrapped, and the marker with them.
  const [opening, ...rest] = hasTag(first, 'span') && !first.media ? [...first.children, ...others] : paragraph.children
  const found = typeof opening === 'string' && marker.exec(opening)
  if (!found) return null

  const left = found.input.slice(found[0].length)
  const words = left ? [left, ...rest] : withoutFirstBreak(rest)
  const children = words.some(isContent) ? [{ ...paragraph, children: words }, ...blocks] : blocks
  return { tag: 'alert', label: found[1]?.toLowerCase(), children }
}

function withoutFirstBreak(nodes: MarkdownNodes): MarkdownNodes {
  const [first, second, ...rest] = nodes
  if (!hasTag(first, 'br')) return nodes
  const next = typeof second === 'string' ? second.replace(/^\r?\n/, '') : second
  return next ? [next, ...rest] : rest
}
