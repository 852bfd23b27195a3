/*
 * Checks that the header says "no folder" for a Vuzez's home whose workspace is the host's scratch
 * folder.
 */
import { expect, it } from 'vitest'
import { showView, textOf } from '#renderer/composer/view/testing/view.tsx'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

it('names the folder in which the Vuzez is at home, whatever the window shows', async () => {
  await showView({
    listing: { workspace: '/scratch' },
    state: hostState({ scratchFolder: '/scratch' }),
    prepare: (_, id) => writePref('vuzez-home-2', id),
  })
  // Only the start is compared, since the conversation's title follows in the same nav.
  await expect.poll(() => textOf('header nav')?.startsWith(translate('workspace.no_folder'))).toBe(true)
})
