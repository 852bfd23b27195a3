/*
 * Checks two rules against a real store in a temporary folder: whom `occupantOf` names when
 * several are in a folder, and which operations stay listed after `forgetFolder` and after many
 * more jobs. Rows are written directly and no command is run, so a runner such as `eng_x` is just
 * a name.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import type { ThreadSummary } from '#engine/records.ts'
import { openStore } from '#engine/store/store.ts'
import { saveThread, setRunning } from '#engine/threads/threads.ts'
import { occupantOf } from './folders.ts'
import { addJob, forgetFolder, jobByKey, type KeptJob, listOperations } from './kept.ts'

const folder = '/work/.ridavuz/worktrees/one'

async function open() {
  const place = mkdtempSync(join(tmpdir(), 'ridavuz-folders-'))
  onTestFinished(() => rmSync(place, { recursive: true }))
  const store = await openStore({ folder: place, clock: createTestClock() })
  onTestFinished(store.stop)
  return store
}

const thread = (id: string, workspace: string, archived = false) =>
  ({ id, workspace, archived, updated_at: '2026-01-01' }) as ThreadSummary

/**
 * Finished and without a runner unless a test says otherwise; `occupantOf` goes by the runner, not
 * by the status.
 */
const job = (key: string, more: Partial<KeptJob>): KeptJob => ({
  ...{ id: `job_${key}`, thread: 'thr_a', key, workspace: folder, purpose: 'run', status: 'Completed', exit_code: 0 },
  ...{ command: 'x', fingerprint: '', runner: null, created_at: 1, updated_at: 1, output: '', errors: '' },
  ...more,
})

it('tells who would lose a folder, but for the conversation that gives it up', async () => {
  const store = await open()
  const occupant = () => store.read((sql) => occupantOf(sql, folder, 'thr_a'))
  await store.write((sql) => {
    saveThread(sql, thread('thr_a', folder))
    // Beside the folder, not in it, though its path begins with the same letters.
    saveThread(sql, thread('thr_b', `${folder}-beside`))
    saveThread(sql, thread('thr_c', folder, true))
    addJob(sql, job('main', { workspace: '/work', runner: 'eng_x', status: 'Running' }))
    addJob(sql, job('look', { purpose: 'command', runner: 'eng_x', status: 'Running' }))
  })
  // Nobody counts yet: `thr_a` is the one giving the folder up, `thr_c` is archived and idle,
  // `main` works in the parent `/work`, and `look` is a short command.
  expect(occupant()).toBe(null)
  await store.write((sql) => saveThread(sql, thread('thr_d', `${folder}/part`)))
  expect(occupant()).toBe('conversation')
  // `thr_d` is still there, so this shows that a job is named before a conversation.
  await store.write((sql) => addJob(sql, job('server', { runner: 'eng_x', status: 'Running' })))
  expect(occupant()).toBe('job')
  // Being archived no longer helps `thr_c` once a turn runs in it, and a turn is named before a
  // job.
  await store.write((sql) => setRunning(sql, 'thr_c', { runner: 'eng_x', turn: 'turn_x', stopping: false }))
  expect(occupant()).toBe('turn')
})

it('forgets how a folder was tidied up once it is gone, and after many others all else', async () => {
  const store = await open()
  const keys = () => store.read((sql) => listOperations(sql, null)).map(({ key }) => key)
  await store.write((sql) => {
    addJob(sql, job('server', { runner: 'eng_x', status: 'Running' }))
    addJob(sql, job('run', {}))
    addJob(sql, job('archive', { purpose: 'archive' }))
    addJob(sql, job('other', { purpose: 'archive', workspace: '/work' }))
    forgetFolder(sql, folder)
  })
  // `other` was an archive too, but of another folder, so it stays.
  expect(keys()).toEqual(['server', 'run', 'other'])
  // It has left the list only; its key still finds it.
  expect(store.read((sql) => jobByKey(sql, 'archive'))).toMatchObject({ status: 'Completed' })
  await store.write((sql) => {
    for (let n = 0; n < 300; n++) addJob(sql, job(`later-${n}`, { purpose: 'command' }))
  })
  // Of 303 that could be listed 201 are left: `server`, the oldest, which still has a runner, and
  // 200 others up to the latest.
  expect([keys().length, keys()[0], keys().at(-1)]).toEqual([201, 'server', 'later-299'])
})
