/*
 * Runs the sandbox section in a real browser page against a fake Engine, and checks customGlobs
 * and isolationState directly. open() keeps one overlay file in memory, answers reads and writes
 * of it, and passes other requests to the fake world's own answers. Its replies can be held back
 * and let go, which shows the page between a request and its answer. What was accepted collects in
 * `written`, so a test can tell a refused write from none.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { openSettingsWindow } from '#renderer/settings/testing/settings.tsx'
import { customGlobs } from './DenyGlobsRow.tsx'
import { type Isolation, isolationState, platformOf } from './isolation.ts'

/** An Engine with the folder's file, which it writes only over what the writer has seen. */
function open(text: string | null, posture = 'ask') {
  const file = { text, version: 1, written: [] as string[], isHeld: false, held: [] as (() => void)[] }
  // Made from the version, so each accepted write changes it: version 1 is 63 zeros and a 1.
  const revision = () => `${file.version}`.padStart(64, '0')
  const { world } = openSettingsWindow({
    at: '/general?row=sandbox',
    schema: [{ key: 'permission_posture', default: 'ask', value: posture }],
  })
  // Taken before world.answer is replaced below; read later, it would be the new function calling
  // itself.
  const { answer } = world
  const reply = (line: string, body: unknown) => {
    if (line.startsWith('GET /v1/workspace/files/read')) {
      return file.text === null ? refusal(404) : ok({ content: file.text, revision: revision() })
    }
    const { content, expected_revision: expected } = body as Record<string, string | null>
    // Without a file the writer has to expect null, otherwise the current revision. A mismatch is
    // refused before anything is changed.
    if (expected !== (file.text === null ? null : revision())) return refusal(409, 'file_changed')
    file.text = content!
    file.version += 1
    file.written.push(file.text)
    return ok({ path: '.ridavuz/sandbox.toml', revision: revision() })
  }
  world.answer = (line, request) => {
    // No capabilities are given, so whether the overlay is obeyed rests on the version alone.
    if (line === 'GET /v1/runtime/info') return ok({ version: '0.10.5', sandbox: { kind: 'linux-bwrap' } })
    if (!line.includes('/v1/workspace/files')) return answer(line, request)
    if (!file.isHeld) return reply(line, request.body)
    // The reply is worked out when it is let go, not when it was asked for, so it sees the file as
    // it is by then.
    return new Promise((give) => file.held.push(() => give(reply(line, request.body))))
  }
  return Object.assign(file, {
    letGo() {
      // Lifted first, so that requests which follow from these answers, such as a second write,
      // aren't held again. splice empties the list, and each answer is given once.
      file.isHeld = false
      for (const give of file.held.splice(0)) give()
    },
  })
}

const profile = page.getByRole('combobox', { name: 'Isolation in this folder' })
const network = page.getByRole('switch', { name: 'Cut off the network' })
const pattern = page.getByRole('textbox', { name: 'File or folder pattern to protect' })

test('nothing is written before the file was read, and then all that it says stays', async () => {
  const file = open('# Mine\nread_only = ["docs"]\ndeny = ["secrets/**"]\n')
  file.isHeld = true
  await expect.element(page.getByText('Linux isolation')).toBeVisible()
  // Makes sure the read is really under way and waiting; the disabled controls below then prove
  // something.
  await expect.poll(() => file.held.length).toBeGreaterThan(0)
  await expect.element(profile).toBeDisabled()
  await expect.element(network).toBeDisabled()
  file.letGo()

  // The second change doesn't wait for the first one.
  await expect.element(network).toBeEnabled()
  // Keeps the first write open while the pattern is typed. The second change starts from the
  // overlay already shown, so the second text holds both, with the spaces around *.pem trimmed.
  file.isHeld = true
  await network.click()
  await userEvent.type(pattern, ' *.pem {Enter}')
  file.letGo()
  await expect
    .poll(() => file.written)
    .toEqual([
      'restrict_network = true\nread_only = ["docs"]\ndeny = ["secrets/**"]\n',
      'restrict_network = true\nread_only = ["docs"]\ndeny = ["secrets/**", "*.pem"]\n',
    ])
  await expect.element(pattern).toHaveFocus()
  await page.getByRole('button', { name: 'Remove · secrets/**' }).click()
  await expect.poll(() => file.written.at(-1)).toContain('deny = ["*.pem"]')
  // The button that was clicked is gone with its pattern.
  await expect.element(pattern).toHaveFocus()
})

test('a file that has changed meanwhile is left alone, and shows as it is now', async () => {
  const file = open(null)
  await expect.element(network).toBeEnabled()
  // Appears behind the page's back: the page still expects no file, so its write is refused with
  // 409.
  file.text = 'extends = "strict"\n'
  await network.click()
  await expect.element(page.getByText(/^Couldn’t save this change/)).toBeVisible()
  await expect.element(profile).toHaveTextContent('Strict')
  expect(file.written).toEqual([])
  // Reads the file again and clears the message, but doesn't repeat the refused change; hence the
  // second click on the switch.
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByText(/^Couldn’t save this change/)).not.toBeInTheDocument()
  await network.click()
  await expect.poll(() => file.written).toEqual(['extends = "strict"\nrestrict_network = true\n'])
})

test('a file with a mistake says where it is, and can only be reset', async () => {
  // The missing quotes make it unparsable, yet it has a revision, and that is enough to replace
  // it.
  const file = open('deny = [secrets]\n')
  await expect.element(page.getByText('sandbox.toml:1: deny: expected quoted string')).toBeVisible()
  await expect.element(network).toBeDisabled()
  await page.getByRole('button', { name: 'Reset', exact: true }).click()
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  await page.getByRole('dialog').getByRole('button', { name: 'Reset' }).last().click()
  // An empty overlay is written as an empty text.
  await expect.poll(() => file.written).toEqual([''])
  await expect.element(network).toBeEnabled()
})

test('what was read last still shows, locked, while the file can’t be told', async () => {
  const file = open('deny = ["secrets/**"]\n')
  const own = page.getByText('secrets/**', { exact: true })
  await expect.element(own).toBeVisible()
  file.text = 'deny = [secrets]\n'
  // Coming back to the window is what makes the page read the file again; the change above sends
  // no signal.
  dispatchEvent(new Event('focus'))
  await expect.element(page.getByText('sandbox.toml:1: deny: expected quoted string')).toBeVisible()
  await expect.element(own).toBeVisible()
  await expect.element(pattern).toBeDisabled()
})

test('with full access nothing here has an effect, and it says so', async () => {
  // The setting is spelled with a hyphen, while isolationState knows it as full_access;
  // parsePosture stands between them.
  open('extends = "off"\n', 'full-access')
  await expect.element(page.getByText('Readable')).toBeVisible()
  await expect.element(profile).toBeDisabled()
  await expect.element(page.getByText('Off-limits files (not in effect)')).toBeVisible()
})

test.each([
  ['secrets/**', 'This one is already in the list.'],
  ['.env', 'This one is always protected.'],
])('%s is no new pattern', async (glob, problem) => {
  const file = open('deny = ["secrets/**"]\n')
  // The field is disabled until the file was read, and typing would go nowhere.
  await expect.element(pattern).toBeEnabled()
  await userEvent.type(pattern, `${glob}{Enter}`)
  await expect.element(page.getByText(problem)).toBeVisible()
  expect(file.written).toEqual([])
})

// " a " and "a" become one after trimming, ".env" is protected anyway, and the "b" with a
// direction override is dropped rather than cleaned.
test('of a list that was written by hand, each of the person’s own shows once', () =>
  expect(customGlobs([' a ', 'a', '', '.env', 'b\u202e', 'b'])).toEqual(['a', 'b']))

test.each([
  ['MacIntel', null, 'ask', 'unknown'],
  ['MacIntel', '?', 'ask', 'configured'],
  ['Linux x86_64', 'none', 'ask', 'unavailable'],
  ['Win32', '?', 'ask', 'unavailable'],
  ['Win32', 'linux-bwrap', 'ask', 'configured'],
  ['Linux x86_64', 'linux-bwrap', 'full_access', 'bypassed'],
] as const)('on %s with "%s" and the permission %s, isolation is %s', (system, means, posture, state) => {
  // A null in the table stands for an Engine that hasn't answered yet, not for one without a named
  // means.
  const isolation: Isolation | null = means && { kind: 'ready', means, isAdjustable: true }
  expect(isolationState(posture, isolation, platformOf(system))).toBe(state)
})
