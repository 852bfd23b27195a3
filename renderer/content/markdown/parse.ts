/** The parser: CommonMark with tables, strikethrough, task items, footnotes and bare addresses. */
import type { Element, ElementContent, RootContent } from 'hast'
import type { FootnoteDefinition, FootnoteReference, Html, Nodes, Root } from 'mdast'
import { type Extension, fromMarkdown } from 'mdast-util-from-markdown'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { type Handlers, toHast } from 'mdast-util-to-hast'
import { gfm } from 'micromark-extension-gfm'
import { isHtmlName } from './dialect/htmlNames.ts'
import './edits.ts'
import { ourSyntax, typedSyntax } from './syntax.ts'

const syntax = gfm()
const treeBuilders = gfmFromMarkdown()
const everything = { extensions: [syntax, ourSyntax], mdastExtensions: treeBuilders }

// Looking for bare addresses stops at every word, and goes through the tree once more. Most texts can't hold any, also
// those whose addresses all stand in links.
const plainLink = /(?<!\\)\[[^[\]\\\n`<>|^]*\]\([\w:/.?=&#%@+~-]+\)/g
const mayHoldAddress = (text: string) => /@|www\.|:\/\//i.test(text.replace(plainLink, ''))
const inlineMarks = Object.entries(syntax.text ?? {}).filter(([code]) => !/[\w+.-]/.test(String.fromCharCode(+code)))
const withoutAddresses = {
  extensions: [{ ...syntax, text: Object.fromEntries(inlineMarks) }, ourSyntax],
  mdastExtensions: treeBuilders.filter(({ transforms }) => !transforms),
}

const shownEscapes: Extension = {
  exit: {
    escapeMarker() {
      const text = this.stack.at(-1)
      if (text?.type === 'text') text.value += '\\'
    },
  },
}

export function walk(node: Nodes, visit: (node: Nodes) => void): void {
  visit(node)
  if ('children' in node) for (const child of node.children) walk(child, visit)
}

// Many quotes or lists inside each other, be it by two blanks each, hold the parser up for seconds. Far below the depth
// that is drawn, the next mark of a line is hidden behind a character that no text holds, one for one, so that all offsets
// stay.
const marks = '>-+*0123456789'
const firstStandIn = 0xfdd0
const tooDeep = /^((?:(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]))){48}| {96})[ \t]*)([>\-+*\d])/gm

const hideMark = (_: string, before: string, mark: string) =>
  before + String.fromCharCode(firstStandIn + marks.indexOf(mark))
const showMarks = (text: string) =>
  text.replace(/[\ufdd0-\ufddd]/g, (standIn) => marks.charAt(standIn.charCodeAt(0) - firstStandIn))

/** `isTyped`: a person has written it. No line of theirs vanishes, and no backslash. */
export function parseMarkdown(text: string, isTyped = false): Root {
  const shallow = text.replace(tooDeep, hideMark)
  const { extensions, mdastExtensions } = mayHoldAddress(text) ? everything : withoutAddresses
  const options = isTyped
    ? { extensions: [...extensions, typedSyntax], mdastExtensions: [...mdastExtensions, shownEscapes] }
    : { extensions, mdastExtensions }
  const tree = fromMarkdown(shallow, options)
  if (shallow !== text) {
    walk(tree, (node) => {
      if ('value' in node) node.value = showMarks(node.value)
    })
  }
  return tree
}

const element = (tagName: string, children: ElementContent[], properties = {}): Element => ({
  type: 'element',
  tagName,
  properties,
  children,
})

const footnoteMark = ({ label, identifier }: FootnoteReference | FootnoteDefinition) =>
  element('sup', [{ type: 'text', value: label ?? identifier }])

const holdsBlocks = /^(?:root|blockquote|listItem|footnoteDefinition)$/

/** A footnote stays where it was written, under its own label: a text that still grows has no end to gather them at. */
const handlers: Handlers = {
  /** Only its source goes on, and never as HTML. */
  html(state, node: Html, parent) {
    const name = /^<\/?([\w-]+)/.exec(node.value)?.[1]
    const isWord = name !== undefined && !isHtmlName(name)
    const tagName = /^br$/i.test(name ?? '') ? 'br' : holdsBlocks.test(parent?.type ?? 'root') ? 'div' : 'span'
    const source = isWord
      ? element('p', [{ type: 'text', value: node.value }])
      : element(tagName, [], { source: node.value })
    state.patch(node, source)
    return source
  },
  footnoteReference: (_state, node: FootnoteReference) => footnoteMark(node),
  footnoteDefinition(state, node: FootnoteDefinition) {
    const content = state.all(node)
    const [first] = content
    if (first?.type === 'element' && first.tagName === 'p') {
      first.children.unshift(footnoteMark(node), { type: 'text', value: ' ' })
    } else content.unshift(footnoteMark(node))
    const note = element('div', content)
    state.patch(node, note)
    return note
  },
}

/** The blocks in their HTML form, without the line feeds between them. */
export function htmlBlocks(tree: Root): RootContent[] {
  const html = toHast(tree, { handlers })
  const blocks = html.type === 'root' ? html.children : [html]
  return blocks.filter((block) => block.type !== 'text' || block.value.trim() !== '')
}
