/*
 * Tries the lock functions and `acquireSingleInstance` on real temporary folders, where the lock
 * is a symbolic link. `createFolder` lays down what an earlier start left, `needs` answers
 * questions about processes, and `start` adds a fake shell and a dialog that records what it was
 * asked. The first group checks how a lock is judged and removed, the last what a start makes of
 * that judgement.
 */
import { readlinkSync, symlinkSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import { createFakeShell } from '#desktop/fake/fakeShell.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { createHostTexts } from '#main/texts/texts.ts'
import { acquireSingleInstance } from './instance.ts'
import { processStartTime, readSingletonLock, removeSingletonLock, singletonLockState } from './lock.ts'

/** A data folder with a lock in it, as another start left it. */
function createFolder({ lock, socket }: { lock?: string; socket?: string }) {
  const userData = temporaryFolder()
  // The link's target is the content of the lock: host, hyphen, process number. It needn't exist
  // as a file, since a symbolic link may point nowhere.
  if (lock) symlinkSync(lock, join(userData, 'SingletonLock'))
  if (socket) symlinkSync(socket, join(userData, 'SingletonSocket'))
  return userData
}

/** Process 5 lives, and began this long after the lock was made. */
const needs = (userData: string, beganAfter: number | null = 0) => ({
  hostname: 'here',
  processes: { isProcessAlive: (pid: number) => pid === 5 },
  // Counted from the lock's own time, so the result doesn't depend on when the test runs. Null
  // stands for a start time that can't be found out.
  processStartTime: async () => (beganAfter === null ? null : readSingletonLock(userData)!.madeAt + beganAfter),
})

describe('the lock in the data folder', () => {
  // A path that exists. With it a lock of another host name counts as held, with `/nowhere` as
  // away.
  const there = '/dev/null'
  // A row without a fourth entry passes undefined, which becomes 0 by default, while null stays
  // null. The limit lies at 2000 ms: a process that began 2001 ms after the lock can't have made
  // it.
  test.each<[what: string, folder: Parameters<typeof createFolder>[0], state: string, beganAfter?: number | null]>([
    ['is missing', {}, 'none'],
    ['names no host', { lock: '-5' }, 'none'],
    ['names no process', { lock: 'here-five' }, 'none'],
    ['is held', { lock: 'here-5' }, 'held'],
    ['is held by a process whose start nobody knows', { lock: 'here-5' }, 'held', null],
    ['has a dead holder', { lock: 'here-6' }, 'stale'],
    ['was made just before its holder began', { lock: 'here-5' }, 'held', 2000],
    ['is older than the process of that number', { lock: 'here-5' }, 'stale', 2001],
    ['belongs to another computer', { lock: 'other-host-5', socket: '/nowhere' }, 'away'],
    ['has the old name of this computer', { lock: 'other-host-5', socket: there }, 'held'],
  ])('%s', async (_, folder, state, beganAfter) => {
    const userData = createFolder(folder)
    expect(await singletonLockState(readSingletonLock(userData), needs(userData, beganAfter))).toBe(state)
  })

  test('is removed only while it is the one that was read', () => {
    const userData = createFolder({ lock: 'here-5' })
    const read = readSingletonLock(userData)!
    // Plays a lock that was replaced between reading and removing; the new one has to stay.
    removeSingletonLock(userData, { ...read, target: 'here-6' })
    expect(readlinkSync(join(userData, 'SingletonLock'))).toBe('here-5')
    removeSingletonLock(userData, read)
    expect(readSingletonLock(userData)).toBeNull()
  })
})

test('a process knows when it began', async () => {
  const began = (await processStartTime(process.pid))!
  // `uptime` counts seconds, hence the factor 1000. Two seconds of leeway allow for coarse start
  // times.
  expect(Math.abs(began - (Date.now() - process.uptime() * 1000))).toBeLessThan(2_000)
  expect(await processStartTime(2 ** 30)).toBeNull()
})

describe('a start', () => {
  async function start(folder: Parameters<typeof createFolder>[0], { instance = 'granted' as const, answer = 0 } = {}) {
    const userData = createFolder(folder)
    const shell = createFakeShell({ dataFolder: userData, instance })
    const { clock } = shell
    const asked: { message: string; buttons: string[] }[] = []
    const mayRun = await acquireSingleInstance({
      ...needs(userData),
      shell,
      clock,
      userData,
      texts: createHostTexts({ userData, localeFolder: userData, languages: () => ['en'] }),
      // The answer is the index of the chosen button, so 0 is the first.
      async showStartupDialog({ message, buttons }) {
        asked.push({ message, buttons })
        return answer
      },
    })
    // Read after the call, so it shows whether the old lock was cleared away.
    return { mayRun, asked, locked: readSingletonLock(userData) !== null }
  }

  test('clears away what a dead instance left', async () => {
    expect(await start({ lock: 'here-6' })).toEqual({ mayRun: true, asked: [], locked: false })
  })

  test.each([
    ['Open here', 0, { mayRun: true, locked: false }],
    ['Quit', 1, { mayRun: false, locked: true }],
  ])('asks before it takes a folder from another computer: %s', async (_, answer, then) => {
    // Quote, slash and the direction mark are stripped, leaving `other-` and 80 times x. The cut
    // at 64 characters keeps 6 + 58.
    const started = await start({ lock: `o"/th\u202Eer-${'x'.repeat(80)}-5` }, { answer })
    expect(started).toEqual({
      asked: [
        {
          message: `Ridavuz may still be open on “other-${'x'.repeat(58)}”.`,
          buttons: ['Open here', 'Quit'],
        },
      ],
      ...then,
    })
  })

  test('says nothing when the one that runs has taken over, and explains itself when nobody answers', async () => {
    // The cast is needed because `as const` narrows the parameter to `'granted'`.
    const refused = { instance: 'refused' } as never
    const path = join(temporaryFolder(), 'socket')
    // Nothing listens at the path yet, so the connection fails and the dialog appears.
    expect((await start({ lock: 'here-5', socket: path }, refused)).asked).toMatchObject([
      { message: 'Ridavuz couldn’t open.', buttons: ['Quit'] },
    ])
    const server = createServer().listen(path)
    onTestFinished(() => void server.close())
    // Without this wait the start might connect before the server listens.
    await new Promise((listens) => server.once('listening', listens))
    expect(await start({ lock: 'here-5', socket: path }, refused)).toEqual({ mayRun: false, asked: [], locked: true })
  })
})
