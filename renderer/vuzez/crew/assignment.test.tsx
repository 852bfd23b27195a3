/*
 * Goes the whole way from a click in the picker to the stored crew, in a real browser. The crew is
 * filled before anything is shown, and the result is read from the store, not from the screen. The
 * same picker is first shown without an agent id and then with one.
 */
import { useEffect } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { crewKey, readCrew, updateCrew } from '#renderer/foundation/notices/crew.ts'
import { vuzezAssignmentKey } from '#renderer/foundation/notices/crewTypes.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { CrewAssignmentSelect } from './CrewAssignmentSelect.tsx'
import './register.ts'
import { upsertVuzezIdentity } from './registry.ts'

/**
 * The picker takes its conversation from the app, so one has to be opened before a choice can be
 * made.
 */
function Here({ agentId }: { agentId: string | null }) {
  const open = useApp(({ open }) => open)
  useEffect(() => open('here'), [open])
  return <CrewAssignmentSelect agent={{ agentId }} />
}

test('an agent works in the name that it is given, once it can be told from others', async () => {
  const key = crewKey(null, '/work')
  const ada = { id: 'a', name: 'Ada', purpose: 'Reads', color: 'scout' }
  updateCrew(key, (crew) => upsertVuzezIdentity(crew, ada))
  const world = createWorld()
  world.thread('here')
  const { show } = showInWindow(<Here agentId={null} />, { world })
  const select = page.getByRole('combobox', { name: 'Vuzez identity' })
  await expect.element(select).toBeDisabled()
  show(<Here agentId="agent" />)
  await select.click()
  await page.getByRole('option', { name: 'Ada' }).click()
  const work = vuzezAssignmentKey('here', 'agent')
  await expect.poll(() => readCrew(key).crew.assignments).toEqual({ [work]: 'a' })
  await select.click()
  await page.getByRole('option', { name: 'No identity assigned' }).click()
  // Choosing nobody removes the entry; no marker stays behind.
  await expect.poll(() => readCrew(key).crew.assignments).toEqual({})
})
