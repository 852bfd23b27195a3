/** What is selected on the page, as the nodes from which it was drawn: without the buttons and colours around them. */
import {
  type MarkdownElement,
  type MarkdownNode,
  type MarkdownNodes,
  markdownText,
  PLAIN_TAGS,
} from '#renderer/content/markdown/nodes.ts'
import { isInline, nodesText } from './nodesText.ts'

export const selectedText = (selection: Selection): string => nodesText(selectedNodes(selection.getRangeAt(0)))

export function selectedNodes(range: Range): MarkdownNodes {
  const { commonAncestorContainer: common } = range
  const element = common instanceof Element ? common : common.parentElement
  if (!element) return []
  // Of a formula all is taken; a part of some code is still code, and rows and items are still those of a table or list.
  const isPart = element.matches('thead, tbody, tr, [data-part]')
  const whole =
    element.closest(`pre, ${formula}`) ?? (isPart && element.parentElement?.closest('table, ul, ol, blockquote'))
  return withoutFrame(nodesOf(whole || element, range))
}

/** Who selects words in one item of a list, or in one cell, wants no more than them. */
function withoutFrame(nodes: MarkdownNodes): MarkdownNodes {
  const [only] = nodes
  if (nodes.length !== 1 || typeof only !== 'object') return nodes
  const isFrame = /^(?:li|th|td)$/.test(only.tag) || (/^[uo]l$/.test(only.tag) && only.children.length === 1)
  return isFrame ? withoutFrame(only.children) : nodes
}

const formula = '[data-math-inline], [data-math-block]'

/** Each line ends where it did, also where blanks and ends of lines count as one. */
export const linesOf = (text: string): MarkdownNode[] =>
  text.split('\n').flatMap((line, at) => (at > 0 ? [{ tag: 'br', children: ['\n'] }, line] : line))

const isTick = (node: MarkdownNode) => node === '[x] ' || node === '[ ] '

function nodesOf(node: Node, range: Range): MarkdownNode[] {
  if (!range.intersectsNode(node)) return []
  if (node instanceof Text) return wordsOf(node, range)
  if (!(node instanceof HTMLElement)) return []

  const { mathInline, mathBlock } = node.dataset
  if (mathInline !== undefined) return [{ tag: 'math', label: 'inline', children: [mathInline] }]
  if (mathBlock !== undefined) return [{ tag: 'math', label: 'block', children: [mathBlock] }]
  if (node.role === 'checkbox') return [node.ariaChecked === 'true' ? '[x] ' : '[ ] ']
  if (node.localName === 'br') return node.nextSibling?.textContent?.startsWith('\n') ? [] : linesOf('\n')

  const { display, userSelect } = getComputedStyle(node)
  if (userSelect === 'none' || display === 'none' || node.matches('.unseen')) return []
  const children = [...node.childNodes].flatMap((child) => nodesOf(child, range))
  // Of a long list, which says nothing of it.
  if (node.dataset.part !== undefined) return children
  // The browser lets a triple click end before the first word of what follows.
  if (children.every(isTick) && !node.matches('th, td')) return []

  const tag = PLAIN_TAGS.find((name) => name === node.localName) ?? (display.startsWith('inline') ? 'span' : 'div')
  const element: MarkdownElement = { tag, children }
  if (node instanceof HTMLAnchorElement && node.href) return [{ ...element, tag: 'a', href: node.href }]
  if (!(node instanceof HTMLOListElement)) return [element]
  const items = [...node.querySelectorAll('li')].filter((item) => item.closest('ol, ul') === node)
  return [{ ...element, start: node.start + items.findIndex((item) => nodesOf(item, range).length > 0) }]
}

function wordsOf(text: Text, { startContainer, startOffset, endContainer, endOffset }: Range): MarkdownNode[] {
  const from = text === startContainer ? startOffset : 0
  const words = text.data.slice(from, text === endContainer ? endOffset : undefined)
  if (!words) return []
  const parent = text.parentElement!
  const keepsLines = !parent.closest('pre') && getComputedStyle(parent).whiteSpace.startsWith('pre')
  return keepsLines ? linesOf(words) : [words]
}

/** For programs that take more than plain text. Where it is put, it looks like the words around it. */
export function nodesHtml(nodes: MarkdownNodes): string {
  const whole = document.createElement('div')
  whole.append(...nodes.map(drawPlain))
  return whole.innerHTML
}

function drawPlain(node: MarkdownNode): Node | string {
  if (typeof node === 'string') return node
  const { tag, children, href, start } = node
  const known = tag === 'a' ? tag : PLAIN_TAGS.find((name) => name === tag)
  const element = document.createElement(known ?? (isInline(node) ? 'span' : 'div'))
  if (href) element.setAttribute('href', href)
  if (start !== undefined) element.setAttribute('start', String(start))
  if (tag === 'pre') element.append(markdownText(children))
  else if (tag !== 'br') element.append(...children.map(drawPlain))
  return element
}
