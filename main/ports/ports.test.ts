/*
 * Checks how listening ports are found and told, from the pure steps up to a real server. The
 * first tests feed text or plain sockets to the builder of listeners, the family walk, the choice
 * of a place and the parser of Linux tables. The macOS and Windows readers then run with canned
 * program output, so they need neither system. The last two go through the `vl:ports-list`
 * handler, once with an invented computer and once, on Linux only, with real processes.
 */
import { createServer, type Server } from 'node:net'
import { spawn } from 'node:child_process'
import { realpathSync } from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { PortListener } from '#core/records/terminals.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { Socket } from './computer.ts'
import { findFamily, type Origin, parseFamilies } from './family.ts'
import { createLinux, parseSockets } from './linux.ts'
import { buildListeners } from './listeners.ts'
import { createMac } from './mac.ts'
import { createPorts, placeOf } from './ports.ts'
import { createWindows } from './windows.ts'

/** "7 127.0.0.1:80" is process 7 on that address; those from 100 on belong to another place. */
function listen(...sockets: string[]) {
  const all = sockets.map((socket): Socket => {
    const [, pid, address, port] = /^(\d+) (.+):(\d+)$/.exec(socket)!
    return { pid: Number(pid), name: 'node', address: address!, port: Number(port) }
  })
  // Every process is in the family, including those from 100 on, so that these count as strangers
  // on a port and aren't dropped as unknown.
  const family = new Map(all.map(({ pid }): [number, Origin] => [pid, { from: 'engine' }]))
  // Puts a listener into one line: process, addresses, reach and address to open, with a final "?"
  // when it is ambiguous.
  const told = ({ pid, reach, addresses, url, ambiguous }: PortListener) =>
    `${pid} ${addresses.join(' ')} ${reach} ${url}${ambiguous ? ' ?' : ''}`
  return buildListeners(all, family, '/place', (pid) => pid < 100).map(told)
}

// The last case has two processes of the same place on one port with different addresses: both are
// marked, and process 1 comes first although it was given second.
test.each([
  [['1 *:3000'], ['1 * all http://127.0.0.1:3000/']],
  [['1 [::1]:5173', '1 127.0.0.1:5173'], ['1 127.0.0.1 [::1] local http://127.0.0.1:5173/']],
  [['1 [::]:8080'], ['1 [::] all http://[::1]:8080/']],
  [['1 10.0.0.5:80'], ['1 10.0.0.5 address http://10.0.0.5:80/']],
  [['1 127.0.0.1:3000', '100 0.0.0.0:3000'], ['1 127.0.0.1 local http://127.0.0.1:3000/ ?']],
  [['1 127.0.0.1:3000', '1 [::1]:3000', '100 127.0.0.1:3000'], ['1 127.0.0.1 [::1] local http://[::1]:3000/']],
  [
    ['2 127.0.0.1:4000', '1 [::1]:4000'],
    ['1 [::1] local http://[::1]:4000/ ?', '2 127.0.0.1 local http://127.0.0.1:4000/ ?'],
  ],
])('%j is told as %j', (sockets, listeners) => {
  expect(listen(...sockets)).toEqual(listeners)
})

test('what a window has started is what lies below its shells and its Engine, and each only once', () => {
  // Process 5 is its own parent and is skipped, since it would otherwise be its own child. Process
  // 99 hangs below 1, which is no root, so it must not appear.
  const childrenOf = parseFamilies('  1 0\n10 1\n11 10\n12 11\n 20 1\n21 20\n30 21\n5 5\n99 1\n')
  const shells = [
    { pid: 10, place: '/a' },
    { pid: 30, place: '/b' },
  ]
  const family = findFamily({ shells, engine: 20 }, childrenOf)
  const told = [...family].map(([pid, origin]) => `${pid} ${origin.from === 'terminal' ? origin.place : 'engine'}`)
  // Process 30 lies below the Engine by way of 21, but shells are walked first and the first
  // origin stays. The Engine's own process 20 is absent, because its walk begins with its
  // children.
  expect(told).toEqual(['10 /a', '11 /a', '12 /a', '30 /b', '21 engine'])
})

// The worktree `one` isn't in the list given below; its place comes from the folder's name under
// `.ridavuz/worktrees`. `/w/own` is a listed worktree inside the root but outside that folder, so
// it belongs to neither. `/wider` merely begins with the same letters as `/w`.
test.each([
  ['/w', '/w', '/w'],
  ['/w/deep', '/w', '/w'],
  ['/w/.ridavuz/worktrees/one/src', '/w', '/w/.ridavuz/worktrees/one'],
  ['/beside/src', '/beside', '/beside'],
  ['/beside/src', '/w', null],
  ['/w/own/src', '/w', null],
  ['/wider', '/w', null],
])('the Engine’s program in %s, asked for %s, belongs to %s', (folder, place, belongs) => {
  expect(placeOf(folder, { root: '/w', place }, ['/w', '/beside', '/w/own'])).toBe(belongs)
})

test('addresses as Linux writes them', () => {
  // The port is hexadecimal: 1F90 is 8080. The tenth field, 77, is the inode by which a process's
  // open socket would be matched.
  const line = (address: string, state = '0A') => `\n 0: ${address}:1F90 00000000:0000 ${state} 0:0 00:0 0 0 0 77 1`
  // The parser drops the first line as a heading, so `head` has to stand there.
  const read = (text: string) =>
    [...parseSockets(`head${text}`).values()].map(({ address, port }) => `${address}:${port}`)
  // The four bytes 01 00 00 7F are reversed to 7F 00 00 01, which is 127.0.0.1.
  expect(read(line('0100007F'))).toEqual(['127.0.0.1:8080'])
  // Each group of four is reversed by itself, so only the last one, 01000000, becomes 00000001.
  expect(read(line('00000000000000000000000001000000'))).toEqual(['[::1]:8080'])
  // An IPv4 address inside an IPv6 one is told as plain IPv4.
  expect(read(line('0000000000000000FFFF00000100007F'))).toEqual(['127.0.0.1:8080'])
  expect(read(line('0100007F', '01'))).toEqual([])
})

test('macOS and Windows say it in their own words', async () => {
  const mac = createMac({
    clock: systemClock,
    find: (paths) => paths[0]!,
    // `lsof` answers two questions here, and the argument `cwd` tells which. The line `nbroken`
    // has no port and must be left out.
    run: async (path, args) => {
      if (path.endsWith('ps')) return ' 7 1\n'
      return args.includes('cwd') ? 'p7\nn/w\n' : 'p7\ncnode\nn*:3000\nn[::1]:3001\nnbroken\n'
    },
  })
  expect((await mac.families())!(1)).toEqual([7])
  expect((await mac.sockets([7]))!.map(({ address, port }) => `${address} ${port}`)).toEqual(['* 3000', '[::1] 3001'])
  expect([...(await mac.folders([7]))]).toEqual([[7, '/w']])

  const windows = createWindows({
    clock: systemClock,
    environment: {},
    // Null for the connections makes both shells fail, so the reader has to fall back to netstat.
    async run(path, args) {
      if (path.endsWith('netstat.exe')) return '  TCP    [::]:445    [::]:0    LISTENING    7\n  TCP a b ESTABLISHED 7'
      return args.at(-1)!.includes('Win32_Process') ? '7 1 node.exe\r\n' : null
    },
  })
  // Names are remembered from this call; without it the socket below would have an empty name.
  await windows.families()
  expect(await windows.sockets([7])).toEqual([{ pid: 7, name: 'node.exe', address: '[::]', port: 445 }])
})

test('a program that is just being started doesn’t have the Engine’s port', async () => {
  // Process 21 is a child that still shows the Engine's own endpoint, so its socket is dropped by
  // address and port. Process 22 has an endpoint of its own and stays.
  const sockets = [
    { pid: 20, name: 'node', address: '127.0.0.1', port: 9000 },
    { pid: 21, name: 'node', address: '127.0.0.1', port: 9000 },
    { pid: 22, name: 'vite', address: '127.0.0.1', port: 3000 },
  ]
  const { handlers } = createPorts({
    ...{ clock: systemClock, environment: {}, system: 'linux' as const },
    computer: {
      families: async () => parseFamilies('21 20\n22 20\n'),
      sockets: async (pids) => sockets.filter(({ pid }) => pids.includes(pid)),
      folders: async (pids) => new Map(pids.map((pid) => [pid, '/w'])),
    },
    terminals: {
      terminalPlace: async () => ({ root: '/w', place: '/w' }),
      terminalShells: () => [],
      gitWorktreePaths: async () => [],
    },
  })
  const answer = await handlers['vl:ports-list']({ engine: { pid: 20 } } as WindowContext, null)
  expect(answer).toMatchObject({ listeners: [{ pid: 22, port: 3000 }] })
})

test.runIf(process.platform === 'linux')(
  'a real server below a shell is found, with one look for all who ask',
  async () => {
    const folder = realpathSync(temporaryFolder())
    // Port 0 lets the system choose a free one, and the script prints which it got.
    const script = 'const s = require("net").createServer().listen(0, "127.0.0.1", () => console.log(s.address().port))'
    // The trailing `:` gives the shell something left to do, so it stays as the parent and doesn't
    // turn into the server. Being detached, it leads a process group of its own.
    const shell = spawn('/bin/sh', ['-c', `"${process.execPath}" -e '${script}'; :`], {
      stdio: ['ignore', 'pipe', 'ignore'],
      detached: true,
    })
    // The negative number kills the whole group, the server included, and not just the shell.
    onTestFinished(() => void process.kill(-shell.pid!, 'SIGKILL'))
    // This process listens too, but it isn't below the shell, so its port must not add a second
    // listener to the answer.
    const own: Server = createServer().listen(0, '127.0.0.1')
    onTestFinished(() => void own.close())
    // Once the port has been printed, the server is already listening, so the look can't come too
    // early.
    const port = await new Promise<number>((done) => shell.stdout.once('data', (text) => done(Number(text))))

    let looks = 0
    const linux = createLinux()
    const { handlers } = createPorts({
      ...{ clock: systemClock, environment: {}, system: 'linux' as const },
      computer: {
        ...linux,
        families() {
          looks++
          return linux.families()
        },
      },
      terminals: {
        terminalPlace: async () => ({ root: folder, place: folder }),
        terminalShells: () => [{ pid: shell.pid!, place: folder }],
        gitWorktreePaths: async () => [],
      },
    })
    const window = { engine: null } as WindowContext
    // Both are asked before either has an answer, so the second finds the promise of the first
    // still running.
    const [answer, same] = await Promise.all([
      handlers['vl:ports-list'](window, null),
      handlers['vl:ports-list'](window, null),
    ])
    expect(answer).toMatchObject({
      kind: 'listening',
      listeners: [{ port, source: 'terminal', url: `http://127.0.0.1:${port}/` }],
    })
    // Identity, not mere equality: both callers get the same object.
    expect(same).toBe(answer)
    expect(looks).toBe(1)
  },
)
