/*
 * Turns LaTeX into a tree of MathNode by recursive descent. parseTex starts it; parseSequence
 * reads terms up to an end mark, parseTerm adds scripts to an atom, and parseCommand goes back to
 * readArg or parseSequence for whatever a command takes. All of them move the one cursor, pos,
 * forward, so the order of the reads is the order of the source. Depth is passed down and grows
 * with nesting. Once isCut is set, readers return empty nodes and parseTex drops the whole tree.
 */
import { fenced, primes, table, withHeldLimits, withScripts, word } from './assemble.ts'
import { addFunctionAir } from './functionAir.ts'
import { applyMathVariant } from './letters.ts'
import { branch, collapse, emptyRow, leaf, type MathNode, space, stretchyFence } from './nodes.ts'
import { commandSign, sign } from './signs.ts'
import { accents, fonts, movingOperators, sizedDelimiters, spaces } from './tables.ts'
import { TexReader } from './TexReader.ts'

/**
 * Counts nested calls, not braces. A pair of braces adds 3, so the sequence inside 15 pairs is at
 * 45 and still read, while a sixteenth reaches 48 and cuts the formula.
 */
const deepest = 48

/**
 * What a sequence stands in, which decides what ends it; a root ends only with the text.
 */
type Mode = 'root' | 'brace' | 'bracket' | 'cell' | 'right'

interface Atom {
  node: MathNode
  /** Its limits go under and over it in a formula that stands alone. */
  movableLimits?: boolean
}

/** Never fails: what it doesn't know is shown as it is written. */
export class TexMathParser extends TexReader {
  private readonly display: 'inline' | 'block'

  constructor(source: string, display: 'inline' | 'block') {
    // A tower of marks on one letter would push all else off the screen.
    super(source.trim().replace(/(\p{M}{3})\p{M}+/gu, '$1'))
    this.display = display
  }

  /**
   * isCut may be set before anything is read, and then no work is done.
   */
  parse(): MathNode {
    return this.isCut ? emptyRow : branch('mrow', this.parseSequence('root', 0))
  }

  /**
   * Marks the formula as cut as well as answering, so callers can return something empty without
   * reporting it.
   */
  private isTooDeep(depth: number): boolean {
    if (depth >= deepest) this.isCut = true
    return depth >= deepest
  }

  /**
   * A missing argument becomes emptyRow rather than null, so that a fraction still gets both its
   * children.
   */
  readArg(depth: number): MathNode {
    if (this.isTooDeep(depth) || !this.tick()) return emptyRow
    this.skipSpaces()
    return this.next === '{' ? this.readGroup(depth) : (this.parseBaseAtom(depth + 1) ?? emptyRow)
  }

  private readGroup(depth: number): MathNode {
    this.pos++
    const nodes = this.parseSequence('brace', depth + 1)
    this.skip('}')
    return collapse(nodes)
  }

  /** One of two: without braces, a digit alone is the whole of it. */
  private readArgOfTwo(depth: number): MathNode {
    this.skipSpaces()
    // \frac12 gives 1 and 2 here, where readArg would take 12 as one number and leave nothing for
    // the second.
    const digit = this.take(/[0-9]/y)
    return digit ? leaf('mn', digit) : this.readArg(depth)
  }

  readOptionalBracketArg(depth: number): MathNode | null {
    const start = this.pos
    this.skipSpaces()
    if (!this.skip('[')) {
      // Gives back the skipped blanks. Null means there was no bracket, unlike an empty pair,
      // which gives a node.
      this.pos = start
      return null
    }
    const nodes = this.parseSequence('bracket', depth + 1)
    this.skip(']')
    return collapse(nodes)
  }

  private isAtEndOf(mode: Mode): boolean {
    const { next } = this
    if (!next) return true
    if (mode === 'brace') return next === '}'
    if (mode === 'bracket') return next === ']'
    if (mode === 'right') return this.peekCommand() === 'right'
    // A cell also ends at a closing brace, so an environment without its \end leaves the brace to
    // the group around it.
    return mode === 'cell' && (/[&}]/.test(next) || /^(?:\\|end)$/.test(this.peekCommand() ?? ''))
  }

  /**
   * Leaves the end mark unread: the caller takes it, and so can tell whether it was there at all.
   */
  parseSequence(mode: Mode, depth: number): readonly MathNode[] {
    const nodes: MathNode[] = []
    if (this.isTooDeep(depth)) return nodes
    while (this.next && this.tick()) {
      this.skipSpaces()
      if (this.isAtEndOf(mode)) break
      // Braces and cells have ended at this mark above, so in the other modes it is a stray one
      // and is dropped: a}b gives a and b.
      if (this.skip('}')) continue
      const node = this.parseTerm(depth + 1)
      if (node) nodes.push(node)
    }
    return addFunctionAir(nodes)
  }

  /** An atom with what stands at its foot and its head. */
  parseTerm(depth: number): MathNode | null {
    const start = this.pos
    const base = /[\^_]/.test(this.next) ? { node: emptyRow } : this.parseBaseAtomWithMeta(depth)
    if (!base) {
      // When nothing was read, the cursor must still move, or parseSequence would try the same
      // place again. A command that shows nothing has moved it already.
      if (this.pos === start) this.pos++
      return null
    }
    let limits: string | null = null
    let below: MathNode | undefined
    let above: MathNode | undefined
    while (this.next && this.tick()) {
      // Blanks are skipped in search of a script and given back if none follows. Each place is
      // filled once: in x^a^b the second ^ ends this term and begins another with an empty base.
      const end = this.pos
      this.skipSpaces()
      const command = this.peekCommand()
      if (command === 'limits' || command === 'nolimits') limits = this.readCommand()
      else if (this.next === "'" && !above) above = leaf('mo', primes(this.take(/'+/y).length))
      else if (this.next === '_' && !below) below = this.readScript(depth)
      else if (this.next === '^' && !above) above = this.readScript(depth)
      else {
        this.pos = end
        break
      }
    }
    if (limits === 'limits') return withScripts(withHeldLimits(base.node), below, above, true)
    // Without a word about limits, \sum_{i} has them below only in a block; \nolimits keeps them
    // at the side there too.
    const isMoved = limits === null && base.movableLimits === true && this.display === 'block'
    return withScripts(base.node, below, above, isMoved)
  }

  private readScript(depth: number): MathNode {
    this.pos++
    return this.readArg(depth + 1)
  }

  parseBaseAtom(depth: number): MathNode | null {
    return this.parseBaseAtomWithMeta(depth)?.node ?? null
  }

  parseBaseAtomWithMeta(depth: number): Atom | null {
    if (!this.next || this.isTooDeep(depth)) return null
    if (this.next === '\\') return this.parseCommand(depth)
    if (this.next === '{') return { node: this.readArg(depth + 1) }
    if (this.skip('~')) return { node: space('0.25em') }
    // 3.14 is one number, but in "3.x" the dot has no digit behind it and is left to be a sign.
    const number = this.take(/[0-9]+(?:\.[0-9]+)?/y)
    if (number) return { node: leaf('mn', number) }
    const letter = this.take(/\p{L}\p{M}*/uy)
    // The flags let the dot match a line feed and a character outside the basic plane as a whole,
    // so whatever comes is consumed.
    return { node: letter ? leaf('mi', letter) : sign(this.take(/.\p{M}*/suy)) }
  }

  parseCommand(depth: number): Atom | null {
    const name = this.readCommand()
    const moving = movingOperators.get(name)
    if (moving) return { node: leaf('mo', moving, { movablelimits: 'true' }), movableLimits: true }
    if (name === 'operatorname') return this.readOperatorName(depth)
    const special = this.readSpecial(name, depth)
    // Must come before the ?? below, which would take null for undefined and draw \displaystyle as
    // a sign.
    if (special === null) return null
    const node = special ?? this.readWithArguments(name, depth) ?? commandSign(name)
    return { node, movableLimits: /^(?:over|under)brace$/.test(name) }
  }

  private readOperatorName(depth: number): Atom {
    const movableLimits = this.take(/\*/y) !== ''
    const node = applyMathVariant(this.readArg(depth + 1), 'normal')
    // Letters that are all mi are joined to one word, as in \operatorname{rank}; with anything
    // else among them, the node stays as it was read.
    const letters = node.children?.every(({ tag }) => tag === 'mi') ? node.children : []
    const name = letters.map(({ text }) => text).join('')
    return { node: name ? word(name) : node, movableLimits }
  }

  /** Null: nothing to see. Undefined: it isn't one of these. */
  private readSpecial(name: string, depth: number): MathNode | null | undefined {
    if (/^(?:|(?:display|text|script|scriptscript)style)$/.test(name)) return null
    // A \right gets here only if no readLeft took it, and is then drawn as a fence by itself.
    if (sizedDelimiters.has(name) || name === 'right') {
      const delimiter = this.readDelimiter()
      return delimiter ? stretchyFence(delimiter) : null
    }
    const width = spaces.get(/^\s$/.test(name) ? ' ' : name)
    if (width) return space(width)
    // Directly in a cell this ends the cell before it is read as a command; elsewhere it is just a
    // blank.
    if (name === '\\') return space('0.5em')
    if (name === 'left') return this.readLeft(depth)
    if (name === 'begin') return this.parseEnvironment(this.readRawBraceText().trim(), depth + 1)
    if (name !== 'end') return undefined
    // Takes the name of a stray \end along, which would otherwise show as letters.
    this.readRawBraceText()
    return null
  }

  private readLeft(depth: number): MathNode {
    const opening = this.readDelimiter()
    const body = this.parseSequence('right', depth + 1)
    const isClosed = this.peekCommand() === 'right'
    if (isClosed) this.readCommand()
    // Without its \right the body is still drawn, with null for the closing side.
    return fenced(opening, body, isClosed ? this.readDelimiter() : null)
  }

  private readWithArguments(name: string, depth: number): MathNode | undefined {
    const font = fonts.get(name)
    if (font) return applyMathVariant(this.readArg(depth + 1), font)
    const accent = accents.get(name)
    if (accent) {
      const attrs = { accent: 'true', stretchy: `${accent.stretchy === true}` }
      const children = [this.readArg(depth + 1), leaf('mo', accent.sign, attrs)]
      return branch(accent.tag, children, accent.line ? { 'data-line': accent.line } : undefined)
    }
    // A function, because reading moves the cursor: only a command that takes two arguments may
    // call it.
    const readTwo = () => [this.readArgOfTwo(depth + 1), this.readArgOfTwo(depth + 1)]
    if (/^[dtc]?frac$/.test(name)) return branch('mfrac', readTwo())
    if (/^[dt]?binom$/.test(name)) return fenced('(', [branch('mfrac', readTwo(), { linethickness: '0' })], ')')
    if (name === 'sqrt') {
      const index = this.readOptionalBracketArg(depth + 1)
      const radicand = this.readArg(depth + 1)
      // LaTeX writes the index first, but mroot wants it behind the radicand.
      return index ? branch('mroot', [radicand, index]) : branch('msqrt', [radicand])
    }
    if (name === 'pmod') {
      return branch('mrow', [sign('('), ...addFunctionAir([word('mod'), this.readArg(depth + 1)]), sign(')')])
    }
    // The browser drops blanks at the ends of a text.
    const isText = /^(?:text|textrm|mbox|hbox)$/.test(name)
    return isText ? leaf('mtext', this.readRawBraceText().replace(/^\s+|\s+$/g, '\u00a0')) : undefined
  }

  /**
   * Begins behind \begin and its name. Each round reads one cell: a & b \\ c gives a row of two
   * and a row of one. A last \\ before \end adds a row with one empty cell, which table receives
   * too.
   */
  parseEnvironment(name: string, depth: number): MathNode {
    if (name === 'array') {
      this.skipSpaces()
      if (this.next === '{') this.readRawBraceText()
    }
    const rows: MathNode[][] = [[]]
    while (this.next && this.tick()) {
      rows.at(-1)?.push(branch('mtd', this.parseSequence('cell', depth)))
      this.skipSpaces()
      if (this.skip('&')) continue
      if (this.peekCommand() !== '\\') break
      this.readCommand()
      // Only the height of the line: behind a blank, it would be the next cell's.
      if (this.next === '[') this.readOptionalBracketArg(depth)
      rows.push([])
    }
    // An environment that the text breaks off still gives its table.
    if (this.peekCommand() === 'end') {
      this.readCommand()
      this.readRawBraceText()
    }
    return table(name, rows)
  }
}

/** Null for what is too long, too deep or too much work to be drawn whole. */
export function parseTex(latex: string, display: 'inline' | 'block' = 'inline'): MathNode | null {
  const parser = new TexMathParser(latex, display)
  const tree = parser.parse()
  // Asked only after parsing, since any step of it may have set isCut.
  return parser.isCut ? null : tree
}
