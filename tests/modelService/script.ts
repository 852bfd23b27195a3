/**
 * What a stand-in model does is written in the message that it gets, so a test reads like the conversation it makes:
 *
 *     play
 *     think I should look first.
 *     say Let me see.
 *     call read_file {"path":"a.txt"}
 *     then
 *     say It says hello.
 *
 * `then` ends one answer; the next request of the same conversation gets the next part. Several calls in one part come
 * together.
 *
 *     think, say TEXT       a thought, words (`\n` breaks a line)        long 200     so many words
 *     call NAME {…}         a tool call                                  clock 50     so many times of day, in milliseconds
 *     pace 20               milliseconds between the pieces              wait 500     a pause; `keep 500` with signs of life
 *     full                  the answer ends for its length; a call right before it stays without its end
 *     filter                the service ends it because of what it says
 *     fail, cut, close      an error event, a dropped line, a polite end before the end
 *     silent                not a word, and no end
 *     refuse 429 7 2 TYPE   status, `retry-after`, how often, what the service calls it
 *
 * Who asks the very same again after a failure gets the part without it.
 */
export type Act =
  | { do: 'think' | 'say'; text: string }
  | { do: 'call'; name: string; input: string }
  | { do: 'clock'; count: number }
  | { do: 'pace' | 'wait' | 'keep'; ms: number }
  | { do: 'refuse'; status: number; after: string; times: number; type: string }
  | { do: 'full' | 'filter' | 'fail' | 'cut' | 'close' | 'silent' }

export function readScript(text: string): Act[][] | null {
  // Of several messages that became one, the newest counts.
  const start = [...text.matchAll(/^play\r?\n/gm)].at(-1)
  if (!start) return null
  const parts: Act[][] = [[]]
  for (const line of text.slice(start.index + start[0].length).split(/\r?\n/)) {
    const [, word = '', rest = ''] = /^\s*(\S+) ?(.*)$/.exec(line) ?? []
    if (word === 'then') parts.push([])
    else parts.at(-1)!.push(...readAct(word, rest))
  }
  return parts
}

function readAct(word: string, rest: string): Act[] {
  const [first = '', second = '', third = '', fourth = ''] = rest.split(' ')
  switch (word) {
    case 'think':
    case 'say':
      return [{ do: word, text: rest.replaceAll('\\n', '\n') }]
    case 'long':
      return [{ do: 'say', text: Array.from({ length: Number(first) }, (_, at) => `word${at}`).join(' ') }]
    case 'call':
      return [{ do: 'call', name: first, input: rest.slice(first.length).trim() || '{}' }]
    case 'clock':
      return [{ do: 'clock', count: Number(first) }]
    case 'pace':
    case 'wait':
    case 'keep':
      return [{ do: word, ms: Number(first) }]
    case 'refuse':
      return [{ do: 'refuse', status: Number(first), after: second, times: Number(third || 1), type: fourth }]
    case 'full':
    case 'filter':
    case 'fail':
    case 'cut':
    case 'close':
    case 'silent':
      return [{ do: word }]
    default:
      return []
  }
}

/** Some letters at a time, as models write. */
export const piecesOf = (text: string) => text.match(/\s*\S{1,6}|\s+/g) ?? []
