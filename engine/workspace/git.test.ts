import { appendFileSync, chmodSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createFixture, type Fixture } from './fixture.ts'

let at: Fixture
beforeEach(async () => {
  at = createFixture()
  at.write('a.txt', 'one\ntwo\n')
  at.write('deep/b é.txt', 'b\n')
  await at.git('init', '--quiet')
  await at.git('add', '.')
  await at.git('commit', '--quiet', '-m', 'First')
})
afterEach(() => at.remove())

const changes = async () => {
  const { git } = at.workspaces
  const [status, diff] = await Promise.all([git.status(at.folder), git.diff(at.folder, 1e6, null)])
  return { status, diff }
}

describe('a folder that somebody else has prepared', () => {
  const marker = () => join(at.home, 'marker')
  const mark = (what: string) => `echo ${what} >> ${marker()}; cat`

  it('shows branch and changes, and runs none of the programs that it names', async () => {
    at.write('.gitattributes', '*.txt filter=a=b diff=mine\n')
    const module = join(at.folder, 'module')
    mkdirSync(module)
    await at.git('-C', module, 'init', '--quiet')
    at.write('module/inner.txt', 'inner\n')
    await at.git('-C', module, 'add', '.')
    await at.git('-C', module, 'commit', '--quiet', '-m', 'Inner')
    await at.git('add', '.')
    await at.git('commit', '--quiet', '-m', 'Second')
    at.write('module/inner.txt', 'changed\n')
    await at.git('-C', module, 'commit', '--quiet', '-am', 'Inner again')
    at.write('module/inner.txt', 'changed again\n')
    const blob = (await at.git('rev-parse', 'HEAD:deep/b é.txt')).trim()
    at.write('a.txt', 'one\n2\n')

    const settings = `
[core]
  fsmonitor = "${mark('fsmonitor')}"
  sshCommand = "${mark('ssh')}"
[filter "a=b"]
  clean = "${mark('clean')}"
  process = "${mark('process')}"
  required = true
[diff]
  external = "${mark('external')}"
  submodule = diff
[diff "mine"]
  command = "${mark('command')}"
  textconv = "${mark('textconv')}"
`
    const incomplete = `
[core]
  repositoryformatversion = 1
[extensions]
  partialClone = origin
[remote "origin"]
  promisor = true
  url = ssh://host/x
[protocol "ssh"]
  allow = always
`
    appendFileSync(join(module, '.git/config'), settings)
    appendFileSync(join(at.folder, '.git/config'), settings + incomplete)
    rmSync(marker(), { force: true })

    const { status, diff } = await changes()
    expect(status).toMatchObject({ kind: 'known', branch: 'main' })
    expect(status).toHaveProperty('files', expect.arrayContaining([{ path: 'a.txt', status: 'modified' }]))
    expect(diff).toMatchObject({
      kind: 'known',
      files: expect.arrayContaining([{ path: 'a.txt', added: 1, deleted: 1 }]),
    })
    expect(existsSync(marker())).toBe(false)

    // What is missing would be fetched, by the program that the folder names.
    rmSync(join(at.folder, '.git/objects', blob.slice(0, 2), blob.slice(2)))
    at.write('deep/b é.txt', 'other\n')
    expect((await changes()).diff).toMatchObject({ kind: 'unavailable' })
    expect(existsSync(marker())).toBe(false)

    // The same folder shows that the trap works, and what trust means: the person's own filters run, kept in.
    await at.workspaces.trust.set(at.folder, true)
    await at.git('status').catch(() => {})
    expect(existsSync(marker())).toBe(true)
    rmSync(marker())
    await changes()
    expect(existsSync(marker())).toBe(false)
  })

  it('cannot put its own git in the way', async () => {
    const file = join(at.folder, 'git')
    writeFileSync(file, `#!/bin/sh\n${mark('git')}\n`)
    chmodSync(file, 0o755)
    const other = createFixture({ PATH: `.::${process.env.PATH}` })
    const back = process.cwd()
    process.chdir(at.folder)
    try {
      expect(await other.workspaces.git.status(at.folder)).toMatchObject({ kind: 'known', untracked: 1 })
      await other.workspaces.run.command('git --version', { folder: at.folder })
    } finally {
      process.chdir(back)
      other.remove()
    }
    expect(existsSync(marker())).toBe(false)
  })
})

it('tells what happened to each file, and how much', async () => {
  at.write('old.txt', 'a\nlong\nenough\ntext\n')
  at.write('gone.txt', 'gone\n')
  at.write('pixels', new Uint8Array([0, 1, 2]))
  await at.git('add', '.')
  await at.git('commit', '--quiet', '-m', 'Second')
  await at.git('mv', 'old.txt', 'new name.txt')
  await at.git('rm', '--quiet', 'gone.txt')
  at.write('pixels', new Uint8Array([0, 3]))
  at.write('a.txt', 'one\ntwo\nthree\n')
  at.write('staged.txt', 'new\n')
  await at.git('add', 'staged.txt')
  at.write('fresh/one.txt', '1')

  const { status, diff } = await changes()
  expect(status).toMatchObject({ staged: 3, unstaged: 2, untracked: 1 })
  expect(
    Object.fromEntries((status.kind === 'known' ? status.files : []).map((file) => [file.path, file.status])),
  ).toEqual({
    'a.txt': 'modified',
    'fresh/one.txt': 'untracked',
    'gone.txt': 'deleted',
    'new name.txt': 'renamed',
    pixels: 'modified',
    'staged.txt': 'added',
  })
  if (diff.kind !== 'known') throw new Error(diff.kind)
  expect(diff.files).toEqual([
    { path: 'a.txt', added: 1, deleted: 0 },
    { path: 'gone.txt', added: 0, deleted: 1 },
    { path: 'new name.txt', added: 0, deleted: 0 },
    { path: 'pixels', added: null, deleted: null },
    { path: 'staged.txt', added: 1, deleted: 0 },
  ])
  expect(diff.diff.match(/^diff --git .*/gm)).toHaveLength(5)
  const short = await at.workspaces.git.diff(at.folder, 300, null)
  expect(short).toMatchObject({ truncated: true, files: diff.files })
  expect(diff.diff.startsWith(short.kind === 'known' ? short.diff : '?')).toBe(true)
})

it('speaks of a folder inside a repository by its own names', async () => {
  at.write('a.txt', 'changed\n')
  at.write('deep/b é.txt', 'changed\n')
  const deep = join(at.folder, 'deep')
  const { git } = at.workspaces
  expect(await git.status(deep)).toMatchObject({ files: [{ path: 'b é.txt', status: 'modified' }] })
  expect(await git.diff(deep, 1e6, null)).toMatchObject({
    files: [{ path: 'b é.txt' }],
    diff: expect.stringContaining('+++ b/b é.txt'),
  })
  expect(await git.files(deep)).toEqual(['b é.txt'])
})

it('compares with the place where a branch began', async () => {
  await at.git('checkout', '--quiet', '-b', 'feature')
  at.write('feature.txt', 'f\n')
  await at.git('add', '.')
  await at.git('commit', '--quiet', '-m', 'Feature')
  const { git } = at.workspaces
  expect(await git.diff(at.folder, 1e6, 'main')).toMatchObject({ files: [{ path: 'feature.txt' }] })
  expect(await git.diff(at.folder, 1e6, '--output=x')).toMatchObject({ kind: 'unavailable' })
})

it('tells "no repository" from "no git", and shows one without commits', async () => {
  const without = createFixture({ PATH: '/nowhere' })
  expect(await without.workspaces.git.status(without.folder)).toEqual({ kind: 'none' })
  expect(await without.workspaces.git.status(at.folder)).toEqual({
    kind: 'unavailable',
    reason: 'Git is not installed.',
  })
  without.remove()
  const fresh = join(at.folder, 'fresh')
  at.write('fresh/c.txt', 'c\n')
  await at.git('init', '--quiet', fresh)
  await at.git('-C', fresh, 'add', '.')
  expect(await at.workspaces.git.status(fresh)).toMatchObject({ kind: 'known', branch: 'main', staged: 1 })
  expect(await at.workspaces.git.diff(fresh, 1e6, null)).toMatchObject({ files: [{ path: 'c.txt', added: 1 }] })
})

it('asks git once for all who wait, and anew for who asks later', async () => {
  let runs = 0
  let later: Promise<unknown>[] = []
  const { run } = at.workspaces
  const { createGit } = await import('./git.ts')
  const git = createGit({
    isTrusted: async () => true,
    run: {
      ...run,
      async program(start) {
        const ended = await run.program(start)
        // Git has looked, and its answer is on the way.
        if (++runs === 1) {
          at.write('late.txt', '')
          later = [git.status(at.folder), git.status(at.folder), git.status(at.folder)]
        }
        return ended
      },
    },
  })
  expect(await git.status(at.folder)).toMatchObject({ untracked: 0 })
  expect(await Promise.all(later)).toMatchObject(Array(3).fill({ untracked: 1 }))
  expect(runs).toBe(2)
})
