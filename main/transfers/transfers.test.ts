/*
 * Runs the save handlers against a test world whose dialogs and answers are scripted, then looks
 * at what really lies on the disk. `start` gives each test its own world, window and temporary
 * folder. A test sets the person's answer or the server's before it invokes a save, and afterwards
 * compares the result, the dialogs shown, the requests sent and the folder's contents. Refusals
 * are checked for leaving no file behind, and in several cases for never opening a dialog.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createWorld, json, type Sent } from '#main/bridge/testing/world.ts'
import { temporaryFolder } from '#main/files/testing.ts'

/**
 * `dialogs` is the world's own list, not a copy, so a test can find it empty first and read later
 * dialogs from it.
 */
async function start() {
  const world = createWorld()
  world.bind()
  const window = await world.openWindow()
  const folder = temporaryFolder()
  const { invoke } = world.pageOf(window)
  return { world, window, invoke, folder, person: world.shell.person, dialogs: world.shell.seen.dialogs }
}

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')
/**
 * A null `size` or `revision` goes unchecked, so a test states them only where the check matters.
 */
const cloudFile = (path: string, content: string, more = {}) => ({
  path,
  content,
  encoding: 'utf-8',
  revision: null,
  size: null,
  ...more,
})

test('cloud files go into the chosen folder, never out of it and never over another', async () => {
  const { world, invoke, folder, person } = await start()
  const chosen = join(folder, 'chosen')
  const outside = join(folder, 'outside')
  mkdirSync(outside)
  mkdirSync(join(chosen, 'taken'), { recursive: true })
  writeFileSync(join(chosen, 'old.txt'), 'old')
  writeFileSync(join(chosen, 'file'), '')
  // A path through this link looks harmless as text but would land in `outside`.
  symlinkSync(outside, join(chosen, 'way-out'))
  // The ten paths that fail do so in two ways. The first eight are refused by their text alone: a
  // `..`, `.` or empty part, a drive letter or a NUL. `way-out/x` and `file/x` pass that check and
  // fail on what the disk holds, a link and a plain file in the place of a folder.
  const files = [
    cloudFile('a/b.txt', 'one', { size: 3, revision: sha256('one') }),
    cloudFile('/c.bin', 'AAECAw==', { encoding: 'base64', size: 4 }),
    cloudFile('d\\e.txt', ''),
    // These are there already, the second since a moment ago.
    cloudFile('old.txt', 'new'),
    cloudFile('a/b.txt', 'two'),
    cloudFile('taken', 'a folder has this name'),
    ...['../x', 'a/../../x', 'a\\..\\..\\x', 'C:\\x', 'a//x', './x', '/', 'x\0', 'way-out/x', 'file/x'].map((path) =>
      cloudFile(path, 'escaped'),
    ),
    cloudFile('f', 'changed', { revision: sha256('other') }),
    cloudFile('g', 'cut', { size: 4 }),
    cloudFile('h', 'no base64!', { encoding: 'base64' }),
  ]
  person.willAnswer(chosen)
  // Saved are `a/b.txt`, `c.bin` and `d/e.txt`; kept are `old.txt`, the second `a/b.txt` and
  // `taken`; failed are the ten paths and the three files whose bytes don't fit what they say.
  expect(await invoke('vl:save-cloud-files', files)).toEqual({ folder: 'chosen', saved: 3, kept: 3, failed: 13 })
  expect([readdirSync(folder), readdirSync(outside)]).toEqual([['chosen', 'outside'], []])
  expect(readdirSync(chosen, { recursive: true }).sort()).toEqual(
    ['a', 'a/b.txt', 'c.bin', 'd', 'd/e.txt', 'file', 'old.txt', 'taken', 'way-out'].sort(),
  )
  expect(readFileSync(join(chosen, 'a/b.txt'), 'utf8')).toBe('one')
  expect([...readFileSync(join(chosen, 'c.bin'))]).toEqual([0, 1, 2, 3])
  expect(readFileSync(join(chosen, 'old.txt'), 'utf8')).toBe('old')
  expect(world.logged).toEqual([])
})

test('one choice of a folder writes 128 MiB at most', async () => {
  const { world, window, folder, person } = await start()
  // 64 MiB. With the second file one byte shorter, exactly one byte of the 128 MiB is left: `ab`
  // doesn't fit, but `c` after it still does. A file that is too large therefore doesn't end the
  // run.
  const half = 'a'.repeat(67_108_864)
  const files = [half, half.slice(1), 'ab', 'c'].map((content, at) => ({
    ...cloudFile(`${at}`, content),
    encoding: 'utf-8' as const,
  }))
  person.willAnswer(folder)
  const counts = await world.bridge.handlers['vl:save-cloud-files'](window, files)
  expect(counts).toMatchObject({ saved: 3, failed: 1 })
  expect(readdirSync(folder)).toEqual(['0', '1', '3'])
})

test('a single file replaces what the person chose, once its bytes are right', async () => {
  const { invoke, folder, person, dialogs } = await start()
  const path = join(folder, 'mine.txt')
  // One byte that claims to be two is refused before the person is asked for a place.
  expect(await invoke('vl:save-cloud-file', cloudFile('a/b.txt', 'x', { size: 2 }))).toBe('failed')
  expect(dialogs).toEqual([])
  // One answer for each of the three saves below, in order: a cancelled dialog, a file that
  // exists, and a folder that doesn't.
  person.willAnswer(null, path, join(folder, 'no-such-folder/mine.txt'))
  writeFileSync(path, 'old')
  const save = () => invoke('vl:save-cloud-file', cloudFile('a/b.txt', 'new'))
  expect([await save(), await save(), await save()]).toEqual(['cancelled', 'saved', 'failed'])
  expect(dialogs[0]!.options).toEqual({ name: 'b.txt' })
  // Only `mine.txt` may remain, so neither the replacement nor the failed save leaves a stray
  // file.
  expect([readFileSync(path, 'utf8'), readdirSync(folder)]).toEqual(['new', ['mine.txt']])
})

/**
 * `é` takes two bytes in UTF-8, so this is 6,001 bytes but 3,001 characters; counting characters
 * as bytes would show. The cut at byte 4,000 falls between two characters, so each piece decodes
 * cleanly.
 */
const whole = `${'é'.repeat(3_000)}.`

/** An Engine that reads `whole` in pieces of 4,000 bytes. */
function chunk({ url }: Sent, more = {}) {
  const offset = Number(new URL(url).searchParams.get('offset'))
  const all = Buffer.from(whole)
  // `subarray` stops at the end of the buffer, so the second piece has 2,001 bytes and is the one
  // that isn't `truncated`.
  const part = all.subarray(offset, offset + 4_000)
  return json({
    offset,
    bytes: part.length,
    size: all.length,
    revision: sha256(whole),
    truncated: offset + part.length < all.length,
    encoding: 'utf-8',
    content: part.toString(),
    ...more,
  })
}

test('a copy of a file is the whole file, or none', async () => {
  const { world, window, invoke, folder, person, dialogs } = await start()
  const path = join(folder, 'copy.txt')
  const save = (read = 'path=a%20b.txt') => invoke('vl:save-file-copy', `/v1/workspace/files/read?${read}`, 'x/a b.txt')
  // Without a path, with an empty one, or with a fragment, the request is refused before any
  // dialog.
  for (const read of ['', 'path=', 'path=a#b', 'limit=1']) expect(await save(read), read).toBe('failed')
  expect(dialogs).toEqual([])

  world.answers = chunk
  person.willAnswer(path)
  expect(await save()).toBe('saved')
  expect(dialogs[0]!.options).toEqual({ name: 'a b.txt' })
  expect(readFileSync(path, 'utf8')).toBe(whole)
  expect(statSync(path).mode & 0o777).toBe(0o600)
  // The second offset is the number of bytes received, 4,000, not the limit that was asked for.
  // The list also shows that the refused reads above sent nothing.
  expect(world.sent.map(({ url }) => Object.fromEntries(new URL(url).searchParams))).toEqual([
    { path: 'a b.txt', offset: '0', limit: '4194304' },
    { path: 'a b.txt', offset: '4000', limit: '4194304' },
  ])

  const isSecond = ({ url }: Sent) => url.includes('offset=4000')
  // Each case spoils one thing in otherwise right answers. Where both pieces carry the same wrong
  // revision they agree with each other, so only a hash over the whole content can tell.
  const spoiled: [why: string, answers: (sent: Sent) => object][] = [
    ['the file changed on the way', (sent) => chunk(sent, isSecond(sent) ? { revision: sha256('other') } : {})],
    ['a piece is missing', (sent) => chunk(sent, isSecond(sent) ? { offset: 4_001 } : {})],
    ['a piece is shorter than it says', (sent) => chunk(sent, { bytes: 5 })],
    ['it ends too early', (sent) => chunk(sent, { truncated: false })],
    ['it never ends', (sent) => chunk(sent, { truncated: true })],
    ['the bytes are others', (sent) => chunk(sent, { revision: sha256('other') })],
    ['there is no such file', () => json({}, 404)],
    [
      'the window goes to another folder',
      (sent) => {
        // The window moves while the second piece is under way, when the first has already been
        // accepted.
        if (isSecond(sent)) window.folder = '/other'
        return chunk(sent)
      },
    ],
  ]
  for (const [why, answers] of spoiled) {
    // Every case begins in the same folder, so that going to `/other` is a real change.
    window.folder = '/project'
    world.answers = answers
    person.willAnswer(join(folder, 'spoiled'))
    expect(await save(), why).toBe('failed')
    // Only the copy saved earlier is there: a failed copy leaves no partial file.
    expect(readdirSync(folder), why).toEqual(['copy.txt'])
  }
})

test('a kept artifact is saved for the person and the run that it belongs to', async () => {
  const { world, invoke, folder } = await start()
  const executionBinding = { workspaceId: 'w', capabilityVersion: 'v', executionAuthority: 'a' }
  // `answer` must match this reference in artifact, run and all three binding fields.
  const ref = { runId: 'run-1', artifactId: `artifact_${'0'.repeat(24)}`, executionBinding }
  const artifact = {
    id: ref.artifactId,
    runId: ref.runId,
    name: 'out/re\u0007port.txt ',
    status: 'available',
    size: 2,
    executionBinding: { ...executionBinding, more: true },
    createdAt: 5,
  }
  const save = (who = 'person-1', incarnation = world.incarnation) =>
    invoke('vl:save-kept-artifact', ref, who, incarnation)
  // `aGk=` is `hi`, two bytes, which agrees with the artifact's `size`.
  const answer = (more = {}, contentBase64 = 'aGk=') => json({ artifact: { ...artifact, ...more }, contentBase64 })

  // Another person, or the same one under another incarnation, is refused before any request goes
  // out.
  expect(await save('person-2')).toBe('failed')
  expect(await save('person-1', crypto.randomUUID())).toBe('failed')
  expect(world.sent).toEqual([])
  // In turn: another binding, none, another run, a status other than available, a name ending in
  // `..`, a name of control characters alone, a size of 3 for two bytes, and text that isn't
  // base64.
  const wrong = [
    answer({ executionBinding: { ...executionBinding, capabilityVersion: 'v2' } }),
    answer({ executionBinding: null }),
    answer({ runId: 'run-2' }),
    answer({ status: 'deleted' }),
    answer({ name: 'a/..' }),
    answer({ name: '\u0001\u0002' }),
    answer({ size: 3 }),
    answer({}, 'a b'),
  ]
  for (const [at, given] of wrong.entries()) {
    world.answers = () => given
    expect(await save(), `${at}`).toBe('failed')
  }
  expect(world.shell.seen.dialogs).toEqual([])

  // The window was out of sight, and is again while the person looks for a place.
  world.answers = () => answer()
  world.fresh = false
  const path = join(folder, 'report.txt')
  // Not awaited yet: the save can't finish until the dialog is answered by hand below.
  const saved = save()
  const { dialogs } = world.shell.seen
  await vi.waitFor(() => expect(dialogs).toHaveLength(1))
  world.fresh = false
  await dialogs[0]!.answer(path)
  expect(await saved).toBe('saved')
  expect(dialogs[0]!.options).toEqual({ name: 'report.txt' })
  expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o777]).toEqual(['hi', 0o600])
})
