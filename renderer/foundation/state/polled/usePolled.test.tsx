/*
 * Mounts a small component on the polled hook and switches the host's workspace while answers are
 * held back by hand. The text on the page shows which folder's data is visible at each step,
 * including the time between the switch and the new answer.
 */
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test } from 'vitest'
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { createFakeHost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { HostContext, type HostView } from '#renderer/foundation/state/contexts.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { usePolledEngineResource } from './usePolledEngineResource.ts'

// React expects this flag wherever `act` is used, and warns without it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })

function Folder() {
  const { data, status } = usePolledEngineResource(
    'GET /v1/workspace/status',
    {},
    { view: ({ workspace }) => workspace },
  )
  return `${data} ${status}`
}

test('one folder’s answer is never shown in another', async () => {
  // One entry per request, in order; calling it answers with the folder that this request named.
  const late: (() => void)[] = []
  const fake = createFakeHost(
    ({ expectedWorkspace: folder }) => new Promise((done) => late.push(() => done(ok({ workspace: folder })))),
  )
  const host = createStore<HostView>(() => ({ state: hostState(), api: fake.host as unknown as HostApi }))
  const place = document.createElement('p')
  const root = createRoot(place)
  onTestFinished(() => act(async () => root.unmount()))
  const step = (run: () => void = () => {}) =>
    act(async () => {
      run()
      // Real time passes inside `act`, so that promises and effects settle before the text is
      // checked.
      await new Promise((done) => setTimeout(done, 20))
    })
  await step(() => root.render(<HostContext value={host}>{<Folder />}</HostContext>))
  await step(late[0])
  expect(place.textContent).toBe('/work 200')
  await step(() => host.setState({ state: hostState({ workspace: '/other' }) }))
  // The second request is still open here, so the old folder's data and status must already be
  // gone.
  expect(place.textContent).toBe('null null')
  await step(late[1])
  expect(place.textContent).toBe('/other 200')
})
