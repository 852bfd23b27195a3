/*
 * Checks the launcher's choices in two tables, then the whole way through the handlers. The tables
 * need no disk: a list of file names stands for the computer. The last test makes real folders and
 * a link, because what may be opened is decided by real paths, and records each start instead of
 * running a program.
 */
import { existsSync, mkdirSync, realpathSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createFakeShell } from '#desktop/fake/fakeShell.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { openInArguments, resolveOpenInLauncher } from './launcher.ts'
import { createOpenIn } from './openIn.ts'
import { openInTargets } from './targets.ts'

/**
 * One list answers both exists and isProgram. The search path has a relative folder on purpose,
 * which the launcher must pass over.
 */
const find = (id: string, system: NodeJS.Platform, files: string[]) => {
  const has = (path: string) => files.includes(path)
  const path = system === 'win32' ? ['C:\\bin'] : ['/usr/bin', 'relative', '/opt/bin']
  const computer = { system, home: '/home/ada', path, localPrograms: 'C:\\local', exists: has, isProgram: has }
  return resolveOpenInLauncher(openInTargets.find((one) => one.id === id)!, computer)
}

// Names are tried in the program's own order, each through all folders, so konsole in the later
// folder beats kitty in the earlier one. App bundles count only on darwin, and come before the
// search path there; on Windows the person's own installs come first.
test.each<[id: string, system: NodeJS.Platform, files: string[], found: object | null]>([
  ['terminal', 'linux', ['/opt/bin/konsole', '/usr/bin/kitty'], { kind: 'bin', binPath: '/opt/bin/konsole' }],
  ['iterm', 'linux', ['/usr/bin/iterm', '/Applications/iTerm.app'], null],
  ['zed', 'linux', ['relative/zed'], null],
  ['file_manager', 'linux', [], { kind: 'file_manager' }],
  [
    'cursor',
    'darwin',
    ['/usr/bin/cursor', '/home/ada/Applications/Cursor.app'],
    { kind: 'mac_app', appPath: '/home/ada/Applications/Cursor.app' },
  ],
  ['cursor', 'darwin', ['/usr/bin/cursor'], { kind: 'bin', binPath: '/usr/bin/cursor' }],
  [
    'vscode',
    'win32',
    ['C:\\bin\\Code.exe', 'C:\\local\\Programs\\Microsoft VS Code\\Code.exe'],
    { kind: 'bin', binPath: 'C:\\local\\Programs\\Microsoft VS Code\\Code.exe' },
  ],
])('%s on %s among %o', (id, system, files, found) => {
  expect(find(id, system, files)).toEqual(found)
})

// A terminal that isn't in the table gets no words and relies on the folder it is started in. The
// program's name is compared in lower case, so WT.exe counts as wt.exe.
test.each<[id: 'terminal' | 'ghostty' | 'zed', program: string, system: NodeJS.Platform, words: string[]]>([
  ['terminal', '/usr/bin/x-terminal-emulator', 'linux', []],
  ['terminal', '/usr/bin/wezterm', 'linux', ['start', '--cwd', '/w']],
  ['terminal', '/usr/bin/gnome-terminal', 'linux', ['--working-directory', '/w']],
  ['ghostty', '/usr/bin/ghostty', 'linux', ['--working-directory=/w']],
  ['terminal', 'C:\\WT.exe', 'win32', ['-d', '/w']],
  ['zed', '/usr/bin/zed', 'linux', ['/w']],
])('%s, started as %s on %s, is told %o', (id, program, system, words) => {
  expect(openInArguments(id, program, '/w', system)).toEqual(words)
})

test('only the window’s folder, its worktrees and the one for work in none are opened, by their real path', async () => {
  const root = temporaryFolder()
  const place = (name: string) => join(root, name)
  const [project, tree, scratch, other] = [place('project'), place('tree'), place('scratch'), place('other')]
  const all = [join(project, 'inner'), join(tree, 'inner'), scratch, other]
  for (const folder of all) mkdirSync(folder, { recursive: true })
  // By its name this link lies inside the project, but its real path is the other folder.
  symlinkSync(other, join(project, 'way out'))
  const started: unknown[][] = []
  const { handlers } = createOpenIn({
    shell: createFakeShell({ dataFolder: root }),
    clock: createTestClock(),
    environment: { PATH: '/bin', RIDAVUZ_ENGINE_TOKEN: 'secret' },
    home: root,
    system: 'linux',
    history: { canonicalFolder: (path) => (existsSync(path) ? realpathSync(path) : null) },
    readWorktreeInventory: async () => ({
      ...{ repository: project, local: [], remote: [] },
      worktrees: [{ path: tree, branch: 'b', head: null, main: false, managed: false, locked: false, prunable: false }],
    }),
    scratchFolder: () => scratch,
    computer: { isProgram: (path) => path === '/bin/zed' },
    async start(path, args, { folder, environment }) {
      started.push([path, args, folder, environment])
      return true
    },
  })
  // Only the folder of the window is read here, so a bare object will do for the context.
  const open = async (folder: string | null, target = 'zed', from: string | null = project) => {
    const outcome = await handlers['vl:open-in-open']({ folder: from } as WindowContext, target, folder)
    return outcome.ok ? 'ok' : outcome.reason
  }
  expect(handlers['vl:open-in-list']().flatMap(({ available, label }) => (available ? [label] : []))).toEqual([
    'Zed',
    'Files',
  ])
  expect(await open(null)).toBe('ok')
  // Null stands for the window's own folder. The host's token must not reach the started program.
  expect(started).toEqual([['/bin/zed', [project], project, { PATH: '/bin' }]])
  for (const folder of [join(project, 'inner'), join(tree, 'inner'), scratch]) expect(await open(folder)).toBe('ok')
  // In turn: a folder elsewhere, the parent of all allowed ones, a link that leads out, a relative
  // path, and a folder that doesn't exist.
  for (const folder of [other, root, join(project, 'way out'), 'inner', join(project, 'none')]) {
    expect(await open(folder)).toBe('refused')
  }
  expect(await open(project, 'zed', null)).toBe('refused')
  // The folder is fine in both; cursor is known but not found here, while the other id is refused
  // before any folder is looked at.
  expect([await open(null, 'cursor'), await open(null, 'nothing')]).toEqual(['unavailable', 'unknown_target'])
})
