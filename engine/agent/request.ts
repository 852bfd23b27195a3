import { readWish, type Wish } from './wish.ts'

/** What a person asks for in a few plain words. */
export type Request =
  | { do: 'list'; path: string }
  | { do: 'read'; path: string }
  | { do: 'find'; text: string; path: string }
  | { do: 'write'; path: string; content: string }
  | { do: 'run'; command: string }
  | OwnRequest
  | { do: 'routine'; wish: Wish | { rrule: null } }
  | { do: 'ask' }
  | { do: 'stop' }
  | { do: 'tour' }

/** To run what each folder has a command of its own for. */
export interface OwnRequest {
  do: 'own'
  what: 'test' | 'start' | 'build'
  /** And to put right what fails. */
  fixes: boolean
}

/** Words around a request that change nothing about it. */
const polite =
  /^(?:(?:please|hey|hi|hello|ok(?:ay)?|so|now|then|and|just|could you|can you|would you|will you|i want you to|i'd like you to|let'?s|go ahead and|you)(?=[\s,:!.])[\s,:!.]*)+/i
const afterwards = /(?:[\s,]+(?:please|now|for me|thanks|thank you))+[.!?]*$/i

/** Forgiving about case, quotes and politeness. What it doesn't know is a wish to look around. */
export function readRequest(prompt: string): Request {
  const words = prompt.trim().replace(polite, '')
  const wish = readWish(words)
  if (wish) return { do: 'routine', wish }
  const [, verb = '', gap = '', rest = ''] = /^([a-z$>]+)(\s*:?\s*)([\s\S]*)$/i.exec(words) ?? []
  const short = rest.replace(afterwards, '').trim()
  switch (verb.toLowerCase()) {
    case 'stop':
    case 'cancel':
    case 'halt':
      return short.length < 20 ? { do: 'stop' } : { do: 'tour' }
    case 'list':
    case 'ls':
    case 'dir':
      return { do: 'list', path: folderIn(short) }
    case 'read':
    case 'cat':
    case 'open':
    case 'show':
    case 'view':
    case 'print':
      return readPath(short, verb.toLowerCase())
    case 'find':
    case 'search':
    case 'grep':
      return readSearch(short)
    case 'write':
    case 'create':
    case 'save':
      return readWriting(rest)
    case 'run':
    case 'execute':
    case '$':
    case '>': {
      const isLiteral = gap.includes(':') || verb.length === 1
      const what = isLiteral ? undefined : ownThing(short)
      if (what) return { do: 'own', what, fixes: /\b(?:fix|mend|repair|debug)\b/i.test(short) }
      const command = withoutFence(isLiteral ? rest : short)
      return command ? { do: 'run', command } : { do: 'tour' }
    }
    case 'ask':
      return { do: 'ask' }
    default:
      return { do: 'tour' }
  }
}

const ownThings = {
  test: /^(?:(?:the|all|my|its|whole|entire|unit)\s+)*(?:tests|test suite)(?=[.,;!?]*(?:\s|$))|^the test[.!]?$/i,
  start: /^(?:the|my|its)\s+(?:app|program|project|server|site)[.!]?$/i,
  build: /^(?:the|my|its)\s+build[.!]?$/i,
}

/** "the tests", "the test suite and fix what fails", "my app": words for a command, and none themselves. */
const ownThing = (text: string) => (['test', 'start', 'build'] as const).find((what) => ownThings[what].test(text))

/** "all files in the folder src", "src/", "" */
function folderIn(text: string): string {
  const filler =
    /^(?:(?:me|all|the|my|this|every|files?|folders?|director(?:y|ies)|contents?|everything|things|workspace|project|here|there|of|in|inside|under|what|is|are)(?=[\s:?.]|$)[\s:?]*)+/i
  return pathIn(text.replace(filler, '').replace(/[?!]+$/, '')) || '.'
}

function readPath(text: string, verb: string): Request {
  const path = pathIn(text.replace(/^(?:(?:me|the|my|file|contents? of)\s+)+/i, '').replace(/(?<=[^./])[.?!]+$/, ''))
  // "show me around" and "open your eyes" name no file.
  const named = /^["'`“@]/.test(text) || /[./\\]/.test(path) || verb === 'read' || verb === 'cat'
  return path && named ? { do: 'read', path } : { do: 'tour' }
}

function readSearch(text: string): Request {
  const rest = text.replace(/^(?:(?:for|the text|the word|all|every|everything with)\s+)+/i, '')
  const quoted = /^(["'`“])([\s\S]+?)["'`”](?:\s+(?:in|inside|under)\s+(.+))?[?.!]*$/.exec(rest)
  if (quoted) return { do: 'find', text: quoted[2]!, path: pathIn(quoted[3] ?? '') }
  const placed = /^([\s\S]+?)\s+(?:in|inside|under)\s+(@.+|["'`]?[^\s"'`]*[./][^\s"'`]*["'`]?)$/.exec(rest)
  if (placed) return { do: 'find', text: placed[1]!, path: pathIn(placed[2]!) }
  return rest ? { do: 'find', text: rest, path: '' } : { do: 'tour' }
}

function readWriting(text: string): Request {
  const named =
    /^(?:(?:a|an|the|to|into|new|file|called|named)\s+)*@?(?:(["'`“])(.+?)["'`”]|([^:\n"'`]+?))\s*:[ \t]*([\s\S]*)$/i.exec(
      text,
    )
  const path = (named?.[2] ?? named?.[3] ?? '').trim()
  if (!named || !path) return { do: 'tour' }
  const content = withoutFence(named[4]!.replace(/^\r?\n/, ''), false)
  // Files of text end with a line break; whoever gave none meant one.
  return { do: 'write', path, content: content && !content.endsWith('\n') ? `${content}\n` : content }
}

/** A path as it was typed, or as the composer mentions one: `@src/a.ts`, `@"a b.txt"`. In quotes, "@" belongs to the name. */
const pathIn = (text: string) => unquote(text.trim().replace(/^@/, ''))

const unquote = (text: string) => {
  const bare = text.trim()
  return /^(["'`“]).*["'`”]$/s.test(bare) ? bare.slice(1, -1).trim() : bare
}

/** What stands in a code block or in quotes, for itself. */
function withoutFence(text: string, quotes = true): string {
  const fenced = /^\s*(`{3,})[^\n`]*\n([\s\S]*?)\n?\1\s*$/.exec(text)
  if (fenced) return fenced[2]!
  const quoted = quotes && /^\s*(`|"|'|“)([^`"'“”]+)(?:`|"|'|”)[.!]?\s*$/.exec(text)
  return quoted ? quoted[2]! : quotes ? text.trim() : text
}
