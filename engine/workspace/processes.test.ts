/** What holds only if it holds between processes, and so can't be tried within one. */
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { build } from 'esbuild'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createFixture, type Fixture } from './fixture.ts'

let at: Fixture
let bundle: string
beforeEach(() => {
  at = createFixture()
  // Inside the project, where it finds the packages that it leaves outside.
  bundle = join(process.cwd(), '.build', `workspace-${process.pid}-${Math.random().toString(36).slice(2)}`)
})
afterEach(() => {
  at.remove()
  rmSync(bundle, { recursive: true, force: true })
})

/** Makes a program of some lines that have `inside` and `files`, and the words that it is started with. */
async function program(lines: string) {
  // `lines` run after `enter`, at the top level of a module, so they may use `await`. The first
  // two words are always the folder and the runtime folder, and the rest arrive as `words`.
  const contents = `import { writeFileSync } from 'node:fs'
    import { createWorkspaces } from './workspaces.ts'
    const [folder, runtime, ...words] = process.argv.slice(2)
    const { enter, files } = createWorkspaces({ environment: process.env, keys: {}, runtime })
    const inside = await enter(folder)
    ${lines}`
  const outfile = join(bundle, 'program.mjs')
  await build({
    stdin: { contents, resolveDir: import.meta.dirname },
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  })
  return async (words: string[], around: string[] = []) => {
    // `around` is a command that starts Node in its turn, so its first word becomes the program to
    // run. Without it, that is Node itself.
    const [file, ...args] = [...around, process.execPath, outfile, at.folder, at.runtime, ...words]
    // This rejects when the program fails or is killed, and the error then carries `signal`.
    const { stdout } = await promisify(execFile)(file!, args, { env: { ...process.env, HOME: at.home } })
    // A program that ends well must therefore print one JSON value and nothing else.
    return JSON.parse(stdout)
  }
}

it('lets one of two Engines replace what both have seen', async () => {
  const names = Array.from({ length: 40 }, (_, n) => `${n}.txt`)
  for (const name of names) at.write(name, 'old')
  // Both processes spin until the same moment for each name, 40 ms apart, so that their writes
  // meet: the last of 40 names is due 1560 ms after `begin`. Whoever comes second must get
  // `changed`, and any other error ends the program and the test.
  const start = await program(`
    const [text, revision, begin, ...names] = words
    const written = []
    for (const [n, name] of names.entries()) {
      while (Date.now() < Number(begin) + n * 40);
      await files.write(inside, name, text, revision).then(() => written.push(name), (error) => {
        if (error.why !== 'changed') throw error
      })
    }
    console.log(JSON.stringify(written))`)
  // The revision is the hash of what both have seen, `old`. The 1500 ms are for both processes to
  // start before the first name is due.
  const rest = [createHash('sha256').update('old').digest('hex'), String(Date.now() + 1500), ...names]
  const [one, other] = await Promise.all([start(['one', ...rest]), start(['other', ...rest])])
  // A name that both had written would stand here twice, and one that neither had written would be
  // missing.
  expect([...one, ...other].sort()).toEqual([...names].sort())
  for (const name of names) {
    expect(readFileSync(join(at.folder, name), 'utf8')).toBe(one.includes(name) ? 'one' : 'other')
  }
})

it('leaves nothing in the folder when it is killed while it writes', async () => {
  // The class of file handles isn't exported, so its prototype is taken from a handle that is open
  // anyway. The process dies at the first `sync`, and SIGKILL leaves it no chance to tidy up.
  const start = await program(`
    import { open } from 'node:fs/promises'
    const any = await open(process.execPath)
    Object.getPrototypeOf(any).sync = () => process.kill(process.pid, 'SIGKILL')
    await files.write(inside, 'new.txt', 'text', null)`)
  await expect(start([])).rejects.toMatchObject({ signal: 'SIGKILL' })
  // Nobody takes half a file for a whole one, and the next Engine removes what is left.
  const left = readdirSync(at.folder)
  expect(left).toEqual([expect.stringMatching(/^\.new\.txt\..+\.tmp$/)])
  // It begins and ends like the leftover, so `clear` must not go by those parts of the name alone.
  at.write('.new.txt.mine.tmp', 'The person has one like it.')
  await at.workspaces.files.clear()
  expect(readdirSync(at.folder)).toEqual(['.new.txt.mine.tmp'])
})

it('makes a new file, and only a new one, also where the disk knows no links', async () => {
  // `syncBuiltinESMExports` carries the replaced `link` over to modules that import it by name.
  // Without it they would go on using the real one. EPERM stands for a disk that has no hard
  // links.
  const start = await program(`
    import promises from 'node:fs/promises'
    import { syncBuiltinESMExports } from 'node:module'
    promises.link = async () => { throw Object.assign(new Error(), { code: 'EPERM' }) }
    syncBuiltinESMExports()
    const write = (text) => files.write(inside, 'new.txt', text, null).then(() => 'written', (error) => error.why)
    console.log(JSON.stringify([await write('mine'), await write('other')]))`)
  // The revision `null` asks for a new file, so the second write has to fail although the first
  // went the way without links.
  expect(await start([])).toEqual(['written', 'exists'])
  expect(readdirSync(at.folder)).toEqual(['new.txt'])
  expect(readFileSync(join(at.folder, 'new.txt'), 'utf8')).toBe('mine')
})

it.runIf(process.platform === 'linux')(
  'never opens a file of the store, though the folder is mounted twice',
  async () => {
    const engines = join(at.runtime, 'engines')
    const mounted = join(at.folder, 'mounted')
    for (const path of [engines, mounted]) mkdirSync(path)
    writeFileSync(join(at.runtime, 'store.db'), '')
    at.write('mine.txt', '')
    // The second file is made after the store's files have been looked at once, so it is refused
    // only if they are looked at anew.
    const start = await program(`
    const read = (path) => files.read(inside, path).then(() => 'read', (error) => error.why)
    const answers = [await read('mine.txt'), await read('mounted/store.db')]
    writeFileSync(runtime + '/engines/new', '')
    console.log(JSON.stringify([...answers, await read('mounted/engines/new')]))`)
    // A mount is no link, so the real path stays inside the folder, while device and inode are
    // those of the store. Only the program sees the mount, and it is gone when the program ends.
    const twice = ['/usr/bin/bwrap', '--dev-bind', '/', '/', '--bind', at.runtime, mounted]
    expect(await start([], twice)).toEqual(['read', 'closed', 'closed'])
  },
)
