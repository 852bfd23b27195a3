/*
 * Drives the import dialog in a browser page against a fake host whose handler gives one fixed
 * verdict. The tests differ in whether the link carries a signature part and in what the host
 * answers, and they look at the button, the texts and the calls to onImport and onClose.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { encodeVuzezTemplate } from '#core/templates/link.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { VuzezTemplateImportDialog } from './VuzezTemplateImportDialog.tsx'

const link = (name: string) => encodeVuzezTemplate({ name, instructions: 'Be kind.' })
const signed = (name: string) => `${link(name)}.${'s'.repeat(20)}`

/**
 * The default verdict says Eve while the links say Ada or Ben, so the name that reaches onImport
 * tells whether the platform's template or the link's own was used.
 */
function open(given: string, verdict = ok({ template: { name: 'Eve' } })) {
  const { host } = createFakeHost(() => verdict)
  const [onImport, onClose] = [vi.fn(async (_: object): Promise<string | null> => null), vi.fn()]
  showInWindow(<VuzezTemplateImportDialog api={host} person="ann" link={given} {...{ onImport, onClose }} />)
  return { onImport, onClose }
}

const field = page.getByRole('textbox', { name: 'Link' })
const add = page.getByRole('button', { name: 'Add from link' })
const known = page.getByRole('checkbox', { name: 'I know who sent me this link' })

test('what nobody has signed is taken once the person knows the sender, of this very link', async () => {
  const { onImport, onClose } = open(link('Ada'))
  await expect.element(page.getByText('Instructions · 8 characters')).toBeVisible()
  await expect.element(add).toBeDisabled()
  await known.click()
  await expect.element(add).toBeEnabled()
  await userEvent.fill(field, link('Ben'))
  await expect.element(page.getByText('Ben')).toBeVisible()
  // Editing the link has cleared the tick given for Ada, so it must be given again.
  await expect.element(add).toBeDisabled()
  await known.click()
  onImport.mockResolvedValueOnce('Not saved')
  await add.click()
  await expect.element(page.getByText('Not saved')).toBeVisible()
  // The failed save got Ben's template, and the dialog stayed open: onClose has no calls.
  expect([onImport.mock.calls[0]![0], onClose.mock.calls]).toMatchObject([{ name: 'Ben' }, []])
})

test('what the platform vouches for is taken as it says, and nothing on an unchecked signature', async () => {
  const { onImport, onClose } = open(signed('Ada'))
  await add.click()
  await expect.poll(() => onClose.mock.calls.length).toBe(1)
  expect(onImport.mock.calls).toMatchObject([[{ name: 'Eve' }]])
})

// A 500 leaves the signature unchecked and a 403 rejects it; the texts differ, but the button
// stays disabled in both cases.
test.each([
  ['is away', refusal(500), /Couldn’t check who signed/],
  ['says no', refusal(403), /was changed after it was signed/],
])('a signed link can’t be used when the platform %s', async (_, verdict, told) => {
  open(signed('Ada'), verdict)
  await expect.element(page.getByText(told)).toBeVisible()
  await expect.element(add).toBeDisabled()
})
