/**
 * Where we read Markdown otherwise than the parser does:
 *
 * 1. Emphasis may begin and end beside Chinese, Japanese and Korean punctuation: `**注意：**请`.
 * 2. `Promise<string>` and `git switch <branch>` hold no tags: a name that no element has is a word like any other.
 *    Alone on its line, a closing one ends the list above it: people put `<plan>` and `</plan>` around their words.
 * 3. `<br>` never begins a block of HTML, which would take the lines below it along.
 * 4. Whatever follows indented code begins anew. The parser takes it for a further line of a paragraph.
 */
import { attention, codeIndented, htmlFlow, htmlText } from 'micromark-core-commonmark'
import type { gfm } from 'micromark-extension-gfm'
import { closesEmphasis, opensEmphasis } from './dialect/emphasis.ts'
import { isHtmlName } from './dialect/htmlNames.ts'

type Syntax = ReturnType<typeof gfm>
type Construct = Extract<NonNullable<NonNullable<Syntax['text']>[string]>, { tokenize: unknown }>
type Code = Parameters<Parameters<Construct['tokenize']>[1]>[0]

const codes = (characters: string) => [...characters].map((character) => character.charCodeAt(0))
const [asterisk = 0, lessThan = 0, tilde = 0] = codes('*<~')
/** A tab, and a blank that stands for a part of one. */
const blanks = [-2, -1, ...codes(' ')]

/** Empty for the ends of lines and of the text. */
const characterOf = (code: Code) => (code === null || code < 0 ? '' : String.fromCharCode(code))

const emphasis: Construct = {
  ...attention,
  tokenize(effects, ok) {
    const before = this.previous
    return function start(code) {
      effects.enter('attentionSequence')
      return inside(code)
    }
    function inside(code: Code) {
      if (code === asterisk) {
        effects.consume(code)
        return inside
      }
      const run = effects.exit('attentionSequence')
      const sides = [characterOf(before), characterOf(code)] as const
      run._open = code === tilde || opensEmphasis(...sides)
      run._close = before === tilde || closesEmphasis(...sides)
      return ok(code)
    }
  },
}

/** Goes on only before a tag with a name that `isTag` knows, a comment or a declaration. */
const beginsTag = (isTag: (name: string) => boolean): Construct => ({
  partial: true,
  tokenize(effects, ok, nok) {
    let begun = ''
    return function start(code) {
      effects.enter('data')
      return read(code)
    }
    function read(code: Code) {
      const character = characterOf(code)
      if (/[\w<!?/-]/.test(character) && begun.length < 20) {
        begun += character
        effects.consume(code)
        return read
      }
      effects.exit('data')
      return /^<[!?]/.test(begun) || isTag(begun.replace(/^<\/?|\/$/g, '')) ? ok(code) : nok(code)
    }
  },
})

const onlyTags = (html: Construct, isTag: (name: string) => boolean): Construct => ({
  ...html,
  name: 'tag',
  tokenize(effects, ok, nok) {
    return effects.check(beginsTag(isTag), html.tokenize.call(this, effects, ok, nok), nok)
  },
})

const longestName = 80

/** The whole line, as HTML that is none. */
const closingWord: Construct = {
  name: 'closingWord',
  tokenize(effects, ok, nok) {
    let line = ''
    return function start(code) {
      effects.enter('htmlFlow')
      effects.enter('htmlFlowData')
      return read(code)
    }
    function read(code: Code) {
      if (code !== null && code >= 0 && line.length < longestName) {
        line += String.fromCharCode(code)
        effects.consume(code)
        return read
      }
      effects.exit('htmlFlowData')
      effects.exit('htmlFlow')
      const isLineEnd = code === null || code < -2
      const name = /^<\/([a-z][\w-]*)> *$/i.exec(line)?.[1]
      return isLineEnd && name && !isHtmlName(name) ? ok(code) : nok(code)
    }
  },
}

const { name: _, ...indentedCode } = codeIndented
/** What is only a part of something keeps nothing open. */
const closedCode: Construct = { ...indentedCode, partial: true }

export const ourSyntax: Syntax = {
  disable: { null: ['htmlFlow', 'htmlText'] },
  flowInitial: Object.fromEntries(blanks.map((code) => [code, closedCode])),
  flow: {
    [lessThan]: [onlyTags(htmlFlow, (name) => isHtmlName(name) && !/^br$/i.test(name)), closingWord],
  },
  text: { [asterisk]: emphasis, [lessThan]: onlyTags(htmlText, isHtmlName) },
}

/** For what a person has typed: `[ERROR]: timeout` is a line of a log there, and a backslash a shell's. */
export const typedSyntax: Syntax = { disable: { null: ['definition', 'hardBreakEscape'] } }
