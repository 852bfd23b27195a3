/*
 * Drives folder choice through the windows code on a fake shell, with real temporary folders, so
 * that paths are resolved on the disk. Answers queued with `willAnswer` take the person's part in
 * the folder dialog. Within a test the steps build on each other: history, scratch preference and
 * the window's folder carry over to the next expectation. The last test needs no window and calls
 * `resolveSoulLocation` directly.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#main/files/testing.ts'
import { resolveSoulLocation } from './soul.ts'
import { createTestWindows } from './testing/windows.ts'

test('a page opens only folders that the person has chosen before', async () => {
  const all = createTestWindows()
  const { folders, history, shell } = all
  const [one, two, strange] = [all.folder('one'), all.folder('two'), all.folder('strange')]
  const window = await all.open(one)
  expect([folders.openFolderInWindow(window, strange), window.folder]).toEqual([false, one])

  shell.person.willAnswer(two)
  // Picking records the folder without moving the window; that record is what lets the page open
  // `two` next.
  expect(await folders.pickFolder(window)).toBe(two)
  expect(window.folder).toBe(one)
  expect([folders.openFolderInWindow(window, two), window.folder]).toEqual([true, two])

  const scratch = folders.scratchFolder()!
  // Entering scratch sets the preference but adds nothing to the recent folders; choosing `one`
  // below clears the preference again.
  expect([folders.openFolderInWindow(window, scratch), window.folder]).toEqual([true, scratch])
  expect(folders.recentFoldersFor(window)).toEqual([two])
  expect(folders.defaultWindowFolder()).toBe(scratch)
  shell.person.willAnswer(one)
  await folders.chooseFolderForWindow(window)
  expect([window.folder, folders.defaultWindowFolder(), history.recentFolders()]).toEqual([one, one, [one, two]])

  folders.openFolderInWindow(window, two)
  // With `two` first as the current folder, ten newer ones push `one` out of the ten offered: two,
  // then later9 down to later1. The history still has it, so it opens.
  for (let at = 0; at < 10; at++) history.recordRecentFolder(all.folder(`later${at}`))
  expect(folders.recentFoldersFor(window)).not.toContain(one)
  expect([folders.openFolderInWindow(window, one), window.folder]).toEqual([true, one])
})

test('a page opens other branches of its repository, and none is offered later', async () => {
  const all = createTestWindows()
  const [project, tree, other] = [all.folder('project'), all.folder('tree'), all.folder('other')]
  all.worktrees.push(project, tree)
  const window = await all.open(project)
  const open = async (path: string) => [await all.folders.handlers['vl:open-folder'](window, path), window.folder]
  expect(await open(other)).toEqual([false, project])
  expect(await open(tree)).toEqual([true, tree])
  expect(all.history.recentFolders()).toEqual([])
  expect(await open(project)).toEqual([true, project])
  const late = open(tree)
  // `late` is already waiting for the worktrees when the window moves to `other`. The folder then
  // differs from the one noted before the wait, so the answer is false.
  all.windows.switchWindowFolder(window, other)
  expect(await late).toEqual([false, other])
})

test('a page finds back to the repository from a worktree that is gone', async () => {
  const all = createTestWindows()
  // Three levels up from the tree lies `project`, found from the path alone, as `worktrees` is
  // empty here.
  const [project, tree] = [all.folder('project'), all.folder('project/.ridavuz/worktrees/tree')]
  const window = await all.open(tree)
  rmSync(tree, { recursive: true })
  expect([await all.folders.handlers['vl:open-folder'](window, project), window.folder]).toEqual([true, project])
})

test('a folder chosen after its window has closed is not opened', async () => {
  const all = createTestWindows()
  const window = await all.open(null)
  const chosen = all.folders.chooseFolderForWindow(window)
  await all.clock.advance(0)
  await window.window.destroy()
  expect([await chosen, all.history.recentFolders()]).toEqual([null, []])
})

test('the soul is shown where it lies, and nothing outside its folder', () => {
  const root = temporaryFolder()
  const ossels = join(root, 'ossels')
  const usual = { kind: 'dir', path: join(ossels, 'default') }
  expect(resolveSoulLocation(ossels, null)).toEqual(usual)
  const soul = (folder: string) => {
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'SOUL.md'), '')
    return join(folder, 'SOUL.md')
  }
  const own = soul(join(ossels, 'mine'))
  expect(resolveSoulLocation(ossels, own)).toEqual({ kind: 'file', path: own })
  expect(resolveSoulLocation(ossels, soul(join(root, 'outside')))).toEqual(usual)
  // Its folder is the root itself, which doesn't count as inside.
  expect(resolveSoulLocation(ossels, join(ossels, 'SOUL.md'))).toEqual(usual)
  // A link is no regular file to `lstat`, so even one that leads to a soul inside the root yields
  // the folder.
  symlinkSync(own, join(usual.path, 'SOUL.md'))
  expect(resolveSoulLocation(ossels, null)).toEqual(usual)
})
