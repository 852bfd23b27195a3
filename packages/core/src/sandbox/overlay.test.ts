/*
 * Pins down how the sandbox file is read and written: the accepted spellings, the exact error with
 * its line, and the single form that writing gives. Fixed rows cover reading, one sample covers
 * the written form, and generated overlays go through writing and reading and must come back
 * equal.
 */
import { expect, it } from 'vitest'
import { emptySandboxOverlay, parseSandboxOverlay, type SandboxOverlay, serializeSandboxOverlay } from './overlay.ts'

/**
 * The overlay or the error text, so that one table can hold both outcomes.
 */
const read = (text: string) => {
  const read = parseSandboxOverlay(text)
  return read.ok ? read.overlay : read.error
}

// The last two rows stand on either side of the size limit: 1 + 2 × 32767 + 1 is 65536 bytes and
// passes, one more is refused.
it.each<[string, string | Partial<SandboxOverlay>]>([
  ['', {}],
  ['# nothing\n\n  # here\r\n', {}],
  ['extends = "Workspace-Write"', { extends: 'workspace' }],
  ["extends = ' danger-full-access '\nrestrict_network = false", { extends: 'off', restrict_network: false }],
  ['deny = [ # why\n  "a#b]", # because\n\n  \'c\\d\',\n] # end', { deny: ['a#b]', 'c\\d'] }],
  ['deny = ["a"]\ndeny = []', {}],
  [String.raw`deny = ["a\w\"b\\"]`, { deny: ['a\\w"b\\'] }],
  ['extends = strict', 'sandbox.toml:1: extends: expected quoted string'],
  ["extends = 'a'b'", 'sandbox.toml:1: extends: unexpected quote in literal string'],
  ['extends = "a"b"', 'sandbox.toml:1: extends: unexpected unescaped quote'],
  [
    '\nextends = "loose"',
    'sandbox.toml:2: unknown sandbox profile `loose` (expected workspace, read-only, strict, or off)',
  ],
  ['restrict_network = "true"', 'sandbox.toml:1: restrict_network must be true or false'],
  ['[sandbox]', 'sandbox.toml:1: expected `key = value`'],
  ['= 1', 'sandbox.toml:1: unsupported key ``'],
  ['Deny = []', 'sandbox.toml:1: unsupported key `Deny`'],
  ['deny = "a"', 'sandbox.toml:1: deny: expected array `[...]`'],
  ['deny = [\n"a",\n,\n"b"]', 'sandbox.toml:4: deny: unexpected empty array element'],
  [String.raw`read_only = ["a\tb"]`, 'sandbox.toml:1: read_only: control characters are not allowed'],
  ['deny = ["a",\n', 'sandbox.toml:2: unterminated array'],
  ['deny = ["a]\n# x', 'sandbox.toml:2: unterminated array'],
  [`\ufeff${'#'.repeat(70_000)}`, 'sandbox.toml:1: UTF-8 BOM is not supported'],
  [`#${'ä'.repeat(32_767)}x`, {}],
  [`#${'ä'.repeat(32_767)}xy`, 'sandbox.toml exceeds the 65536 byte limit'],
])('reads %j', (text, expected) => {
  // A row names only the fields that differ from the empty overlay.
  expect(read(text)).toEqual(typeof expected === 'string' ? expected : { ...emptySandboxOverlay, ...expected })
})

it('writes one form, and nothing for nothing', () => {
  const text = "# mine\nrestrict_network=true\nextends = 'readonly'\ndeny=['a\"b', \"ü\\\\\",]\nread_write=[]"
  expect(serializeSandboxOverlay(read(text) as SandboxOverlay)).toBe(
    'extends = "read-only"\nrestrict_network = true\ndeny = ["a\\"b", "ü\\\\"]\n',
  )
  expect(serializeSandboxOverlay(emptySandboxOverlay)).toBe('')
})

it('reads back whatever it writes', () => {
  // A fixed seed gives the same 2000 overlays on every run, so a failure can be repeated.
  let seed = 7
  const random = (most: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % most
  }
  // Mostly characters that mean something to the reader. Control characters are left out, because
  // reading refuses them in lists.
  const pieces = ['"', "'", '\\', '#', ']', '[', ',', '=', ' ', 'n', 't', 'x', 'é', '**/', '😀']
  const item = () => Array.from({ length: random(7) }, () => pieces[random(pieces.length)]).join('')
  const list = () => Array.from({ length: random(4) }, item)
  for (let round = 0; round < 2000; round++) {
    // When `random(2)` gives 0, spreading it adds nothing. So an optional field is sometimes
    // absent, and `restrict_network` also occurs as a written false.
    const overlay: SandboxOverlay = {
      ...(random(2) && { extends: (['workspace', 'read-only', 'strict', 'off'] as const)[random(4)]! }),
      ...(random(2) && { restrict_network: random(2) === 1 }),
      ...{ read_only: list(), read_write: list(), deny: list() },
    }
    expect(read(serializeSandboxOverlay(overlay))).toEqual(overlay)
  }
})
