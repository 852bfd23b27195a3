/*
 * Checks feedback at three depths: the wording of the recovery report for given host and probe
 * states, the shortening of a mail link, and the whole dialog in a browser page. The last one goes
 * through the palette store, the late-loaded dialog, the engine probe and the stored draft, with a
 * fake world answering the engine's requests. Its steps build on each other, since text left by
 * one opening is expected in the next.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { readRecord } from '#renderer/foundation/kept/records.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { openFeedback, usePaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { feedbackMailto } from './feedbackReport.ts'
import { LateFeedback } from './late.ts'
import { recoveryReport } from './recoveryReport.ts'

/**
 * The message holds a path and a name on purpose: neither may turn up in a report.
 */
const engine = (more: object) => ({
  engine: {
    state: 'ready',
    source: 'launched',
    commit: null,
    version: '0.10.5',
    message: '/home/ann is away',
    ...more,
  },
})

test.each([
  [
    'all is well',
    {},
    { folder: true, provider: { credentialState: 'configured', lastCheck: { ok: true } } },
    'OK OK Key saved OK',
  ],
  [
    'a refused key',
    {},
    { folder: true, provider: { credentialState: 'configured', lastCheck: { ok: false, category: 'authentication' } } },
    'OK OK Needs attention Needs attention',
  ],
  [
    'a folder that is gone',
    { state: 'unavailable', folder: true },
    null,
    'Needs attention Needs attention Not checked Not checked',
  ],
  [
    'a model of this computer',
    { state: 'reconnecting' },
    { folder: null, provider: { credentialState: 'local' } },
    'Reconnecting Not checked Not needed Not checked',
  ],
])('a report tells of %s, and no names', (_, more, probe, words) => {
  // "1.2" lacks a third number and so isn't accepted as a version. The app's line is left out, and
  // the engine version comes first.
  const lines = recoveryReport(hostState(engine(more), 'ann'), probe as never, undefined, '1.2').split('\n')
  expect(lines[0]).toBe('Engine version: 0.10.5')
  // The next four lines are engine, folder, key and provider call, in that order; only the words
  // after the colon are compared.
  expect(
    lines
      .slice(1, 5)
      .map((line) => line.split(': ')[1])
      .join(' '),
  ).toBe(words)
  expect(lines.join()).not.toMatch(/ann|home/)
})

test('a letter keeps as much of a long description as its link can hold', () => {
  // Five UTF-16 units become 24 characters once encoded (6 for "ü", 12 for the emoji, 3 for a
  // space, twice), so 900 repeats make 21600 and must be cut.
  const link = feedbackMailto({ category: 'problem', description: 'ü 😀 '.repeat(900), diagnostics: 'Folder: OK' })
  const { searchParams } = new URL(link)
  // The lower bound shows that the cut comes late: one more character costs at most 12.
  expect(link.length).toBeGreaterThan(4050)
  expect(link.length).toBeLessThanOrEqual(4096)
  expect(searchParams.get('subject')).toBe('Ridavuz bug report')
  expect(searchParams.get('body')).toMatch(/[ü😀 ]…\n\nClient: desktop\n\n--- Diagnostics ---\nFolder: OK$/u)
  // A plus sign would be read as a literal one by mail programs, and %EF%BF%BD would betray an
  // emoji cut in half.
  expect(link).not.toMatch(/\+|%EF%BF%BD/)
})

/**
 * Mounts the late part only while a request stands in the store.
 */
function Requested() {
  return usePaletteOverlay(({ feedback }) => feedback !== null) && <LateFeedback />
}

test('a problem is reported by keyboard alone; what was written outlives dialog and window', async () => {
  const copied: string[] = []
  // Takes the text from whatever field has focus at the moment of copying, and reports success so
  // that the dialog closes.
  const copy = vi.spyOn(document, 'execCommand').mockImplementation(() => {
    copied.push((document.activeElement as HTMLTextAreaElement).value)
    return true
  })
  const world = createWorld()
  // The 410 makes the folder check fail, and the missing credential does the same for the key; the
  // report further down relies on both.
  world.answer = (line) =>
    line.startsWith('GET /v1/workspace/status')
      ? refusal(410)
      : line.startsWith('GET /v1/providers')
        ? ok({ current: 'a', providers: [{ id: 'a', credentialState: 'missing' }] })
        : undefined
  showInWindow(<Requested />, {
    world,
    host: { appInfo: async () => ({ version: '0.10.5', packaged: true, platform: 'linux' }) },
  })
  openFeedback()
  const field = page.getByRole('textbox', { name: 'Details' })
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('It stopped{Escape}')
  await expect.element(field).not.toBeInTheDocument()
  // The scope has null for the person, as nobody is signed in. Polled, because the record may be
  // written a little after the typing.
  await expect.poll(() => readRecord('draft:[null,"feedback"]')).toMatchObject({ text: 'It stopped' })

  openFeedback()
  await expect.element(field).toHaveValue('It stopped')
  await expect.element(page.getByRole('checkbox', { name: 'Include diagnostics' })).toBeChecked()
  await page.getByRole('button', { name: 'Connection details' }).click()
  await expect.element(page.getByText('Provider key: Needs attention')).toBeVisible()
  await page.getByRole('button', { name: 'Copy report' }).click()
  await expect.element(field).not.toBeInTheDocument()
  // "Folder: Needs attention" comes from the probe, so this also proves that the unfolded
  // section's report reached the letter.
  expect(copied).toEqual([
    expect.stringMatching(
      /^Ridavuz bug report\n\nIt stopped\n\nClient: desktop \(0\.10\.5\)\n\n--- Diagnostics ---\nApp version: 0\.10\.5\n(.+\n)+Folder: Needs attention/,
    ),
  ])
  copy.mockRestore()

  // It may not have arrived, but the next start begins with an empty report.
  await expect.poll(() => readRecord('draft:[null,"feedback"]')).toBeUndefined()
  // Same window: the draft's record is gone, yet the handed-over text is still shown.
  openFeedback()
  await expect.element(field).toHaveValue('It stopped')
  // Editing ends the handed-over state, so the new text is stored as a draft again.
  await userEvent.keyboard('{Control>}a{/Control}{Delete}Again')
  await expect.poll(() => readRecord('draft:[null,"feedback"]')).toMatchObject({ text: 'Again' })
})
