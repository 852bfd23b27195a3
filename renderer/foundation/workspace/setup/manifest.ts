/** `.ridavuz/worktrees.toml`: the commands that make a new worktree of the repository ready. A small part of TOML. */

import { translate } from '#renderer/foundation/texts/texts.ts'

export type ScriptPlatform = 'unix' | 'windows'

/**
 * Lines count from 1. The key is null when the fault comes before a key could be read.
 */
export interface ManifestError {
  line: number
  key: string | null
  message: string
}

export type ParsedManifest = { ok: true; commands: string[] } | ({ ok: false } & ManifestError)

const longest = 65_536
const mostCommands = 16
const known = ['setup', 'setup_unix', 'setup_windows']

/**
 * The patterns are sticky and match just where `lastIndex` points. This one, `blanks` and `name`
 * also match nothing at all, so taking them never gives null.
 */
const nothing = /(?:[ \t\r\n]|#[^\n]*)*/y
const blanks = /[ \t]*/y
const name = /[\w-]*/y
const lineEnd = /[ \t]*(?:#[^\n]*)?(?:\r?\n|$)/y
/** Control characters stand in neither; a basic one also has escapes. */
const basic = /"((?:[^"\\\0-\x08\x0a-\x1f\x7f]|\\[\\"nrt])*)"/y
const literal = /'([^'\0-\x08\x0a-\x1f\x7f]*)'/y
const escapes: Record<string, string> = { n: '\n', r: '\r', t: '\t' }

/**
 * One position, `at`, moves through the text; the helpers move it on, and the first fault ends the
 * parse with the line it stands on.
 */
export function parseWorktreesManifest(source: string, platform: ScriptPlatform = 'unix'): ParsedManifest {
  const text = source.replace(/^\uFEFF/, '')
  let at = 0
  /** Goes on behind what stands here; null when it doesn't. */
  const take = (pattern: RegExp) => {
    // The patterns are shared by all calls and keep their own position, so it is set anew before
    // each use.
    pattern.lastIndex = at
    const found = pattern.exec(text)
    if (found) at = pattern.lastIndex
    return found
  }
  const fail = (message: string, key: string | null = null, place = at): ParsedManifest => ({
    ...{ ok: false, key, message },
    line: text.slice(0, place).split('\n').length,
  })

  function takeString(): string | null {
    const found = take(basic)
    // Escapes are undone in one pass, pair by pair, so an escaped backslash followed by `n` stays
    // a backslash and an `n`.
    const value = found
      ? found[1]!.replace(/\\(.)/g, (_, letter: string) => escapes[letter] ?? letter)
      : (take(literal)?.[1] ?? '')
    return value.trim() ? value : null
  }

  function takeList(): string[] | null {
    const list: string[] = []
    if (text[at] !== '[') return null
    for (at++; ; at++) {
      take(nothing)
      if (text[at] === ']') break
      const value = takeString()
      // `push` answers the new length, so a seventeenth string ends the list.
      if (value === null || list.push(value) > mostCommands) return null
      take(nothing)
      if (text[at] === ']') break
      if (text[at] !== ',') return null
    }
    at++
    return list
  }

  // Counted in UTF-8 bytes, not characters, and before any parsing.
  if (new TextEncoder().encode(source).length > longest) return fail(translate('workspace.setup_file.too_large'))
  const lists = new Map<string, string[]>()
  for (let count = 0; ; ) {
    take(nothing)
    if (at === text.length) break
    const start = at
    const key = take(name)![0]
    if (!key) return fail(translate('workspace.setup_file.no_key'))
    take(blanks)
    if (text[at] !== '=') return fail(translate('workspace.setup_file.no_equals', { key }), key)
    at++
    take(blanks)
    const list = takeList()
    if (!list) return fail(translate('workspace.setup_file.no_list', { key }), key)
    count += list.length
    // These faults are found behind the list, which may span lines, so `start` points them back to
    // the line of the key.
    if (count > mostCommands) return fail(translate('workspace.setup_file.too_many', { n: mostCommands }), key, start)
    if (lists.has(key)) return fail(translate('workspace.setup_file.twice', { key }), key, start)
    if (!known.includes(key)) return fail(translate('workspace.setup_file.unknown', { key }), key, start)
    lists.set(key, list)
    if (!take(lineEnd)) return fail(translate('workspace.setup_file.more', { key }), key)
  }
  // `setup` comes first wherever it stands in the file. The list for the other platform is checked
  // like the rest but not returned.
  return { ok: true, commands: ['setup', `setup_${platform}`].flatMap((key) => lists.get(key) ?? []) }
}
