/** How a later start reaches the instance that runs: it hands over what it was asked to do, and hears what became of it. */
import { createServer, connect as open } from 'node:net'
import type { Clock } from '#core/clock.ts'

/** What somebody asked for by starting the application. */
export interface Start {
  arguments: string[]
  folder: string
}

/** 'taken': the holder has it. 'trying': it doesn't hold anything yet. */
type Says = 'taken' | 'trying'

export interface Door {
  /** From now on starts are taken. */
  hold(): void
  close(): void
}

const patienceMs = 5_000

/** Listens on a socket or pipe; rejects with `EADDRINUSE` when somebody else does. */
export function openDoor(path: string, heard: (start: Start) => void): Promise<Door> {
  let holding = false
  const server = createServer((visitor) => {
    let text = ''
    visitor.setEncoding('utf8').on('error', () => {})
    visitor.on('data', (more: string) => {
      text += more
      if (!text.endsWith('\n')) return
      const start = read(text)
      const says: Says = holding ? 'taken' : 'trying'
      visitor.end(`${says}\n`)
      if (holding && start) heard(start)
    })
  })
  return new Promise((done, failed) => {
    server.once('error', failed)
    server.listen(path, () => {
      server.on('error', () => {})
      done({
        hold: () => {
          holding = true
          // Until here the process may have nothing else to live for.
          server.unref()
        },
        close: () => void server.close(),
      })
    })
  })
}

/** Nobody listens there any more. Any other failure says that somebody does. */
const dead = new Set(['ECONNREFUSED', 'ENOENT', 'ENOTDIR', 'ENOTSOCK', 'EACCES'])

/**
 * Hands a start over. Who listens but doesn't answer is alive, and may only be busy: its socket keeps the words until it
 * reads them. Who hangs up is about to end, or to say more when asked again.
 */
export function knock(path: string, start: Start, clock: Clock): Promise<Says | 'dead'> {
  return new Promise((done) => {
    const visitor = open(path)
    let text = ''
    const end = (says: Says | 'dead') => {
      cancel()
      // Not destroyed: what was sent stays readable.
      visitor.end()
      visitor.unref()
      done(says)
    }
    const cancel = clock.after(patienceMs, () => end('taken'))
    visitor.setEncoding('utf8')
    visitor.on('connect', () => void visitor.write(`${JSON.stringify(start)}\n`))
    visitor.on('data', (more: string) => {
      text += more
      if (text.endsWith('\n')) end(text.trim() === 'taken' ? 'taken' : 'trying')
    })
    visitor.on('error', ({ code = '' }: NodeJS.ErrnoException) => end(dead.has(code) ? 'dead' : 'trying'))
    visitor.on('close', () => end('trying'))
  })
}

function read(text: string): Start | null {
  try {
    const { arguments: given, folder } = JSON.parse(text) as Partial<Start>
    const fits = Array.isArray(given) && given.every((item) => typeof item === 'string') && typeof folder === 'string'
    return fits ? { arguments: given, folder } : null
  } catch {
    return null
  }
}
