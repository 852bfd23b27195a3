/** Draws nodes. Only tags of the closed set become elements, and only with the attributes that are written here. */
import {
  cloneElement,
  createElement,
  Fragment,
  isValidElement,
  type Key,
  lazy,
  memo,
  type ReactElement,
  type ReactNode,
} from 'react'
import { shallow } from 'zustand/shallow'
import { CodeBlock } from '#renderer/content/elements/CodeBlock.tsx'
import { CodeRenderBoundary } from '#renderer/content/elements/CodeRenderBoundary.tsx'
import { alertKindOf, MarkdownAlert } from '#renderer/content/elements/MarkdownAlert.tsx'
import { MarkdownCarousel } from '#renderer/content/elements/MarkdownCarousel.tsx'
import { drawMentions } from '#renderer/content/elements/mentions.tsx'
import { parseTaskItem, type TaskItem } from '#renderer/content/elements/taskItem.ts'
import { CodeFileLink, WorkspaceFileLink } from '#renderer/content/links/FileLinks.tsx'
import { PROJECT_FILE_NAMES } from '#renderer/content/links/fileNames.ts'
import { MessageLink } from '#renderer/content/links/MessageLink.tsx'
import { spanLinkTarget } from '#renderer/content/links/spanLinkTarget.ts'
import { InlineMedia } from '#renderer/content/media/InlineMedia.tsx'
import { PluginCard, PluginPill } from '#renderer/content/slots.ts'
import { CheckIcon } from '#renderer/kit/icons/icons.ts'
import { directionOf, isAddress } from './direction.ts'
import { MarkdownTable } from './MarkdownTable.tsx'
import markdownStyles from './markdown.module.css'
import {
  hasTag,
  isContent,
  type MarkdownElement,
  type MarkdownNode,
  type MarkdownNodes,
  markdownMediaPaths,
  markdownText,
} from './nodes.ts'

export interface DrawFlags {
  mentions?: boolean
  /** HTML is text, as the person has typed it. */
  showsHtml?: boolean
  mediaTurnId?: string
  mentionsTurnId?: string
  streaming?: boolean
  /** Inside a link, where nothing may be another one. */
  inLink?: boolean
}

const inLink = ({ showsHtml }: DrawFlags): DrawFlags => ({ inLink: true, showsHtml })

/** Each takes the direction of its own first word: a message may change its language from line to line. */
export const DIR_AUTO_TAGS: ReadonlySet<string> = new Set('p h1 h2 h3 h4 h5 h6 ul ol li blockquote td th'.split(' '))
/** The browser would find no word of their own in these. */
const holdsBlocks = new Set(['ul', 'ol', 'li', 'blockquote'])

const growing = new Set(['ul', 'ol', 'tbody', 'blockquote'])
/** No text may stand right inside these, not even a line feed. */
const withoutText = new Set([...growing, 'table', 'thead', 'tr'])

interface NodeViewProps extends DrawFlags {
  node: MarkdownNode
  /** Of an item that can't count those before it. */
  number?: number
}

/** Drawn again only when the node is another one. */
export const MarkdownNodeView = memo(function MarkdownNodeView({ node, number, ...flags }: NodeViewProps) {
  const drawn = renderMarkdownNode(node, undefined, flags)
  return number !== undefined && isValidElement<{ value: number }>(drawn)
    ? cloneElement(drawn, { value: number })
    : drawn
})

const groupSize = 32

const holdsCode = (node: MarkdownNode): boolean =>
  typeof node === 'object' && (node.tag === 'pre' || node.children.some(holdsCode))

interface NodeGroupProps {
  nodes: MarkdownNodes
  flags: DrawFlags
  /** So many of them are finished, although the text still arrives. */
  stable: number
  /** That of the first one. */
  number?: number
}

const NodeGroup = memo(
  ({ nodes, flags, stable, number }: NodeGroupProps) =>
    nodes.map((node, at) => (
      <MarkdownNodeView
        // biome-ignore lint/suspicious/noArrayIndexKey: they are only ever added at the end
        key={at}
        node={node}
        number={at === 0 ? number : undefined}
        {...flags}
        // Code folds, and diagrams are drawn, when all of the message is there.
        streaming={flags.streaming === true && (at >= stable || holdsCode(node))}
        // It comes when the stream ends. What shows no file needn't be drawn again for that.
        mediaTurnId={flags.mediaTurnId && markdownMediaPaths([node]).length > 0 ? flags.mediaTurnId : undefined}
      />
    )),
  (before, now) =>
    before.stable === now.stable &&
    shallow(before.flags, now.flags) &&
    before.nodes.length === now.nodes.length &&
    before.nodes.every((node, at) => node === now.nodes[at]),
)

/**
 * Items, rows or the blocks of a quote, which grow at their end. In groups, so that among thousands a new one disturbs only
 * its own. Each but the first is an element too: what has moved out of sight is neither laid out nor painted with every word.
 */
function drawGrowing(tag: string, nodes: MarkdownNodes, flags: DrawFlags, start = 1): ReactNode[] {
  const groups: ReactNode[] = []
  for (let from = 0; from < nodes.length; from += groupSize) {
    const own = nodes.slice(from, from + groupSize)
    const number = tag === 'ol' && from > 0 ? start + from : undefined
    const group = <NodeGroup key={from} nodes={own} flags={flags} stable={0} number={number} />
    if (tag === 'tbody') groups.push(<tbody key={from}>{group}</tbody>)
    else groups.push(from === 0 ? group : drawPart(tag, own, group))
  }
  return groups
}

/** Nobody hears of it: its items are those of the list. */
function drawPart(tag: string, [first]: MarkdownNodes, group: ReactElement) {
  const isLoose = hasTag(first, 'li') && first.children.some((child) => hasTag(child, 'p'))
  return (
    <div
      key={group.key}
      role="presentation"
      data-part={isLoose ? 'loose' : ''}
      data-blocks={tag === 'blockquote' ? '' : undefined}
    >
      {group}
    </div>
  )
}

const isHeading = (node: MarkdownNode | undefined) => typeof node === 'object' && /^h\d$/.test(node.tag)

/**
 * The blocks of a text, of which `stable` are finished. Each group but the first is an element too, styled like the text
 * itself: with every word, the browser then goes through a few runs instead of hundreds of blocks.
 */
export function drawBlocks(nodes: MarkdownNodes, flags: DrawFlags, stable: number, prose: object): ReactNode {
  const groups: ReactNode[] = []
  for (let from = 0; from < nodes.length; from += groupSize) {
    const own = nodes.slice(from, from + groupSize)
    const group = <NodeGroup key={from} nodes={own} flags={flags} stable={Math.min(stable - from, groupSize)} />
    const [before, first] = [nodes.slice(0, from).findLast(isContent), own.find(isContent)]
    const air = isHeading(before) ? 'after-heading' : isHeading(first) ? 'heading' : ''
    groups.push(from === 0 || !first ? group : createElement('div', { ...prose, key: from, 'data-run': air }, group))
  }
  return groups
}

const hasLongWord = (text: string) => text.length >= 1000 && /(?<!\S)\S{1000}/.test(text)

const drawAll = (nodes: MarkdownNodes, flags: DrawFlags) => nodes.map((node, at) => renderMarkdownNode(node, at, flags))

export function renderMarkdownNode(node: MarkdownNode, key: Key | undefined, flags: DrawFlags): ReactNode {
  if (typeof node === 'string') {
    const words = flags.mentions ? <Fragment key={key}>{drawMentions(node, flags.mentionsTurnId)}</Fragment> : node
    return hasLongWord(node) ? createElement('span', { key, className: markdownStyles.longWord }, words) : words
  }
  const { tag, children, label = '', href, media, html } = node
  if (html !== undefined && flags.showsHtml) return drawTypedHtml(tag, html, key, flags)
  if (html !== undefined && tag !== 'br') return null
  if (media && flags.mediaTurnId) {
    return (
      <InlineMedia key={key} turn={flags.mediaTurnId} path={media} label={label} fallback={markdownText(children)} />
    )
  }
  switch (tag) {
    case 'math':
      return drawMath(markdownText(children), label === 'block', key, flags)
    case 'alert':
      return (
        <MarkdownAlert key={key} kind={alertKindOf(label)} dir={directionOf(children)}>
          {drawAll(children, flags)}
        </MarkdownAlert>
      )
    case 'carousel': {
      const slides = children.filter((child) => hasTag(child, 'slide')).map((slide) => slide.children)
      return <MarkdownCarousel key={key} slides={slides} drawSlide={(nodes) => drawAll(nodes, flags)} />
    }
    case 'plugin-pill': {
      const hasOwnWords = !['', href].includes(markdownText(children).trim())
      return (
        <PluginPill key={key} pluginId={label}>
          {hasOwnWords ? drawAll(children, inLink(flags)) : undefined}
        </PluginPill>
      )
    }
    case 'plugin-card':
      return <PluginCard key={key} pluginId={label} reason={markdownText(children).trim() || undefined} />
    case 'pre':
      return drawCode(node, key, flags)
    default:
      return drawLink(node, key, flags) ?? drawElement(node, key, flags)
  }
}

/** What a person types between two dollar signs is more often a shell's, unless it has the signs of a formula. */
const isTypedFormula = (latex: string) => /\^|\\[a-z]{2}/i.test(latex)

/** Its source stands in until the letters of formulas are there. */
const MathElement = lazy(async () => ({
  default: await (await import('#renderer/content/math/loadMath.ts')).loadMath(),
}))

function drawMath(latex: string, block: boolean, key: Key | undefined, flags: DrawFlags) {
  if (flags.showsHtml && !block && !isTypedFormula(latex)) return renderMarkdownNode(`$${latex}$`, key, flags)
  const source = <code data-math={block ? 'block' : 'inline'}>{latex}</code>
  return (
    <CodeRenderBoundary key={key} code={latex} fallback={source}>
      <MathElement latex={latex} block={block} />
    </CodeRenderBoundary>
  )
}

function drawTypedHtml(tag: string, html: string, key: Key | undefined, flags: DrawFlags) {
  const text = renderMarkdownNode(html, key, flags)
  if (tag !== 'p') return text
  return (
    <p key={key} dir="auto" className={markdownStyles.typed}>
      {text}
    </p>
  )
}

/** Its code stands in until it is there. */
const MermaidDiagram = lazy(async () => ({
  default: (await import('#renderer/content/mermaid/MermaidDiagram.tsx')).MermaidDiagram,
}))

function drawCode(pre: MarkdownElement, key: Key | undefined, { streaming }: DrawFlags) {
  const { lang, children } = pre.children.find((child) => hasTag(child, 'code')) ?? pre
  const code = markdownText(children)
  if (lang?.toLowerCase() !== 'mermaid' || streaming) {
    return <CodeBlock key={key} code={code} lang={lang} streaming={streaming} />
  }
  return (
    <CodeRenderBoundary key={key} code={code} fallback={<CodeBlock code={code} lang="mermaid" />}>
      <MermaidDiagram code={code} />
    </CodeRenderBoundary>
  )
}

/** Null for what can't lead anywhere. */
function drawLink({ tag, children, href, label }: MarkdownElement, key: Key | undefined, flags: DrawFlags) {
  if (flags.inLink) return null
  if (tag === 'a' && href) {
    const title = label ?? markdownText(children)
    return (
      <MessageLink key={key} href={href} title={title === href ? undefined : title}>
        {drawWords(children, inLink(flags))}
      </MessageLink>
    )
  }
  if (tag === 'code') {
    const text = markdownText(children)
    return /^\w+$/.test(text) && !PROJECT_FILE_NAMES.has(text) ? null : <CodeFileLink key={key} text={text} />
  }
  const target = tag === 'span' && spanLinkTarget(children)
  if (!target) return null
  const fallback = <span>{drawWords(children, flags)}</span>
  const words = drawAll(target.label, inLink(flags))
  return <WorkspaceFileLink key={key} href={target.href} label={words} fallback={fallback} />
}

/** The words of a link. An address among them runs from left to right, wherever it stands. */
function drawWords(children: MarkdownNodes, flags: DrawFlags): ReactNode {
  const last = children.at(-1)
  const destination = typeof last === 'string' && children.length > 1 && /^ \((\S+)\)$/.exec(last)?.[1]
  if (destination) {
    return (
      <>
        {drawAll(children.slice(0, -1), flags)} (<bdi dir="ltr">{destination}</bdi>)
      </>
    )
  }
  const words = drawAll(children, flags)
  return isAddress(markdownText(children)) ? <bdi dir="ltr">{words}</bdi> : words
}

/** So many rows tell well enough how wide the columns must be. */
const longTableRows = 32

function drawElement({ tag, children, start }: MarkdownElement, key: Key | undefined, flags: DrawFlags): ReactNode {
  if (tag === 'br' || tag === 'hr') return createElement(tag, { key })
  const task = tag === 'li' && parseTaskItem(children)
  if (task) return drawTask(task, key, flags)

  const parts = withoutText.has(tag) ? children.filter(isContent) : children
  const content = growing.has(tag)
    ? drawGrowing(tag, parts, flags, start)
    : drawAll(parts, tag === 'code' ? inLink(flags) : flags)
  if (tag === 'tbody') return content
  if (tag === 'table') {
    // Each row has a line feed behind it.
    const isLong = parts.some((part) => hasTag(part, 'tbody') && part.children.length > 2 * longTableRows)
    return (
      <MarkdownTable key={key} dir={directionOf(children)} holdsColumns={isLong && flags.streaming === true}>
        {content}
      </MarkdownTable>
    )
  }
  // Its parts stand between a long one and its items.
  const role = (tag === 'ul' || tag === 'ol') && parts.length > groupSize ? 'list' : undefined
  const className = tag === 'div' ? markdownStyles.footnote : undefined
  return createElement(tag, { key, dir: dirOf(tag, children), start, role, className }, content)
}

function dirOf(tag: string, children: MarkdownNodes) {
  if (tag === 'code') return 'ltr'
  const direction = DIR_AUTO_TAGS.has(tag) ? directionOf(children) : undefined
  return direction && !holdsBlocks.has(tag) ? 'auto' : direction
}

const drawTask = ({ checked, children }: TaskItem, key: Key | undefined, flags: DrawFlags) => (
  <li
    key={key}
    dir={dirOf('li', children)}
    className={markdownStyles.taskItem}
    data-task={checked ? 'checked' : 'unchecked'}
  >
    {/* biome-ignore lint/a11y/useFocusableInteractive lint/a11y/useSemanticElements: it only tells */}
    <span
      role="checkbox"
      aria-checked={checked}
      aria-readonly
      aria-label={markdownText(children).trim() || undefined}
      className={markdownStyles.checkbox}
    >
      {checked && <CheckIcon size={10} />}
    </span>
    {drawAll(children, flags)}
  </li>
)
