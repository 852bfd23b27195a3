/**
 * `.ridavuz/sandbox.toml`: how far the agent reaches in one folder. The settings write it whole, the Engine obeys it. It is
 * a small part of TOML with a reader of its own, so that both sides read every file alike, mistakes included.
 */
import { utf8Length } from '#core/web.ts'

export const SANDBOX_OVERLAY_PATH = '.ridavuz/sandbox.toml'
/**
 * Counted in UTF-8 bytes, not in characters: "ä" takes two.
 */
export const SANDBOX_OVERLAY_MAX_BYTES = 65_536

/** Out of the agent's reach in every folder, whatever its file says. */
export const PROTECTED_DENY_GLOBS: readonly string[] = ['~/.ssh', '~/.aws', '.env', '.env.*']

export type SandboxProfile = 'workspace' | 'read-only' | 'strict' | 'off'

/**
 * The lists are always there, and an empty one equals a field that isn't written. `extends` and
 * `restrict_network` may be absent.
 */
export interface SandboxOverlay {
  extends?: SandboxProfile
  /** Absent and false are two things: both stay as they are written. */
  restrict_network?: boolean
  read_only: readonly string[]
  read_write: readonly string[]
  deny: readonly string[]
}

export const emptySandboxOverlay: SandboxOverlay = { read_only: [], read_write: [], deny: [] }

/**
 * The helpers give the bare reason; `parseSandboxOverlay` puts the file name and line before it.
 */
type Failed = { ok: false; error: string }
const failed = (error: string): Failed => ({ ok: false, error })

/**
 * Accepted spellings on the left, the profile they mean on the right. Keys must be in lower case,
 * because `parseSandboxProfile` lowers what it looks up.
 */
const profiles = new Map<string, SandboxProfile>([
  ['workspace', 'workspace'],
  ['workspace-write', 'workspace'],
  ['read-only', 'read-only'],
  ['readonly', 'read-only'],
  ['strict', 'strict'],
  ['off', 'off'],
  ['danger-full-access', 'off'],
])

export const parseSandboxProfile = (text: string): SandboxProfile | null =>
  profiles.get(text.trim().toLowerCase()) ?? null

/**
 * Besides control characters this finds line and paragraph separators, the marks that change the
 * direction of text, and the byte order mark: characters that could make an entry look different
 * from what it is.
 */
export const hasControlCharacters = (text: string) =>
  /[\u0000-\u001f\u007f-\u009f\u2028-\u202e\u2066-\u2069\ufeff]/.test(text)

// Reading ----------------------------------------------------------------------------------------------------------------

export function parseSandboxOverlay(text: string): { ok: true; overlay: SandboxOverlay } | Failed {
  if (text.startsWith('\ufeff')) return failed('sandbox.toml:1: UTF-8 BOM is not supported')
  if (utf8Length(text) > SANDBOX_OVERLAY_MAX_BYTES) {
    return failed(`sandbox.toml exceeds the ${SANDBOX_OVERLAY_MAX_BYTES} byte limit`)
  }
  // Never changed in place: each field makes a new object. A file without fields answers this
  // shared constant itself, so callers must not write to the result.
  let overlay = emptySandboxOverlay
  // Empty lines stay in the list, so that index + 1 is the line number in messages.
  const lines = text.split(/\r?\n/).map((line) => stripTomlComment(line).trim())
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!
    if (!line) continue
    const equals = line.indexOf('=')
    if (equals < 0) return failed(`sandbox.toml:${at + 1}: expected \`key = value\``)
    let value = line.slice(equals + 1).trim()
    if (value.startsWith('[')) {
      // An array may go over several lines. This moves the outer loop's own index, so the lines
      // taken here aren't read again as fields, and an error in the array names the line where it
      // ends.
      while (!isTomlArrayComplete(value)) {
        if (++at >= lines.length) return failed(`sandbox.toml:${lines.length}: unterminated array`)
        if (lines[at]) value += ` ${lines[at]}`
      }
    }
    const read = readField(line.slice(0, equals).trim(), value)
    if (typeof read === 'string') return failed(`sandbox.toml:${at + 1}: ${read}`)
    // A repeated key replaces the earlier value and doesn't add to it: `deny = ["a"]` and then
    // `deny = []` leaves nothing denied by this file.
    overlay = { ...overlay, ...read }
  }
  return { ok: true, overlay }
}

/** One field, or what is wrong with it. */
function readField(key: string, value: string): Partial<SandboxOverlay> | string {
  switch (key) {
    case 'extends': {
      const text = parseTomlString(value)
      if (!text.ok) return `extends: ${text.error}`
      const profile = parseSandboxProfile(text.value)
      if (profile) return { extends: profile }
      return `unknown sandbox profile \`${text.value}\` (expected workspace, read-only, strict, or off)`
    }
    case 'restrict_network':
      if (value !== 'true' && value !== 'false') return 'restrict_network must be true or false'
      return { restrict_network: value === 'true' }
    case 'read_only':
    case 'read_write':
    case 'deny': {
      const list = parseTomlStringArray(value)
      if (!list.ok) return `${key}: ${list.error}`
      // Checked after the escapes are resolved, so a written `\t` is refused just like a real tab.
      return list.items.some(hasControlCharacters)
        ? `${key}: control characters are not allowed`
        : { [key]: list.items }
    }
    default:
      return `unsupported key \`${key}\``
  }
}

/** Goes through a text and tells of each character outside of quotes. Answers whether a string is open at the end. */
function outsideStrings(text: string, see: (character: string, at: number) => boolean | void): boolean {
  // The quote that opened the current string, or empty outside of one. The other kind of quote is
  // plain text within it.
  let quote = ''
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!
    if (quote) {
      // Only double quotes know escapes. Skipping the next character keeps `\"` from closing the
      // string; in single quotes a backslash is plain text.
      if (character === '\\' && quote === '"') at++
      else if (character === quote) quote = ''
    } else if (character === '"' || character === "'") quote = character
    else if (see(character, at) === false) break
  }
  return quote !== ''
}

/**
 * Cuts at the first # outside of quotes: `"a#b]", # because` keeps `"a#b]", `.
 */
export function stripTomlComment(line: string): string {
  let end = line.length
  outsideStrings(line, (character, at) => {
    if (character !== '#') return true
    end = at
    return false
  })
  return line.slice(0, end)
}

/**
 * Brackets in strings don't count, so `["a#b]",` is still open. The text must also end with the
 * bracket: `["a"] x` isn't complete, though its depth is 0.
 */
export function isTomlArrayComplete(text: string): boolean {
  let depth = 0
  const isOpen = outsideStrings(text, (character) => {
    if (character === '[') depth++
    if (character === ']') depth = Math.max(0, depth - 1)
  })
  return !isOpen && depth === 0 && text.trimEnd().endsWith(']')
}

/**
 * Serves both directions: reading looks up the letter, and `escaped` turns the table round for
 * writing.
 */
const escapes: Record<string, string> = { '"': '"', '\\': '\\', n: '\n', t: '\t', r: '\r' }

export function parseTomlString(given: string): { ok: true; value: string } | Failed {
  const text = given.trim()
  const [quote] = text
  // The length matters because a lone quote both begins and ends with itself.
  if (text.length < 2 || !text.endsWith(quote!) || (quote !== '"' && quote !== "'")) {
    return failed('expected quoted string')
  }
  const inner = text.slice(1, -1)
  if (quote === "'")
    return inner.includes("'") ? failed('unexpected quote in literal string') : { ok: true, value: inner }
  let value = ''
  for (let at = 0; at < inner.length; at++) {
    if (inner[at] === '"') return failed('unexpected unescaped quote')
    if (inner[at] !== '\\') {
      value += inner[at]
      continue
    }
    const next = inner[++at]
    // Reached by `"a\"`: without the outer quotes, nothing follows the backslash.
    if (next === undefined) return failed('unterminated escape sequence')
    // An unknown escape keeps its backslash: `"a\w"` reads as a\w, while `\\` gives a single
    // backslash.
    value += escapes[next] ?? `\\${next}`
  }
  return { ok: true, value }
}

export function parseTomlStringArray(given: string): { ok: true; items: string[] } | Failed {
  const text = given.trim()
  if (!text.startsWith('[') || !text.endsWith(']')) return failed('expected array `[...]`')
  const inner = text.slice(1, -1)
  const pieces: string[] = []
  let from = 0
  outsideStrings(inner, (character, at) => {
    // Answering nothing goes on; only false would stop the walk.
    if (character !== ',') return
    pieces.push(inner.slice(from, at).trim())
    from = at + 1
  })
  // A comma may stand at the end.
  const last = inner.slice(from).trim()
  // Only an empty end is dropped. `["a",]` has one item and `[]` none, but `["a",,"b"]` leaves an
  // empty piece in the middle, which fails below.
  if (last) pieces.push(last)
  const items: string[] = []
  for (const piece of pieces) {
    if (!piece) return failed('unexpected empty array element')
    const item = parseTomlString(piece)
    if (!item.ok) return item
    items.push(item.value)
  }
  return { ok: true, items }
}

// Writing ----------------------------------------------------------------------------------------------------------------

export function serializeSandboxOverlay(overlay: SandboxOverlay): string {
  // The order is fixed and empty lists are left out, so equal overlays give equal text and an
  // empty one gives an empty text. A false `restrict_network` is still written, because it isn't
  // the same as absent.
  const lines = [
    ...(overlay.extends ? [`extends = ${quoteTomlString(overlay.extends)}`] : []),
    ...(overlay.restrict_network === undefined ? [] : [`restrict_network = ${overlay.restrict_network}`]),
    ...(['read_only', 'read_write', 'deny'] as const).flatMap((key) =>
      overlay[key].length ? [`${key} = ${formatTomlStringArray(overlay[key])}`] : [],
    ),
  ]
  return lines.map((line) => `${line}\n`).join('')
}

const escaped = new Map(Object.entries(escapes).map(([letter, character]) => [character, `\\${letter}`]))

/**
 * One pass, so a backslash that was just added isn't escaped again. The pattern must name the same
 * characters as `escapes`, or the lookup finds nothing.
 */
export const quoteTomlString = (text: string) =>
  `"${text.replace(/["\\\n\t\r]/g, (character) => escaped.get(character)!)}"`

export const formatTomlStringArray = (list: readonly string[]) => `[${list.map(quoteTomlString).join(', ')}]`
