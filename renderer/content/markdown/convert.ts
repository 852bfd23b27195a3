/** From the parser's HTML form to our own nodes. Whatever isn't named here is dropped: no attribute gets through. */
import type { Element, RootContent } from 'hast'
import type { Locale } from '#core/locales.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { readCallout } from './dialect/callouts.ts'
import { carouselSlides } from './dialect/carousel.ts'
import { linkIssueReferences } from './dialect/issueReferences.ts'
import { linkLabelSuffix, safeLinkTarget } from './dialect/linkTargets.ts'
import { safeLocalMediaPath } from './dialect/mediaPaths.ts'
import { pluginCardNode, readPluginCardFence } from './dialect/pluginCards.ts'
import {
  hasTag,
  type MarkdownElement,
  type MarkdownNode,
  type MarkdownNodes,
  markdownText,
  PLAIN_TAGS,
} from './nodes.ts'

export interface Conversion {
  locale: Locale
  /** Null where carousels lie too deep inside each other. */
  renderSlide: ((source: string) => MarkdownNodes) | null
}

const deepest = 32
/** In these, nothing is made a link. */
const rawTags = new Set(['a', 'code', 'pre'])

/**
 * Children are converted before their parent's case is chosen, so the link, callout and fence
 * readers below work on our own nodes, not the parser's. Once set, `isRaw` holds for the whole
 * subtree: text inside a link or code never gets an issue link of its own.
 */
export function convertNode(node: RootContent, how: Conversion, depth = 0, isRaw = false): MarkdownNode {
  if (node.type === 'text') return isRaw ? node.value : linkIssueReferences(node.value)
  // Elements at depths 0 to 31 are converted. One at depth 32 shrinks to its bare text, which
  // bounds the recursion here. Nodes that are neither text nor element, such as comments, become
  // an empty string.
  if (node.type !== 'element' || depth >= deepest) return plainText(node)
  // This comes before the children are looked at: the source string goes on whole in `html`, and
  // nothing inside the element is converted.
  if (typeof node.properties['source'] === 'string') return writtenHtml(node.tagName, node.properties['source'])

  const children = node.children
    .filter((child, at) => !isBlankAfterCheckbox(child, node.children[at - 1]))
    .map((child) => convertNode(child, how, depth + 1, isRaw || rawTags.has(node.tagName)))
  switch (node.tagName) {
    case 'img':
      return image(node, how.locale)
    case 'input':
      return node.properties['checked'] === true ? '[x] ' : '[ ] '
    case 'a':
      return link(node, children)
    case 'pre':
      // A fence that `ownFence` doesn't claim gives null and stays an ordinary code block.
      return ownFence(children, how) ?? plainElement(node, children)
    case 'blockquote':
      return readCallout(children) ?? plainElement(node, children)
    default:
      return plainElement(node, children)
  }
}

function plainText(node: RootContent): string {
  if (node.type === 'text') return node.value
  return node.type === 'element' ? node.children.map(plainText).join('') : ''
}

const writtenHtml = (tagName: string, html: string): MarkdownElement =>
  tagName === 'br'
    ? { tag: 'br', html, children: ['\n'] }
    : { tag: tagName === 'div' ? 'p' : 'span', html, children: [] }

/** The text that stands for a checkbox brings its own. */
const isBlankAfterCheckbox = (node: RootContent, before: RootContent | undefined) =>
  node.type === 'text' && node.value === ' ' && before?.type === 'element' && before.tagName === 'input'

/** Pictures are never fetched from an address: that would tell its owner what was read, and when. */
function image({ properties }: Element, locale: Locale): MarkdownNode {
  const alt = String(properties['alt'] ?? '')
  const text = translate('content.image', { alt }, locale)
  const media = safeLocalMediaPath(properties['src'])
  // Without a usable local path only the words remain, and the address is dropped.
  return media ? { tag: 'span', media, label: alt, children: [text] } : text
}

function link({ properties }: Element, words: MarkdownNodes): MarkdownElement {
  const { href, destination, pluginId } = safeLinkTarget(properties['href'])
  // A plugin link returns before the suffix is worked out, so its words stand alone.
  if (href && pluginId) return { tag: 'plugin-pill', label: pluginId, href, children: words }
  const label = markdownText(words)
  // Words "setup" on a web link whose path ends in "/setup" become "setup (host)"; words that the
  // path doesn't end with get the full destination.
  const suffix = linkLabelSuffix(label, destination)
  const children = suffix ? [...words, ` (${suffix})`] : words
  if (href) return { tag: 'a', href, label, children }
  // What can't be opened as a link may still be a local media file. Failing that, the words and
  // their suffix stay as plain text.
  const media = safeLocalMediaPath(destination)
  return media ? { tag: 'span', media, label, children } : { tag: 'span', children }
}

/** Fences that hold something other than code. */
function ownFence(children: MarkdownNodes, { renderSlide }: Conversion): MarkdownElement | null {
  // The code child has been through `plainElement` already, which is where its `lang` comes from.
  const code = children.find((child) => hasTag(child, 'code'))
  const lang = code?.lang?.toLowerCase()
  // With `renderSlide` null, a carousel fence falls through to null and is shown as code.
  if (code && lang === 'carousel' && renderSlide) {
    const slides = carouselSlides(markdownText(code.children))
    return { tag: 'carousel', children: slides.map((source) => ({ tag: 'slide', children: renderSlide(source) })) }
  }
  const card = code && lang === 'plugin-card' && readPluginCardFence(markdownText(code.children))
  return card ? pluginCardNode(card) : null
}

function plainElement({ tagName, properties }: Element, children: MarkdownNodes): MarkdownElement {
  // The page has its own first heading.
  const tag = tagName === 'h1' ? 'h2' : (PLAIN_TAGS.find((plain) => plain === tagName) ?? 'div')
  const { start, className } = properties
  if (tag === 'ol' && typeof start === 'number' && Number.isSafeInteger(start)) return { tag, start, children }
  // A list with the one class "language-ts" turns into that same string and yields "ts". Two
  // classes are joined by a comma, which the pattern refuses, so no language is set.
  const lang = tag === 'code' && /^language-([\w+#.-]{1,32})$/.exec(String(className))?.[1]
  return lang ? { tag, lang, children } : { tag, children }
}
