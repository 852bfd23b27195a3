import { delimiters } from './tables.ts'

export const longestFormula = 8192
const mostSteps = 16_000

/** Reads the signs of a formula from left to right, and never does more than so many steps. */
export class TexReader {
  protected pos = 0
  private steps = 0
  /** A part of the formula was left out, since it is too long, too deep or too much work. */
  isCut: boolean

  private readonly src: string

  constructor(src: string) {
    this.src = src
    this.isCut = src.length > longestFormula
  }

  protected get next(): string {
    return this.src[this.pos] ?? ''
  }

  tick(): boolean {
    this.steps++
    if (this.steps > mostSteps) this.isCut = true
    return !this.isCut
  }

  /** Moves past this sign, if it stands here. */
  protected skip(sign: string): boolean {
    const isHere = this.next === sign
    if (isHere) this.pos++
    return isHere
  }

  /** Moves past what the pattern finds right here. */
  protected take(pattern: RegExp): string {
    pattern.lastIndex = this.pos
    const found = pattern.exec(this.src)?.[0] ?? ''
    this.pos += found.length
    return found
  }

  skipSpaces(): void {
    this.take(/[ \t\r\n]*/y)
  }

  /** The name of the command that begins here. */
  peekCommand(): string | null {
    const start = this.pos
    const name = this.next === '\\' ? this.readCommand() : ''
    this.pos = start
    return name || null
  }

  readCommand(): string {
    this.pos++
    return this.take(/[a-zA-Z]+|./suy)
  }

  /** The text of a group as it is written, or else one sign. */
  readRawBraceText(): string {
    this.skipSpaces()
    if (!this.skip('{')) return this.take(/./suy)
    let text = ''
    for (let depth = 1; this.next && this.tick(); ) {
      const sign = this.take(/\\[{}\\%$&_#]|./suy)
      if (sign === '{') depth++
      if (sign === '}' && --depth === 0) break
      text += sign.length === 2 && sign[0] === '\\' ? sign[1] : sign
    }
    return text
  }

  /** Null at the end; an empty text for a delimiter that isn't to be seen. */
  readDelimiter(): string | null {
    this.skipSpaces()
    if (!this.next) return null
    if (this.next === '\\') {
      const name = this.readCommand()
      return delimiters.get(name) ?? name
    }
    const sign = this.take(/./suy)
    return sign === '.' ? '' : sign
  }
}
