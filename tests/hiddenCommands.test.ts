/** What is shown of a command that waits for approval, held against what real shells make of it. */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { redactCommand } from '#renderer/content/display/redactCommand.ts'

const key = 'sk-boom-aaaaaaaaaaaa'
const shells = ['/bin/sh', '/bin/bash'].filter(existsSync)

/** The programs that a line starts, each with its words, in a folder where every program only notes just that. */
function runs(shell: string, line: string): string[][] {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-commands-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const notes = join(folder, 'notes')
  const noting = `#!/bin/sh\nline="\${0##*/}"; for word; do line="$line\t$word"; done; printf '%s\\0' "$line" >>'${notes}'`
  writeFileSync(notes, '')
  mkdirSync(join(folder, 'cookie:'))
  for (const name of ['boom', 'curl', 'tool', 'token=boom', key]) {
    writeFileSync(join(folder, name), noting, { mode: 0o755 })
  }
  for (const name of ['sh', 'env']) symlinkSync(name === 'sh' ? '/bin/sh' : '/usr/bin/env', join(folder, name))
  spawnSync(shell, ['-c', line], { cwd: folder, env: { PATH: folder, HOME: folder }, stdio: 'ignore' })
  const noted = readFileSync(notes, 'utf8').split('\0').slice(0, -1)
  return noted.sort().map((run) => run.split('\t'))
}

const times = (word: string, text: string) => text.split(word).length - 1

test.each([
  // Behind a name, in the next word.
  'X=cookie: boom -r ~',
  'X=authorization:\tboom',
  'X=Bearer boom',
  'X=token= boom',
  'X=PASSWORD: ./././boom',
  'curl -H Cookie: x;boom',
  'tool token=a&boom',
  'tool token=a|boom',
  'curl x://a:b;boom;@c',
  'tool -----BEGIN PRIVATE KEY-----\nboom\n-----END PRIVATE KEY-----',
  // Quotes that only seem to hold together.
  'curl token=\\"; boom; tool \\"',
  `curl "token='"; boom; tool "'"`,
  String.raw`curl 'Cookie: \'; boom; tool '\'`,
  String.raw`curl "Cookie: \\"; boom; tool ""`,
  "curl # 'Cookie: \nboom #'",
  "curl <<E\n'Cookie: \nE\nboom #'",
  "curl <<E\ncurl 'Cookie: \nE\nboom;tool\\'",
  'X=cookie:\\\n boom',
  // Expanded within the word.
  'TOKEN="$(boom)" tool',
  'curl "Cookie: `boom`"',
  'tool token=b*m; boom',
  // The secret is the program.
  key,
  './token=boom',
  '"token=boom"',
  'to\\ken=boom',
  'cookie:/../boom',
  `A=1 ${key}`,
  `2>&1 >out ${key}`,
  `tool &&\\\n ${key}`,
  `! ${key}`,
  `(${key})`,
  `{ ${key}; }`,
  `if ${key}; then :; fi`,
  'exec token=boom',
  `env ${key}`,
  'PATH=cookie:. boom',
  // Read a second time.
  'TOKEN=boom; $TOKEN',
  'TOKEN=boom sh -c \\$TOKEN',
  'sh -c "X=cookie: boom"',
  'eval X="Bearer boom"',
  'e\\val curl "Cookie: a; boom"',
  'trap "X=cookie: boom" 0',
  'curl() { eval "$1"; }; curl "X=cookie: boom"',
  `echo ${key} | sh`,
])('%j hides nothing of what it runs', (line) => {
  for (const shell of shells)
    expect(
      runs(shell, line)
        .map(([program]) => program)
        .join(),
    ).toContain('boom')
  expect(times('boom', redactCommand(line))).toBe(times('boom', line))
})

test.each([
  'tool "X=cookie: boom -r"',
  'curl -F token=@boom',
  'tool token=a/../../boom',
  'tool >token=boom',
  'tool token={a,boom}',
])('%j may be a script, a file or a pattern, and is shown whole', (line) => expect(redactCommand(line)).toBe(line))

test.each([
  ['API_TOKEN=abc tool -v', 'API_TOKEN=█ tool -v'],
  [`export DB_PASSWORD='p@ss!' && tool "--token=abc" ~`, `export DB_PASSWORD='█' && tool "--token=█" ~`],
  [`tool -m "use ${key} here" db://ann:pw@h >out 2>&1`, 'tool -m "use █ here" db://ann:█@h >out 2>&1'],
  ['curl \\\n -H "Authorization: Bearer abc" h | tool', 'curl \\\n -H "Authorization: █" h | tool'],
  [`curl -H 'Cookie: a=1; b=2' "h?token=abc&b=2"; boom`, `curl -H 'Cookie: █' "h?token=█&b=2"; boom`],
  [`curl -d '{"password": "a b", "n": 1}'`, `curl -d '{"password": "█", "n": 1}'`],
  [String.raw`curl -d "{\"token\":\"abc\"}"`, String.raw`curl -d "{\"token\":\"█\"}"`],
  ['curl "token=a"; boom; curl token="b"', 'curl "token=█"; boom; curl token="█"'],
])('%j is shown as %j, which would run the same programs with as many words', (line, expected) => {
  expect(redactCommand(line)).toBe(expected.replaceAll('█', '[redacted]'))
  const outline = (shell: string, line: string) => runs(shell, line).map((words) => [words[0], words.length])
  for (const shell of shells) expect(outline(shell, expected)).toEqual(outline(shell, line))
})

test.each(['a', ' ', '"', "'a'", 'token', 'token=', 'token:"', '://a', '1'])(
  'a megabyte of %j comes to an end',
  (piece) => {
    for (const program of ['curl', 'tool']) {
      expect(redactCommand(`${program} ${piece.repeat(1_000_000 / piece.length)}`)).toMatch(program)
    }
  },
)
