/**
 * Keeps the whole of long outputs in files, for commands to look into: nobody reads all of them at once. Conversations
 * don't reach equally far, so none may see what another has read. Each file has a name that can't be guessed, and shows
 * only to a command that says it.
 */
import { randomBytes } from 'node:crypto'
import { createWriteStream, readdirSync, rmSync, type WriteStream } from 'node:fs'
import { join } from 'node:path'
import { ownFolder } from './temporary.ts'

/** What is shorter is read as it is. */
const shortest = 16 * 1024
const longest = 16 * 1024 * 1024
const files = 20

let count = 0

export interface Whole {
  write(chunk: Buffer): void
  /** Afterwards the file is there as a whole. */
  end(): Promise<void>
  /** Null as long as there is so little that it needs no file. */
  readonly file: string | null
}

function open(): WriteStream {
  const folder = ownFolder('output')
  const tooMany = readdirSync(folder)
    .sort(byNumber)
    .slice(0, 1 - files)
  for (const old of tooMany) rmSync(join(folder, old), { force: true })
  return createWriteStream(join(folder, `${++count}-${randomBytes(12).toString('hex')}.txt`), { mode: 0o600 })
}

/** The files that a command line names. */
export function outputsNamedIn(line: string): string[] {
  if (!line.includes('ridavuz-output-')) return []
  const folder = ownFolder('output')
  return readdirSync(folder)
    .filter((file) => line.includes(file))
    .map((file) => join(folder, file))
}

export function keepWhole(): Whole {
  let early: Buffer[] = []
  let size = 0
  let stream: WriteStream | null = null
  let isLost = false
  const lose = () => {
    isLost = true
  }
  return {
    write(chunk) {
      if (isLost || size >= longest) return
      size += chunk.length
      early.push(chunk)
      if (size <= shortest) return
      try {
        stream ??= open().on('error', lose)
      } catch {
        // A full disk, for one: then there are the two ends.
        return lose()
      }
      for (const one of early) stream.write(one)
      early = []
    },
    end: () => new Promise((done) => (stream && !isLost ? stream.end(() => done()) : done())),
    get file() {
      return stream && !isLost ? String(stream.path) : null
    },
  }
}

const byNumber = (a: string, b: string) => Number.parseInt(a, 10) - Number.parseInt(b, 10)
