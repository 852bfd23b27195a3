/** The line to a tool server on this computer: messages on its input and output, each on a line of its own. */
import type { JSONRPCMessage, Transport } from '@modelcontextprotocol/client'
import type { Clock } from '#core/clock.ts'
import { mark, redactCredentials, redactNamedValue } from '#core/secrets/credentials.ts'
import { createOutput, outputText } from '#engine/run/output.ts'
import type { Run, TalkStart } from '#engine/run/run.ts'
import { createNoise, longestMessage } from './noise.ts'

export interface Pipe extends Transport {
  /** The last that it has complained of, and why it ended if it did so by itself. */
  complaint(): string
}

export type PipeStart = Omit<TalkStart, 'hear' | 'complain'>

export function createPipe(what: PipeStart, { run, clock }: { run: Pick<Run, 'talk'>; clock: Clock }): Pipe {
  const own = Object.entries(what.environment ?? {})
  const secrets = own.flatMap(([name, value]) =>
    value.length > 3 && redactNamedValue(name, value) === mark ? [value] : [],
  )
  const errors = createOutput(4096, 4096)
  const noise = createNoise(clock)
  let line: Buffer[] = []
  let length = 0
  let why = ''
  let talk: Awaited<ReturnType<Run['talk']>> | null = null
  let isClosed = false

  function giveUp(reason: string) {
    why ||= reason
    void pipe.close()
  }

  function hear(chunk: Buffer) {
    for (let from = 0; !isClosed; ) {
      const end = chunk.indexOf(10, from)
      const part = chunk.subarray(from, end < 0 ? undefined : end)
      line.push(part)
      length += part.length
      if (length > longestMessage) return giveUp('It has sent a message that is too long.')
      if (end < 0) return
      from = end + 1
      const text = Buffer.concat(line).toString()
      line = []
      length = 0
      read(text)
    }
  }

  /** What it was asked, and has not answered yet. */
  const open = new Set<unknown>()

  function read(text: string) {
    let message: JSONRPCMessage | null = null
    try {
      message = JSON.parse(text)
    } catch {
      // Some write for people there.
    }
    const isMessage = typeof message === 'object' && message !== null && 'jsonrpc' in message
    const isAwaited = isMessage && 'id' in message! && !('method' in message) && open.delete(message.id)
    if (!isAwaited && noise.isTooMuch(text.length)) return giveUp('It has written far too much.')
    if (isAwaited || (isMessage && 'method' in message!)) pipe.onmessage?.(message!)
  }

  const pipe: Pipe = {
    async start() {
      const begun = await run.talk({
        ...what,
        hear: (chunk) => hear(Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length)),
        complain(chunk) {
          errors.write(chunk)
          if (noise.isTooMuch(chunk.length)) giveUp('It has written far too much.')
        },
      })
      talk = begun
      if (isClosed) begun.stop()
      void begun.ended.then(({ how, exitCode }) => {
        if (!isClosed) why ||= how === 'not_started' ? 'It can’t be started.' : `It has ended (exit code ${exitCode}).`
        void pipe.close()
      })
    },
    async send(message) {
      if (isClosed) throw new Error(why || 'It has ended.')
      if ('method' in message && 'id' in message) open.add(message.id)
      talk?.say(Buffer.from(`${JSON.stringify(message)}\n`))
    },
    async close() {
      if (isClosed) return
      isClosed = true
      line = []
      talk?.stop()
      pipe.onclose?.()
    },
    complaint() {
      // It goes into the conversation, and programs like to name the address that they can't reach, password and all.
      const said = secrets.reduce(
        (text, secret) => text.replaceAll(secret, mark),
        redactCredentials(outputText(errors.read()).trim()),
      )
      // Rows show the first line.
      return [why, said && `server stderr: ${lastLines(said)}`].filter(Boolean).join(' ')
    },
  }
  return pipe
}

/** What it died of stands at the end, often above some lines of where in its code that was. */
function lastLines(text: string) {
  const lines = text.split('\n').filter((line) => line.trim())
  const error = lines.findLast((line) => /error|cannot|can't|not found|failed/i.test(line) && !/^\s+at /.test(line))
  return [error ?? lines.at(-1) ?? '', ...lines.slice(-10)].join('\n')
}
