/*
 * Draws a small component that prints the place from useStartPlace, and changes the signed-in
 * person while a choice is in the store. The choice itself isn't cleared on that change; the hook
 * has to ignore it because it carries another person. The store outlives the test, so the choice
 * is reset at the end.
 */
import { expect, it, onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { bindCloud } from '#renderer/foundation/cloud/stores.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { resetNewSessionPlace, setNewSessionPlace, useStartPlace } from './startPlace.ts'

const Where = () => <p>begins in {useStartPlace().place}</p>

it('begins nowhere that somebody else has chosen', async () => {
  const world = createWorld()
  world.answer = (line) => (line === 'GET /api/environments' ? ok({ environments: [] }) : undefined)
  const { api, tell } = showInWindow(<Where />, { world, state: hostState({}, 'ada') })
  onTestFinished(() => bindCloud(api, null))
  onTestFinished(resetNewSessionPlace)
  // The list of environments is empty, yet the choice shows: a chosen cloud place holds without
  // its environment.
  setNewSessionPlace('cloud:boat')
  await expect.element(page.getByText('begins in cloud:boat')).toBeVisible()
  tell(hostState({}, 'bo'))
  await expect.element(page.getByText('begins in this-mac')).toBeVisible()
})
