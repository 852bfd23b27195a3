import { expect, test } from 'vitest'
import { encodeVuzezTemplate, parseVuzezTemplateLink } from './link.ts'
import { normalizeVuzezTemplate } from './template.ts'

const token = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')

test('a template comes back as it was shared', () => {
  const template = normalizeVuzezTemplate({
    name: 'Žofie 🦊',
    purpose: 'Reads\nmail',
    color: 'amber',
    instructions: 'Be “kind” & ask?',
    skills: ['a', ' b '],
    createdAt: '2026-01-02T03:04:05.123+01:00',
  })
  const fragment = encodeVuzezTemplate(template)
  expect(fragment).toMatch(/^#vuzez-template=[\w-]+$/)
  for (const link of [
    fragment,
    `ridavuz://vuzez/${fragment}`,
    ` ${fragment.slice(16)} `,
    `x?${fragment.slice(1)}&y=1`,
  ]) {
    expect(parseVuzezTemplateLink(link)).toEqual(template)
  }
})

test('what the platform calls otherwise, and what is too much', () => {
  expect(
    normalizeVuzezTemplate({
      ...{ about: 'a'.repeat(200), colorway: 'violet', soul: ' s ', suggestedRoutines: ['r', '', 7, 'q'] },
      ...{ skills: Array(30).fill('k'), connectors: [], agent: ' ', createdAt: '2026-01-02', name: ' ' },
    }),
  ).toEqual({
    ...{ version: 1, name: 'Vuzez', purpose: 'a'.repeat(160), color: 'violet', soul: 's', instructions: 's' },
    ...{ triggers: ['r', 'q'], skills: Array(20).fill('k') },
  })
  expect(normalizeVuzezTemplate({ color: 'pink', colorway: 'violet' }).color).toBe('scout')
  // No half of a character, no half of a secret.
  expect(normalizeVuzezTemplate({ name: '🦊'.repeat(61) }).name).toBe('🦊'.repeat(60))
  expect(normalizeVuzezTemplate({ name: `${'n'.repeat(50)} ghp_${'a1'.repeat(20)}` }).name).toBe(
    `${'n'.repeat(50)} [REDACTED`,
  )
})

test('a signature stays with the token it belongs to', () => {
  const signed = `${token({ name: 'V' })}.${'s'.repeat(16)}`
  expect(parseVuzezTemplateLink(signed)).toMatchObject({ name: 'V', signature: 's'.repeat(16), signedToken: signed })
  // A template can't bring one along.
  expect(parseVuzezTemplateLink(token({ name: 'V', signature: 's', signedToken: 't' }))).toEqual(
    normalizeVuzezTemplate({ name: 'V' }),
  )
})

test.each([
  ['nothing', ''],
  ['a mark alone', '#vuzez-template='],
  ['a list', token([{ name: 'V' }])],
  ['null', token(null)],
  ['a text', token('V')],
  ['no name', token({ purpose: 'x' })],
  ['a blank name', token({ name: ' \n' })],
  ['another version', token({ version: 2, name: 'V' })],
  ['a short signature', `${token({ name: 'V' })}.${'s'.repeat(15)}`],
  ['three parts', `${token({ name: 'V' })}.${'s'.repeat(16)}.${'s'.repeat(16)}`],
  ['foreign characters', `${token({ name: 'V' })}%00`],
  ['broken UTF-8', Buffer.from('{"name":"V\xff"}', 'latin1').toString('base64url')],
  ['no JSON', Buffer.from('{name:V}').toString('base64url')],
  ['base64 that ends too soon', 'A'],
  ['depth', Buffer.from('['.repeat(12_000)).toString('base64url')],
  ['16,385 characters', token({ name: 'V', soul: 'x'.repeat(13_000) })],
])('%s is no template', (_, link) => {
  expect(parseVuzezTemplateLink(link)).toBe(null)
})
