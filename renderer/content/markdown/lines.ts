/** What a line of Markdown is, as far as that can be told without the parser. */

export const withLineFeeds = (text: string): string => (text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text)

/** As `startsWith`, which is many times slower with a beginning of thousands of characters. */
export const hasGrownFrom = (text: string, before: string): boolean => text.slice(0, before.length) === before

/** Where the line begins in which `offset` lies. */
export const lineStart = (text: string, offset: number): number =>
  offset > 0 ? text.lastIndexOf('\n', offset - 1) + 1 : 0

export const isBlank = (line: string): boolean => line.trim() === ''
export const isIndented = (line: string): boolean => /^(?: {2}|\t)/.test(line)
export const beginsQuote = (line: string): boolean => /^ {0,3}>/.test(line)
export const beginsListItem = (line: string): boolean => /^ {0,3}(?:[-+*]|\d{1,9}[.)])(?:[ \t]|$)/.test(line)
export const isLinkDefinition = (line: string): boolean => /^ {0,3}\[[^^\]\n][^\]\n]*\]:/.test(line)

export interface Fence {
  /** The run of backticks or tildes that opened it. */
  mark: string
  /** How far the list item around it is indented, at most. */
  indent: number
  quoted: boolean
}

const quoteMarks = /^ {0,3}(?:> ?)+/
const fenceOpening = /^([ \t]*)((?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*)(`{3,}(?=[^`]*$)|~{3,})/

const widthOf = (indent: string) => indent.replaceAll('\t', '    ').length

/** Also behind the marks of quotes and list items. Outside a list, four blanks make indented code of it. */
export function openingFence(line: string, inList = false): Fence | null {
  if (!line.includes('```') && !line.includes('~~~')) return null
  const content = line.replace(quoteMarks, '')
  const [, blanks = '', itemMarks = '', mark] = fenceOpening.exec(content) ?? []
  if (!mark || (widthOf(blanks) > 3 && !inList)) return null
  return { mark, indent: inList || itemMarks ? widthOf(blanks + itemMarks) : 0, quoted: content !== line }
}

export function closesFence({ mark, indent, quoted }: Fence, line: string): boolean {
  if (!line.includes(mark)) return false
  const content = quoted ? line.replace(quoteMarks, '') : line
  const [, blanks = '', run = ''] = /^([ \t]*)(`+|~+)[ \t]*\r?$/.exec(content) ?? []
  return run.startsWith(mark) && widthOf(blanks) <= indent + 3
}

/** What the lines so far leave open. */
export interface FenceState {
  readonly fence: Fence | null
  readonly inList: boolean
}

/** Is shown one line after the other, and tells which of them belong to fenced code, the fences included. */
export function followFences({ fence, inList }: FenceState = { fence: null, inList: false }) {
  return {
    isCode(line: string): boolean {
      if (fence) {
        if (closesFence(fence, line)) fence = null
        return true
      }
      if (isBlank(line)) return false
      inList = beginsListItem(line) || (inList && isIndented(line))
      fence = openingFence(line, inList)
      return fence !== null
    },
    /** The fence that the lines so far leave open. */
    open: () => fence,
    state: (): FenceState => ({ fence, inList }),
  }
}

export function linesOutsideCode(text: string): string[] {
  const fences = followFences()
  return text.split('\n').filter((line) => !fences.isCode(line))
}

export const stripFencedCode = (text: string): string => linesOutsideCode(text).join('\n')
