/** The languages that no package has as we need them: JSON with comments, TOML with dates, GraphQL. */
import { languageOf } from './wordRules.ts'

const blank = [/^\s+/, null] as const
const brackets = [/^[{}[\]()]/, 'bracket'] as const

export const json = languageOf({
  name: 'json',
  comment: { line: '//', block: { open: '/*', close: '*/' } },
  closes: ['{', '[', '"'],
  states: {
    root: [
      blank,
      [/^\/\/.*/, 'lineComment'],
      [/^\/\*/, 'blockComment', 'comment'],
      [/^"(?:[^\\"]|\\.)*"(?=\s*:)/, 'definitionKeyword'],
      [/^"/, 'string', 'string'],
      [/^-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][-+]?\d+)?/, 'number'],
      [/^(?:true|false|null)\b/, 'atom'],
      brackets,
      [/^[:,]/, 'punctuation'],
    ],
    comment: [
      [/^\*\//, 'blockComment', '<'],
      [/^(?:[^*]|\*(?!\/))+/, 'blockComment'],
    ],
    string: [
      [/^[^\\"]+/, 'string'],
      [/^\\(?:["\\/bfnrt]|u[\da-fA-F]{4})/, 'escape'],
      [/^\\.?/, 'invalid'],
      [/^"/, 'string', '<'],
    ],
  },
})

const tomlEscape = [/^\\(?:[btnfr"\\]|u[\da-fA-F]{4}|U[\da-fA-F]{8})/, 'escape'] as const

export const toml = languageOf({
  name: 'toml',
  comment: { line: '#' },
  closes: ['{', '[', '"', "'"],
  lineStart: [[/^\s*\[\[?[^\]]+\]\]?/, 'heading']],
  states: {
    root: [
      blank,
      [/^#.*/, 'lineComment'],
      [/^[\w-]+(?=\s*=)/, 'definitionKeyword'],
      [/^"""/, 'string', 'longBasic'],
      [/^'''/, 'string', 'longLiteral'],
      [/^"/, 'string', 'basic'],
      [/^'[^']*'?/, 'string'],
      [/^\d{4}-\d\d-\d\d(?:[Tt ]\d\d:\d\d:\d\d(?:\.\d+)?(?:[Zz]|[-+]\d\d:\d\d)?)?/, 'number'],
      [/^0(?:x[\da-fA-F_]+|o[0-7_]+|b[01_]+)/, 'number'],
      [/^[-+]?(?:inf|nan)\b/, 'atom'],
      [/^[-+]?\d[\d_]*(?:\.\d[\d_]*)?(?:[eE][-+]?\d[\d_]*)?/, 'number'],
      [/^(?:true|false)\b/, 'atom'],
      brackets,
      [/^[=,.]/, 'punctuation'],
      [/^[\w-]+/, null],
    ],
    basic: [[/^[^\\"]+/, 'string'], tomlEscape, [/^\\.?/, 'invalid'], [/^"/, 'string', '<']],
    longBasic: [[/^[^\\"]+/, 'string'], tomlEscape, [/^"""/, 'string', '<'], [/^"/, 'string'], [/^\\.?/, 'invalid']],
    longLiteral: [
      [/^[^']+/, 'string'],
      [/^'''/, 'string', '<'],
      [/^'/, 'string'],
    ],
  },
})

const graphqlWords =
  /^(?:query|mutation|subscription|fragment|on|type|interface|union|enum|input|scalar|schema|extend|directive|implements|repeatable)\b/

export const graphql = languageOf({
  name: 'graphql',
  comment: { line: '#' },
  closes: ['{', '[', '(', '"'],
  states: {
    root: [
      blank,
      [/^#.*/, 'lineComment'],
      [/^"""/, 'string', 'long'],
      [/^"(?:[^\\"]|\\.)*"?/, 'string'],
      [/^-?\d+(?:\.\d+)?(?:[eE][-+]?\d+)?/, 'number'],
      [/^(?:true|false|null)\b/, 'atom'],
      [graphqlWords, 'keyword'],
      [/^[@$]\w+/, 'variableName'],
      [/^\w+(?=\s*[:(])/, 'propertyName'],
      [/^[A-Z]\w*/, 'typeName'],
      [/^\w+/, null],
      brackets,
      [/^[!:=|&,]|^\.{3}/, 'punctuation'],
    ],
    long: [
      [/^"""/, 'string', '<'],
      [/^(?:[^"]|"(?!""))+/, 'string'],
    ],
  },
})
