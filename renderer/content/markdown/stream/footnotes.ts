/** A reference is a footnote only where its note is known. A block that is rendered alone gets stubs for those elsewhere. */
import type { Locale } from '#core/locales.ts'
import { linesOutsideCode, stripFencedCode } from '#renderer/content/markdown/lines.ts'
import type { MarkdownNodes } from '#renderer/content/markdown/nodes.ts'
import { renderCachedPart, renderMarkdown } from '#renderer/content/markdown/render.ts'
import { renderMarkdownPart } from '#renderer/content/markdown/renderPart.ts'
import { completeMarkdown } from './complete.ts'

export function definedFootnoteLabels(text: string): ReadonlySet<string> {
  if (!text.includes('[^') || !text.includes(']:')) return new Set()
  return new Set(linesOutsideCode(text).flatMap((line) => /^ {0,3}\[\^([^\]\s]+)\]:/.exec(line)?.[1] ?? []))
}

export function footnoteStubs(text: string, messageLabels: ReadonlySet<string>): string {
  if (messageLabels.size === 0 || !text.includes('[^')) return ''
  const own = definedFootnoteLabels(text)
  const used = new Set(stripFencedCode(text).match(/(?<=\[\^)[^\]\s]+(?=\])/g))
  const missing = [...used].filter((label) => messageLabels.has(label) && !own.has(label))
  return missing.map((label) => `[^${label}]: .`).join('\n\n')
}

/** The stubs are the text's context: they count, and are never shown. */
export function renderWithStubs(text: string, stubs: string, streaming: boolean, locale: Locale): MarkdownNodes {
  if (!stubs) return renderMarkdown(text, { streaming, locale })
  if (streaming) return renderMarkdownPart(completeMarkdown(text), locale, stubs)
  return renderCachedPart({ source: text, context: stubs }, locale)
}
