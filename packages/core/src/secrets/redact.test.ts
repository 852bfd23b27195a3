import { expect, test } from 'vitest'
import { classifySecret, redactSecrets, redactSecretsUpper } from './redact.ts'

// Written in pieces, so that no scanner takes them for real ones.
const a = (length: number) => 'aB3'.repeat(length).slice(0, length)
const pem = (word: string) => `-----${word} RSA PRIVATE KEY-----`
const lines = `${a(64)}\n${a(64)}\n${a(20)}`

test.each([
  ['a whole key', `x ${pem('BEGIN')}\n${lines}\n${pem('END')} y`, 'x [redacted key] y'],
  ['a key cut off', `x ${pem('BEGIN')}\n${lines}\nand more`, 'x [redacted key]\nand more'],
  ['a key cut off in JSON', `"${pem('BEGIN')}\\n${a(64)}\\n${a(30)}`, '"[redacted key]'],
  ['a first line alone', `${pem('BEGIN')} only`, '[redacted key] only'],
  ['a web token', `t=eyJ${a(9)}.${a(9)}.${a(9)}!`, 't=[redacted]!'],
  ['a web token behind others', `a.b-eyJ${a(9)}.${a(9)}.${a(9)}`, 'a.b-[redacted]'],
  ['two parts only', `eyJ${a(9)}.${a(9)}`, `eyJ${a(9)}.${a(9)}`],
  ['a provider key', `sk-proj-${a(20)}`, '[redacted]'],
  ['a word like one', 'ask-a-question-about-it', 'ask-a-question-about-it'],
  ['a payment key', `pk_live_${a(12)}`, '[redacted]'],
  ['code hosts', `ghp_${a(16)} github_pat_${a(20)} glpat-${a(16)}`, '[redacted] [redacted] [redacted]'],
  ['the platform', `ridavuz_refresh_${a(16)}`, '[redacted]'],
  ['a cloud key', `AKIA${'A1'.repeat(8)} AKIA${'A1'.repeat(9)}`, `[redacted] AKIA${'A1'.repeat(9)}`],
  ['a bearer', `authorization: bearer ${a(16)}`, 'authorization: Bearer [redacted]'],
  ['a short bearer', `Bearer ${a(15)}`, `Bearer ${a(15)}`],
  ['a password in an address', 'git+https://me:geheim@host/x', 'git+https://[redacted]@host/x'],
  ['… without a name', 'redis://:geheim@host', 'redis://[redacted]@host'],
  ['… that is none', 'https://me:$PASS@host', 'https://me:$PASS@host'],
  ['an assignment', 'MY_API_KEY = "abcdefghi"', 'MY_API_KEY="[redacted]"'],
  ['… in small letters', 'export db_password: abcdef', 'export db_password:[redacted]'],
  [
    '… to an example',
    'API_KEY=changeme123 API_KEY=******* API_KEY=[redacted]',
    'API_KEY=changeme123 API_KEY=******* API_KEY=[redacted]',
  ],
  ['… too short', 'API_KEY=abcde', 'API_KEY=abcde'],
  ['… of something else', 'MONKEY=abcdefghi', 'MONKEY=abcdefghi'],
])('%s', (_, text, clean) => {
  expect(redactSecrets(text)).toBe(clean)
  expect(redactSecrets(clean)).toBe(clean)
})

test('shared texts have one marker for all', () => {
  expect(redactSecretsUpper(`${pem('BEGIN')}${pem('END')} Bearer ${a(16)} sk-${a(12)} ftp://a:bcd@e`)).toBe(
    '[REDACTED] Bearer [REDACTED] [REDACTED] ftp://[REDACTED]@e',
  )
})

test('says what a text holds', () => {
  expect(classifySecret(`${pem('BEGIN')}`)).toBe('private key block')
  expect(classifySecret(`npm_${a(20)}`)).toBe('token credential')
  expect(classifySecret('Bearer of news')).toBe(null)
})

// Each of these made a careless pattern start anew at every character.
test.each([
  'a',
  'a_',
  'a-',
  'eyJ-',
  'eyJabcdefg.',
  'x:',
  '://',
  '://a:',
  'API_KEY="',
  'API_KEY ',
  'Bearer ',
  pem('BEGIN'),
  `${pem('BEGIN')}\n`,
  '-----BEGIN ',
  'sk-',
  '\\n',
])('a megabyte of %j costs a moment', (piece) => {
  const text = piece.repeat(1_000_000 / piece.length)
  // The processor's time: on a busy machine the clock's says nothing.
  const start = process.cpuUsage()
  redactSecrets(text)
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(2000)
})
