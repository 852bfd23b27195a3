/*
 * Tries the ways out of a folder on a real disk: dots, links, second names, and names that change
 * between two steps. Each test gets a fixture of its own, with the project and the store's runtime
 * folder below one home. Paths go through `enter` and `find` first, and then to `openFile` or
 * `files.read`, because each step refuses something that the one before can't see.
 */
import { spawnSync } from 'node:child_process'
import { linkSync, mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { mkdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import Database from 'libsql'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { everyFile } from './every.ts'
import { createFixture, type Fixture } from './fixture.ts'
import type { PathRefused } from './paths.ts'

let at: Fixture
beforeEach(() => {
  at = createFixture()
})
afterEach(() => at.remove())

it('stays in the folder, whatever a path is made of', async () => {
  at.write('src/app.ts', 'inside')
  writeFileSync(join(at.home, 'secret'), 'outside')
  writeFileSync(join(at.runtime, 'store.db'), 'store')
  // Targets count from the folder where the link lies, so `far` is the home and `lost` leads to a
  // name outside that doesn't exist.
  const links = { near: 'src', far: '..', file: '../secret', lost: '../not-yet', store: at.runtime }
  for (const [name, target] of Object.entries(links)) symlinkSync(target, join(at.folder, name))
  // A hard link has no target to follow: its real path is inside the folder. Only device and inode
  // tell that it is the store's file.
  linkSync(join(at.runtime, 'store.db'), join(at.folder, 'twin'))

  const inside = await at.workspaces.enter(at.folder)
  const ask = async (path: string) => {
    try {
      const { file } = await inside.openFile(await inside.find(path))
      const text = await file.readFile('utf8')
      await file.close()
      return text
    } catch (error) {
      return (error as PathRefused).why ?? error
    }
  }
  // `../secret` fails by its spelling alone, `far/secret` only once the link is followed.
  // `far/project/src/app.ts` goes out and comes back, and what counts is where it ends. `src` is
  // found, and refused only on opening.
  const cases = {
    'src/app.ts': 'inside',
    './src/../src//app.ts': 'inside',
    [`${at.folder}/src/app.ts`]: 'inside',
    'near/app.ts': 'inside',
    '../secret': 'outside',
    [`${at.home}/secret`]: 'outside',
    'far/secret': 'outside',
    'far/project/src/app.ts': 'inside',
    file: 'outside',
    'store/store.db': 'outside',
    twin: 'closed',
    src: 'not_a_file',
    'src/none': 'not_found',
    'src/app.ts/x': 'not_a_folder',
    'a\0b': 'invalid_path',
  }
  const answers = await Promise.all(Object.keys(cases).map(async (path) => [path, await ask(path)]))
  expect(Object.fromEntries(answers)).toEqual(cases)
  // A new file at `lost` would be made at the link's target, and `far/new` has a parent that is
  // really the home.
  await expect(inside.find('lost', true)).rejects.toMatchObject({ why: 'outside' })
  await expect(inside.find('far/new', true)).rejects.toMatchObject({ why: 'outside' })
  await expect(at.workspaces.enter(join(at.home, 'gone'))).rejects.toMatchObject({ why: 'folder_gone' })
  await expect(at.workspaces.enter(at.runtime)).rejects.toMatchObject({ why: 'closed' })
})

it('finds a way into a folder that somebody makes at that moment', async () => {
  const inside = await at.workspaces.enter(at.folder)
  for (let round = 0; round < 100; round++) {
    const folder = `new-${round}`
    const ways = Array.from({ length: 8 }, (_, name) => inside.find(`${folder}/${name}`, true))
    // The `stat` delays `mkdir` a little, so that the folder tends to appear after a lookup has
    // missed it and before it goes on to the parent. Then `follow` has to start again rather than
    // fail. When that happens is chance, hence the many rounds.
    await Promise.all([...ways, stat(at.folder).then(() => mkdir(join(at.folder, folder)))])
  }
})

it.runIf(process.platform === 'linux')('is not led astray by a link that is swapped in later', async () => {
  at.write('notes/today', 'mine')
  mkdirSync(join(at.home, 'other'))
  writeFileSync(join(at.home, 'other', 'today'), 'not mine')
  const inside = await at.workspaces.enter(at.folder)
  const place = await inside.find('notes/today')
  // `place` still says `notes/today`, but opening that now reaches `other/today`. `hold` notices
  // because the system names the real path of what it has opened, which it is asked for only on
  // Linux.
  renameSync(join(at.folder, 'notes'), join(at.folder, 'old'))
  symlinkSync('../other', join(at.folder, 'notes'))
  await expect(inside.openFile(place)).rejects.toMatchObject({ why: 'outside' })
})

it('reads a whole home folder without touching the locks of the store', async () => {
  const file = join(at.runtime, 'store.db')
  const store = new Database(file)
  // The transaction stays open, so the lock is held during all the reading below.
  store.exec('create table t (a); begin exclusive; insert into t values (1)')
  at.write('a.txt', 'text')
  symlinkSync(at.runtime, join(at.home, 'link'))
  linkSync(file, join(at.home, 'twin.db'))
  const inside = await at.workspaces.enter(at.home)
  const { paths } = await everyFile(inside, at.workspaces.git)
  expect(paths).toContain('project/a.txt')
  expect(paths.join()).not.toContain('runtime')
  for (const path of [...paths, 'link/store.db', '.ridavuz/tasks/runtime/store.db']) {
    // Refusals are expected here and don't matter. What counts is whether the lock outlives them.
    await at.workspaces.files.read(inside, path).catch(() => {})
  }
  // It takes another process to ask, since such locks don't stand between a process and itself.
  // With `timeout: 0` it fails at once instead of waiting.
  const other = `const D = require('libsql'); new D(${JSON.stringify(file)}, { timeout: 0 }).exec('begin immediate')`
  const tried = spawnSync(process.execPath, ['-e', other], { cwd: process.cwd(), encoding: 'utf8' })
  expect(tried.stderr).toMatch(/locked|BUSY/)
  store.close()
})
