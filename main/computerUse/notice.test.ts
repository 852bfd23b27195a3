/*
 * Feeds the consent notice one state after another, with test windows whose focus the test moves.
 * The order matters: the focus has to be set before a new id is asked, because the choice to show
 * a notice is made once for each id and then remembered.
 */
import { expect, test } from 'vitest'
import type { ComputerUseState } from '#core/records/computerUse.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import { createConsentNotice } from './notice.ts'

test('whoever works elsewhere hears that an agent asks, until that is settled', async () => {
  const { shell, windowContexts, open, folder } = createTestWindows()
  const { window } = await open(folder('project'))
  const tell = createConsentNotice({ shell, windowContexts, logError: (_, error) => expect.unreachable(`${error}`) })
  const ask = (id: string | null) =>
    tell({
      pendingConsent: id && { id, headline: 'Let it?', reason: 'To write.', expiresAt: 0, lines: [] },
    } as ComputerUseState)
  const shown = () => shell.seen.notices.flatMap(({ title, body, open: isOpen }) => (isOpen ? `${title} ${body}` : []))

  await shell.person.focuses(window)
  ask('seen')
  expect(shown()).toEqual([])
  await shell.person.focuses(null)
  ask('seen')
  expect(shown(), 'it was seen').toEqual([])
  // Asked twice with no window focused, the same id must leave one notice.
  ask('unseen')
  ask('unseen')
  expect(shown()).toEqual(['Let it? To write.'])
  ask(null)
  await expect.poll(shown).toEqual([])
})
