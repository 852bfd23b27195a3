/**
 * Which paths some patterns cover, asked name by name on the way down. A folder brings its patterns along, so none may
 * take long, however it is made: there are no regular expressions in here.
 */
import { sep } from 'node:path'

/** One name of a pattern: what may stand at each place, "any" for whatever is between. */
type Name = ('any' | ((character: string) => boolean))[]
/** A text is that very name, 'deep' any number of folders. */
type Pattern = (string | Name | typeof deep)[]

const deep = Symbol('any number of folders')

export interface Rule {
  /** The folder that it begins in, an absolute path. */
  from: string
  /** "*.pem" and "docs/**" + "/*.pem" alike begin right there. */
  pattern: string
}

/** How far each rule has come on a way. */
export type Way = readonly ReadonlySet<number>[]

export interface Globs {
  /** At the root of the disk. */
  readonly start: Way
  /** One name further; 'covered' is that very place, and with it all that lies in there. */
  step(way: Way, name: string): Way | 'covered'
  covers(path: string): boolean
}

export const namesOf = (path: string) => path.split(sep).filter(Boolean)

/** Capitals don't matter. */
export function createGlobs(rules: readonly Rule[]): Globs {
  const all = rules.flatMap(({ from, pattern }) =>
    withoutBraces(rules.length > mostRules ? everything : pattern).map((one) => [
      ...namesOf(plain(from)),
      ...read(plain(one)),
    ]),
  )

  const reach = (pattern: Pattern, places: Set<number>) => {
    // What is added meanwhile is gone through as well.
    for (const at of places) if (pattern[at] === deep) places.add(at + 1)
    return places
  }
  const start = all.map((pattern) => reach(pattern, new Set([0])))

  function step(way: Way, given: string): Way | 'covered' {
    const name = plain(given)
    const next: Set<number>[] = []
    for (const [n, pattern] of all.entries()) {
      const places = new Set<number>()
      for (const at of way[n]!) {
        const part = pattern[at]!
        if (part === deep) places.add(at)
        else if (typeof part === 'string' ? part === name : fits(part, name)) places.add(at + 1)
      }
      if (reach(pattern, places).has(pattern.length)) return 'covered'
      next.push(places)
    }
    return next
  }

  return {
    start,
    step,
    covers(path) {
      let way: Way = start
      for (const name of namesOf(path)) {
        const next = step(way, name)
        if (next === 'covered') return true
        way = next
      }
      return false
    },
  }
}

/** Disks that don't tell capitals apart, and write letters in more than one way, must not open a second door. */
const plain = (text: string) => text.normalize().toLowerCase()

function read(pattern: string): Pattern {
  const names = pattern.split('/').filter(Boolean)
  // All that lies in a folder, and so the folder.
  while (names.length > 1 && names.at(-1) === '**') names.pop()
  return names.map((name, at) => (name === '**' && at < names.length - 1 ? deep : readName(name)))
}

function readName(text: string): Name {
  const name: Name = []
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!
    const end = character === '[' ? text.indexOf(']', at + 2) : -1
    if (character === '*') name.push('any')
    else if (character === '?') name.push(() => true)
    else if (end > 0) {
      name.push(oneOf(text.slice(at + 1, end)))
      at = end
    } else {
      const wanted = character === '\\' ? (text[++at] ?? character) : character
      name.push((given) => given === wanted)
    }
  }
  return name
}

/** "a-z_", or all but those behind "!" or "^". */
function oneOf(text: string) {
  const isNot = /^[!^]/.test(text)
  const listed = isNot ? text.slice(1) : text
  return (character: string) => {
    for (let at = 0; at < listed.length; at++) {
      const isRange = listed[at + 1] === '-' && at + 2 < listed.length
      const last = isRange ? listed[at + 2]! : listed[at]!
      if (character >= listed[at]! && character <= last) return !isNot
      if (isRange) at += 2
    }
    return isNot
  }
}

/** Goes back to the last "any" only, which is enough: what an earlier one could take, the last one can. */
function fits(pattern: Name, name: string): boolean {
  let at = 0
  let back = -1
  let from = 0
  for (let n = 0; n < name.length; ) {
    const part = pattern[at]
    if (part === 'any') {
      back = at++
      from = n
    } else if (part?.(name[n]!)) {
      at++
      n++
    } else if (back >= 0) {
      at = back + 1
      n = ++from
    } else return false
  }
  while (pattern[at] === 'any') at++
  return at === pattern.length
}

/** What nobody can mean stands for this. */
const everything = '*'
const mostRules = 500
const longestPath = 4096

/** "*.{pem,key}" as two patterns. */
function withoutBraces(pattern: string): string[] {
  let patterns = [pattern.length > longestPath ? everything : pattern]
  for (;;) {
    const split = patterns.flatMap((one) => {
      const [whole, inner] = /\{([^{}]*,[^{}]*)\}/.exec(one) ?? []
      return whole ? inner!.split(',').map((choice) => one.replace(whole, () => choice)) : [one]
    })
    if (split.length === patterns.length) return patterns
    if (split.length > mostRules) return [everything]
    patterns = split
  }
}
