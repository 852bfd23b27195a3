/*
 * Renders SoulView in a browser against a world whose answer function plays the Engine or the
 * account. In the tests that save, a write changes the same object that the next read returns, so
 * the text shown afterwards has been through edit, request and new read. Those tests also collect
 * the write requests, to check which revision was sent along.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { SoulView } from './SoulView.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = () => page.getByRole('textbox')

test('a file keeps its line breaks, and a save that fails loses no word', async () => {
  const world = createWorld()
  const file = { text: 'One\r\nTwo', path: '/home/SOUL.md', revision: 'a'.repeat(64), writable: true }
  let isAway = true
  const saves: RequestEnvelope[] = []
  world.answer = (line, request) => {
    if (!line.includes('/v1/vuzez/soul')) return undefined
    if (line.startsWith('GET')) return ok(file)
    saves.push(request)
    // The saved text comes back in the body, which saveInEngine compares with what it sent before
    // it reports 'saved'.
    return isAway ? lost : ok(Object.assign(file, request.body, { revision: 'b'.repeat(64) }))
  }
  showInWindow(<SoulView />, { world })
  await button('Edit').click()
  // The caret stands at the end on opening, so Enter and the word go after 'Two'.
  await userEvent.keyboard('{Enter}Three')
  await button('Save').click()
  await expect.element(page.getByText('That didn’t work. Try again.').first()).toBeVisible()
  await expect.element(field()).toHaveValue('One\nTwo\nThree')

  isAway = false
  await button('Save').click()
  await expect.element(button('Edit')).toHaveFocus()
  expect(file.text).toBe('One\r\nTwo\r\nThree')
  // The failed save left the edit's base alone, so the second try names the same revision.
  expect(saves.map(({ ifMatch }) => ifMatch)).toEqual(['a'.repeat(64), 'a'.repeat(64)])
})

test('what was written is given up only when the person says so', async () => {
  const world = createWorld()
  world.answer = (line) =>
    line.includes('/v1/vuzez/soul') ? ok({ text: 'One', path: '/', revision: 'new', writable: true }) : undefined
  showInWindow(<SoulView />, { world })
  await button('Edit').click()
  await userEvent.keyboard('!')
  await button('Cancel').click()
  // The dialog's closeLabel has the same text as its Cancel action, hence last.
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).last().click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.element(field()).toHaveValue('One!')
  await button('Cancel').click()
  await button('Discard changes').click()
  await expect.element(page.getByText('One', { exact: true })).toBeVisible()
})

test('where the Engine has no soul, that of the person’s account is shown and written', async () => {
  const world = createWorld()
  const agent = { id: 'm', name: 'Otto', isMain: true, instructions: 'Be calm.', revision: 4 }
  const saves: RequestEnvelope[] = []
  world.answer = (line, request) => {
    // A 404 leaves no Engine document to write to, which sends useSoulDocument to the account's
    // main agent.
    if (line.includes('/v1/vuzez/soul')) return refusal(404)
    if (request.method !== 'PATCH') return line.includes('/api/agents') ? ok({ agents: [agent] }) : undefined
    saves.push(request)
    return ok(Object.assign(agent, request.body, { revision: 5 }))
  }
  showInWindow(<SoulView />, { world, state: hostState({}, 'ada') })
  await expect.element(page.getByText('cloud://agents/m/SOUL.md')).toBeVisible()
  await button('Edit').click()
  await userEvent.keyboard(' Be brief.')
  await userEvent.keyboard('{Control>}s{/Control}')
  await expect.element(page.getByText('Be calm. Be brief.')).toBeVisible()
  // The revision comes from the edit's base, 4, not from the 5 that the answer sets.
  expect(saves[0]!.body).toMatchObject({ instructions: 'Be calm. Be brief.', expectedRevision: 4 })
})
