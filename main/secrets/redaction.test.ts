import { expect, test } from 'vitest'
import { createRedaction } from './redaction.ts'

const { redactForDiagnostics, redactRegistered, registerSecret, forgetSecret, shortenHomePath } = createRedaction({
  homeFolders: ['/home/ann/', '/', '/home/ann/real'],
})
const mixed = 'aB3'.repeat(11)

test.each([
  ['password=12345', 'password=[redacted]'],
  ['{"authorization": "Basic YW5uOjEyMzQ="}', '{"authorization": "[redacted]"}'],
  ['mytoken: abc; next', 'mytoken: [redacted]; next'],
  ['API_KEY=[redacted]', 'API_KEY=[redacted]'],
  ['git clone https://ann:changeme@host.example/x', 'git clone https://[redacted]@host.example/x'],
  ['from ann.lee+work@mail.example.org to', 'from [email] to'],
  [`id ${mixed} end`, 'id [redacted] end'],
  [`id ${mixed.toLowerCase()} end`, `id ${mixed.toLowerCase()} end`],
  ['in /home/ann/real/x and /home/ann/y', 'in ~/x and ~/y'],
  ['Bearer short', 'Bearer [redacted]'],
])('%s', (text, clean) => {
  expect(redactForDiagnostics(text)).toBe(clean)
})

test('what this run holds never shows, whole or in part', () => {
  const secrets = ['plain words', 'plain words and more', 'seven77']
  secrets.forEach(registerSecret)
  expect(redactRegistered('plain words and more; plain words; seven77')).toBe('[redacted]; [redacted]; seven77')
  expect(redactRegistered('/x?ticket=a1#b&Code=c2 BEARER d3')).toBe(
    '/x?ticket=[redacted]#b&Code=[redacted] BEARER [redacted]',
  )
  forgetSecret('plain words')
  expect(redactRegistered('plain words')).toBe('plain words')
  expect(shortenHomePath('/etc')).toBe('/etc')
})

test('a long text costs no more than its length', () => {
  const begun = process.cpuUsage()
  for (const piece of ['a', 'a-', 'a.', '://', 'token', 'Bearer ']) redactForDiagnostics(piece.repeat(200_000))
  expect(process.cpuUsage(begun).user / 1000).toBeLessThan(5000)
})
