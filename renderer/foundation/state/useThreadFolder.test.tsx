/*
 * Renders `useThreadFolder` against a host with a mocked request and follows its text from the
 * window's folder to the thread's own. A table then checks `workspaceRelativePath`, where null
 * means that the path has no place below the root.
 */
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { workspaceRelativePath } from '#renderer/foundation/page/workspaceRelativePath.ts'
import { HostContext } from './contexts.ts'
import { hostState } from './testing/world.ts'
import { useThreadFolder } from './useThreadFolder.ts'

/**
 * The space at the end keeps the four answers apart in `textContent`.
 */
const Folder = ({ of }: { of?: string }) => `${useThreadFolder(of)} `

test("a thread's folder is asked for once, and the window's stands in for it", async () => {
  // Every request is told of thread 'a', so the one for the other id gets an answer that doesn't
  // match and keeps '/work'.
  const request = vi.fn(async () => ok({ thread: { id: 'a', workspace: '/copy' } }))
  const host = createStore(() => ({ state: hostState(), api: { request } as unknown as HostApi }))
  const element = document.createElement('div')
  const root = createRoot(element)
  onTestFinished(() => root.unmount())
  // Drawn synchronously, so that the first text can be read before any answer has arrived.
  flushSync(() =>
    root.render(
      <HostContext value={host}>
        <Folder />
        <Folder of="a" />
        <Folder of="a" />
        <Folder of="answered-with-another" />
      </HostContext>,
    ),
  )
  expect(element.textContent).toBe('/work /work /work /work ')
  await expect.poll(() => element.textContent).toBe('/work /copy /copy /work ')
  // Two for three named threads: both components of 'a' share one source.
  expect(request).toHaveBeenCalledTimes(2)
})

test.each([
  ['C:\\Work\\App\\src\\a.txt', 'c:/work/app', 'src/a.txt'],
  ['\\\\?\\UNC\\Srv\\a\\b', '//srv/a/', 'b'],
  ['././src/', null, 'src'],
  ['/repo/a', '/Repo', null],
  ['/repo2/a', '/repo', null],
  ['../x', '/repo', null],
  ['a//b', '/repo', null],
  ['C:a', '/repo', null],
])('%s, seen from %s, is %s', (path, root, relative) => expect(workspaceRelativePath(path, root, false)).toBe(relative))
