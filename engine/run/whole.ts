/** Keeps the whole of long outputs in files, for commands to look into: nobody reads all of them at once. */
import { createWriteStream, mkdtempSync, readdirSync, rmSync, type WriteStream } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** What is shorter is read as it is. */
const shortest = 16 * 1024
const longest = 16 * 1024 * 1024
const files = 20

const name = 'ridavuz-output-'

/** Removes what processes have left that were killed. */
function clear() {
  for (const left of readdirSync(tmpdir())) {
    const pid = left.startsWith(name) ? Number.parseInt(left.slice(name.length), 10) : Number.NaN
    if (pid > 0 && !runs(pid)) rmSync(join(tmpdir(), left), { recursive: true, force: true })
  }
}

function runs(pid: number) {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    // It does, but is somebody else's.
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

export interface Whole {
  write(chunk: Buffer): void
  /** Afterwards the file is there as a whole. */
  end(): Promise<void>
  /** Null as long as there is so little that it needs no file. */
  readonly file: string | null
}

export function createWholes() {
  let folder: string | null = null
  let count = 0

  function open(): WriteStream {
    if (!folder) {
      clear()
      const made = mkdtempSync(join(tmpdir(), `${name}${process.pid}-`))
      process.once('exit', () => rmSync(made, { recursive: true, force: true }))
      folder = made
    }
    const tooMany = readdirSync(folder)
      .sort(byNumber)
      .slice(0, 1 - files)
    for (const old of tooMany) rmSync(join(folder, old), { force: true })
    return createWriteStream(join(folder, `${++count}.txt`), { mode: 0o600 })
  }

  return {
    /** Null until there is one. */
    get folder() {
      return folder
    },
    begin(): Whole {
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
    },
  }
}

const byNumber = (a: string, b: string) => Number.parseInt(a, 10) - Number.parseInt(b, 10)
