/** Asks what is published, fetches it beside the program that runs, and puts it in its place. */
import { createHash } from 'node:crypto'
import {
  chmodSync,
  closeSync,
  copyFileSync,
  createReadStream,
  fsyncSync,
  linkSync,
  openSync,
  readdirSync,
  renameSync,
  type Stats,
  statSync,
} from 'node:fs'
import { open, statfs } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { type Clock, pause } from '#core/clock.ts'
import { isNewerVersion } from '#core/versionOrder.ts'
import { describeFailure, type Fetch } from '#main/engine/handshake.ts'
import { removeFile } from '#main/files/files.ts'
import type { UpdateFeed } from './feed.ts'
import { type Channel, isSigned, Release } from './release.ts'
import { wayBackFrom } from './wayBack.ts'

export interface UpdateClientNeeds {
  feed: UpdateFeed
  clock: Clock
  fetch: Fetch
  /** The version that runs. */
  version: string
}

export type CheckOutcome =
  | { kind: 'none' }
  | { kind: 'found'; release: Release }
  /** 'unpublished': there is nothing at all for this channel. */
  | { kind: 'failed'; reason: 'check' | 'unpublished'; detail: string }

export type DownloadOutcome =
  { kind: 'done' } | { kind: 'failed'; reason: 'download' | 'mismatch' | 'space'; detail: string }

export type UpdateClient = ReturnType<typeof createUpdateClient>

const answerLimitMs = 30_000
const longestAnnouncement = 256 * 1024
/** A download is taken up again until it got nowhere so many times in a row. */
const vainTries = 3
const restMs = 2000

/** It won't get better by trying again. */
class Refusal extends Error {
  readonly reason: 'mismatch' | 'space'
  constructor(reason: Refusal['reason'], detail: string) {
    super(detail)
    this.reason = reason
  }
}

export function createUpdateClient({ feed, clock, fetch, version }: UpdateClientNeeds) {
  const { program } = feed
  const folder = dirname(program)
  const beginning = `.${basename(program)}.new-`
  const nameOf = ({ sha512 }: Release) => `${beginning}${sha512.slice(0, 16)}`
  const pathOf = (release: Release) => join(folder, nameOf(release))
  /** The person may have put another version there by hand, perhaps a newer one. */
  const look = () => {
    const found = lookAt(program)
    return found && `${found.mtimeMs} ${found.size}`
  }
  const running = look()

  /** An answer that must come, and then go on coming. */
  async function request(url: URL, headers: Record<string, string>, signal: AbortSignal) {
    const silent = new AbortController()
    let cancel = () => {}
    const heard = () => {
      cancel()
      cancel = clock.after(answerLimitMs, () => silent.abort(new Error('The server is silent.')))
    }
    heard()
    const answer = await fetch(url, { headers, signal: AbortSignal.any([signal, silent.signal]) }).catch((error) => {
      cancel()
      throw error
    })
    async function* pieces() {
      try {
        for await (const piece of answer.body ?? []) {
          heard()
          yield piece as Uint8Array
        }
      } finally {
        cancel()
      }
    }
    return { answer, pieces }
  }

  async function check(channel: Channel, signal: AbortSignal): Promise<CheckOutcome> {
    const failed = (detail: string, reason: 'check' | 'unpublished' = 'check') =>
      ({ kind: 'failed', reason, detail }) as const
    try {
      const url = new URL(`${channel}.json`, feed.url)
      const { answer, pieces } = await request(url, { 'cache-control': 'no-cache' }, signal)
      const read: Uint8Array[] = []
      let length = 0
      for await (const piece of pieces()) {
        length += piece.length
        if (length > longestAnnouncement) return failed('The feed says too much.')
        read.push(piece)
      }
      if (answer.status === 404) return failed('The feed has no such channel.', 'unpublished')
      if (!answer.ok) return failed(`The feed answered ${answer.status}.`)
      const release = Release.parse(JSON.parse(Buffer.concat(read).toString()))
      if (!isNewerVersion(release.version, version)) return { kind: 'none' }
      if (channel === 'latest' && release.version.includes('-')) return failed('The stable feed named a prerelease.')
      return { kind: 'found', release }
    } catch (error) {
      return failed(describeFailure(error))
    }
  }

  /** What was fetched before a cut stays, and the next try goes on behind it. */
  async function download(
    release: Release,
    signal: AbortSignal,
    progress: (percent: number) => void,
  ): Promise<DownloadOutcome> {
    const path = pathOf(release)
    try {
      if (!isSigned(release, feed.key)) throw new Refusal('mismatch', 'The signature is wrong.')
      removeOthers(nameOf(release))
      for (let vain = 0; sizeOf(path) < release.size; ) {
        const before = sizeOf(path)
        const failure = await fetchRest(release, path, signal, progress).catch((error) => error)
        signal.throwIfAborted()
        if (failure instanceof Refusal) throw failure
        vain = sizeOf(path) > before ? 0 : vain + 1
        if (vain === vainTries) throw failure ?? new Error('The server sends nothing.')
        if (failure) await pause(clock, restMs)
        signal.throwIfAborted()
      }
      if (await isSound(release)) return { kind: 'done' }
      throw new Refusal('mismatch', 'The checksum is wrong.')
    } catch (error) {
      const reason = error instanceof Refusal ? error.reason : 'download'
      if (error instanceof Refusal) removeFile(path)
      return { kind: 'failed', reason, detail: describeFailure(error) }
    }
  }

  async function fetchRest(
    { file, size }: Release,
    path: string,
    signal: AbortSignal,
    progress: (percent: number) => void,
  ) {
    let had = sizeOf(path)
    const { bavail, bsize } = await statfs(folder)
    if (bavail * bsize < size - had) throw new Refusal('space', 'There is no room for it.')
    const url = new URL(encodeURIComponent(file), feed.url)
    const wanted = { 'accept-encoding': 'identity', ...(had > 0 && { range: `bytes=${had}-` }) }
    const { answer, pieces } = await request(url, wanted, signal)
    const goesOn = answer.status === 206 && answer.headers.get('content-range')?.startsWith(`bytes ${had}-`)
    if (!goesOn && answer.status !== 200) {
      await answer.body?.cancel()
      throw new Error(`The feed answered ${answer.status}.`)
    }
    if (!goesOn) had = 0
    const target = await open(path, goesOn ? 'a' : 'w', 0o600)
    try {
      for await (const piece of pieces()) {
        had += piece.length
        if (had > size) throw new Refusal('mismatch', 'It is longer than published.')
        await target.appendFile(piece)
        progress((100 * had) / size)
      }
      // Power that fails after the installation must not leave an empty program.
      await target.sync()
    } catch (error) {
      const isFull = ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '')
      throw isFull ? new Refusal('space', describeFailure(error)) : error
    } finally {
      await target.close()
    }
  }

  /** Those of versions that nobody waits for any more. */
  function removeOthers(but: string) {
    for (const name of readdirSync(folder)) {
      if (name.startsWith(beginning) && name !== but) removeFile(join(folder, name))
    }
  }

  async function isSound(release: Release) {
    const path = pathOf(release)
    if (sizeOf(path) !== release.size) return false
    const sum = createHash('sha512')
    await pipeline(createReadStream(path), sum)
    return sum.digest('hex') === release.sha512
  }

  /** It may have lain there for days. */
  async function verify(release: Release) {
    if (await isSound(release)) return
    removeFile(pathOf(release))
    throw new Error('What was downloaded has changed since.')
  }

  /**
   * Puts the new version in the old one's place, which stays beside it. At no moment is there none. `begins` is called
   * when all is ready for that.
   */
  function install(release: Release, begins: () => void) {
    const path = pathOf(release)
    const wayBack = wayBackFrom(program)
    const { old } = wayBack
    if (look() !== running) throw new Error('The program is another one since.')
    chmodSync(path, statSync(program).mode)
    removeFile(old)
    try {
      keepBeside(old)
      begins()
      renameSync(path, program)
    } catch (error) {
      removeFile(old)
      throw error
    }
    return { executable: program, wayBack }
  }

  function keepBeside(old: string) {
    try {
      linkSync(program, old)
    } catch {
      // Some disks have no links. What may have to come back must not be lost with the power.
      copyFileSync(program, old)
      const copy = openSync(old, 'r+')
      fsyncSync(copy)
      closeSync(copy)
    }
  }

  return { check, download, verify, install }
}

const lookAt = (path: string) => statSync(path, { throwIfNoEntry: false }) as Stats | undefined
const sizeOf = (path: string) => lookAt(path)?.size ?? 0
