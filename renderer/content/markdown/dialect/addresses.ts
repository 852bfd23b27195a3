/**
 * Bare addresses before the punctuation of other scripts and of typesetters. The parser takes it for a part of them, and
 * with it all words up to the next blank.
 */
import { safeLinkTarget } from './linkTargets.ts'
import type { Found } from './mathSpans.ts'

const longest = 500
/** In the middle of a word, an apostrophe or a short dash may belong to the address. */
const sign = String.raw`(?:[\u3001-\u3003\u3008-\u3011\u3014-\u301f！（），．：；？［］｛｝｟-､،؛؟।“”„‟‘‚‹›«»…—]|[’–](?![\p{L}\p{N}]))`
const address = String.raw`(?:https?://|www\.)(?:(?!${sign})[^\s<]){1,${longest}}(?=${sign})`

const anywhere = new RegExp(address, 'iu')
const here = new RegExp(address, 'iuy')

export const mayHoldEndedAddress = (text: string): boolean => /:\/\/|www\./i.test(text) && anywhere.test(text)

/** Null for an address that the parser reads rightly. */
export function readEndedAddress(text: string, start: number): Found | null {
  here.lastIndex = start
  const source = text[start - 1] === '<' ? '' : withoutTrail(here.exec(text)?.[0] ?? '')
  const { href } = safeLinkTarget(/^www/i.test(source) ? `http://${source}` : source)
  return href ? { end: start + source.length, content: { kind: 'address', href } } : null
}

/** Marks at its end belong to the words around it, and so does a bracket that it hasn't opened. */
function withoutTrail(written: string): string {
  const left = written.replace(/(?:[!"'*,.:;?_~\]]|&\w+;)+$/, '')
  const isOpenedBefore = left.endsWith(')') && left.split('(').length < left.split(')').length
  return isOpenedBefore ? withoutTrail(left.slice(0, -1)) : left
}
