/** Real files, compared with what they were: their bytes and rights, links, and folders without a file. */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestStage, type Stage } from './stage.ts'

let at: Stage
const pathOf = (name: string) => join(at.folder, name)

// Builds a folder with committed files first, then adds what git doesn't record: ignored files, a
// link to nowhere and empty folders. A rewind has to bring back both kinds.
beforeEach(async () => {
  at = await createTestStage()
  at.write('.gitignore', '*.log\n.env*\n*.db\nnode_modules/\nuploads/\nmany/\n*.tmp\n')
  for (const name of ['a.txt', 'b.txt', 'src/x.ts', 'src/deep/y.ts']) at.write(name, `${name}\n`)
  writeFileSync(pathOf('run.sh'), 'true\n', { mode: 0o755 })
  symlinkSync('src', pathOf('link'))
  await at.git('init', '--quiet')
  await at.git('add', '.')
  await at.git('commit', '--quiet', '-m', 'First')
  at.write('.env', 'KEY=1\n')
  // Git records only whether a file can be run, so these rights come back only if they are kept
  // apart from it.
  chmodSync(pathOf('.env'), 0o600)
  // These bytes are not valid UTF-8, so a copy that went through text would come back different.
  at.write('uploads/cat.png', Buffer.from([0, 255, 13, 10]))
  at.write('data/small.db', 'x')
  symlinkSync('/nowhere', pathOf('.env.link'))
  for (const name of ['logs', 'src/empty/inner', 'uploads/later']) mkdirSync(pathOf(name), { recursive: true })
})
afterEach(() => at.remove())

/** All but git's own. */
function look(folder = '', found: Record<string, string> = {}) {
  for (const { name } of readdirSync(pathOf(folder), { withFileTypes: true })) {
    const path = `${folder}${name}`
    // `lstatSync` looks at the link itself. Following it would fail on `.env.link`, which leads
    // nowhere, and would list `src` a second time through `link`.
    const stats = lstatSync(pathOf(path))
    if (name === '.git') continue
    // The folder is entered before its contents are read, so an empty one shows up in the
    // comparison as well. All levels fill the same `found`.
    if (stats.isDirectory()) look(`${path}/`, Object.assign(found, { [`${path}/`]: 'folder' }))
    else if (stats.isSymbolicLink()) found[path] = `to ${readlinkSync(pathOf(path))}`
    else found[path] = `${(stats.mode & 0o777).toString(8)} ${readFileSync(pathOf(path)).toString('hex')}`
  }
  return found
}

/**
 * Ends the turn, asks what an undo would do, then sends the paths from that answer back as the
 * ones expected. The summary returned is from the first answer, made before anything was taken
 * back; null means that nothing has to stay.
 */
async function rewind() {
  await at.endTurn()
  const { body } = await at.ask(`GET /patch-undo?turn_id=${at.turn}`)
  const wanted = { turn_id: at.turn, expected_turn_ids: [at.turn], expected_paths: body.paths }
  expect(await at.ask('POST /patch-undo', wanted)).toMatchObject({ status: 200 })
  return body.summary
}

// Each row has a title and a shell script. Every line of the script is run as a call of its own,
// so the row with three lines also tests several changes to one path, such as `src/x.ts` deleted,
// written and deleted again.
it.each([
  ['ignored files that were deleted, changed and made', 'rm -r .env uploads; echo y > data/small.db; touch new.db'],
  ['a folder in the place of a file', 'rm a.txt; mkdir a.txt; echo > a.txt/b; mkdir a.txt/c'],
  ['an empty folder in the place of a file', 'rm a.txt .env; mkdir a.txt .env'],
  ['a file in the place of a folder', 'rm -r src; echo > src'],
  ['a link in the place of a folder', 'rm -r src; ln -s uploads src; echo > uploads/x.ts'],
  ['links that lead elsewhere', 'ln -sfn uploads link; ln -sf a.txt .env.link; rm b.txt; ln -s a.txt b.txt'],
  ['a file in the place of a link', 'rm link; echo > link'],
  ['who may run what', 'chmod -x run.sh; chmod +x a.txt; echo >> a.txt; chmod +x b.txt'],
  ['folders without a file', 'rmdir logs; rm -r src/empty; mkdir -p new/one/two; mkdir src/more; echo > src/more/z'],
  [
    'everything, in steps',
    'rm -rf * .env .gitignore\nmkdir src; echo > src/x.ts; echo > .env\nrm -r src .env*; touch logs',
  ],
  ['files that git no longer ignores', 'echo > .gitignore; rm .env'],
])('takes back %s', async (_, line) => {
  const before = look()
  for (const part of line.split('\n')) await at.run(part)
  // Without this, a script that changed nothing would pass the last check for no reason.
  expect(look()).not.toEqual(before)
  expect(await rewind()).toBeNull()
  expect(look()).toEqual(before)
})

it('takes back what tools have written, with the folders that they made for it', async () => {
  const before = look()
  await at.edit('new/deep/z.ts', '')
  // Only the newline at the end is lost here, so the rewind must restore the exact bytes.
  await at.edit('a.txt', 'a.txt')
  // `src/empty` was there before, unlike `new/deep`, so only the file in it may go.
  await at.edit('src/empty/x', 'x\n')
  expect(await rewind()).toBeNull()
  expect(look()).toEqual(before)
})

it('names what was too much to be kept, and leaves alone what tools make anew', async () => {
  for (let n = 0; n < 400; n++) at.write(`many/${n}`, '')
  at.write('node_modules/x/index.js', '')
  at.write('large.db', Buffer.alloc(2 * 1024 * 1024))
  await at.run('rm -r many node_modules large.db; touch more.tmp')
  // Files that stay come first, each with its reason. Ignored folders too big to be kept follow in
  // one line, by their names and not by their 400 files.
  expect(await rewind()).toBe(
    `large.db stays deleted: too large to be kept.
Git ignores these, and they were too much to be kept, so they stay deleted: many/, node_modules/.`,
  )
  expect(existsSync(pathOf('more.tmp'))).toBe(true)
})

it('takes nothing from the person, whatever stands in its way', async () => {
  at.write('uploads/run.log', 'mine\n')
  at.write('uploads/node_modules/x', 'mine\n')
  // Git now takes files for new that it has left out so far.
  await at.run(
    'echo > .gitignore; rm a.txt b.txt src/x.ts; mkdir a.txt; echo > a.txt/theirs; chmod -x run.sh; rmdir logs; mkdir new',
  )
  // From here on the person acts after the agent: in a folder it made, over files it deleted or
  // changed, and in place of a whole folder.
  at.write('a.txt/mine', 'mine\n')
  at.write('b.txt', 'mine\n')
  at.write('new/mine', 'mine\n')
  rmSync(pathOf('src'), { recursive: true })
  at.write('src', 'mine\n')
  writeFileSync(pathOf('run.sh'), 'mine\n')
  // `b.txt` and `run.sh` come first because their contents no longer match what the agent left.
  // `a.txt` and `src/x.ts` are still gone, so they were to be restored until the second pass of
  // `planRewind` found `a.txt/mine` and the file `src` in the way.
  expect(await rewind()).toBe(
    `b.txt stays as it is: changed by somebody else since.
run.sh stays as it is: changed by somebody else since.
a.txt stays deleted: something else lies in its place.
src/x.ts stays deleted: something else lies in its place.`,
  )
  const mine = ['a.txt/mine', 'b.txt', 'new/mine', 'src', 'run.sh', 'uploads/run.log', 'uploads/node_modules/x']
  for (const name of mine) {
    expect(readFileSync(pathOf(name), 'utf8')).toBe('mine\n')
  }
  // The rest is still taken back: the agent's own file goes, though its folder must stay for
  // `a.txt/mine`, and the empty folder it removed returns.
  expect([existsSync(pathOf('a.txt/theirs')), existsSync(pathOf('logs'))]).toEqual([false, true])
})
