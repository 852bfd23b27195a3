import { expect, it } from 'vitest'
import { beginningOf } from './beginnings.ts'

it.each([
  ['node --test test/a.test.js', 'node --test'],
  ['npm test -- a.test.ts -t name', 'npm test'],
  ['npm run test:unit -- a', 'npm run test:unit'],
  ['python3 -m pytest -x tests/test_a.py', 'python3 -m pytest'],
  ['go test ./pkg/...', 'go test'],
  ['git diff main..topic -- src', 'git diff'],
  ['vitest run a', 'vitest run'],
  // Signs of the shell.
  ...['node --test a.js; rm b', 'node --test $(cat a)', 'node --test a > b', 'npm test\nrm b', 'X=1 npm test'].map(
    none,
  ),
  // Code, or a program, as an argument.
  ...['node --test -pe 1', 'node --test --import=./a.js', 'go test -exec rm ./...', 'npm test --script-shell=./a'].map(
    none,
  ),
  // What runs others, does more than test, or isn't known.
  ...[
    'node a.js',
    'npx vitest a',
    'sh a.sh',
    'env npm test',
    'make test',
    'git push',
    'rm a',
    './cat a',
    'catch a',
  ].map(none),
  // Files of others.
  ...['node --test /tmp/a.js', 'cat ../a', 'npm test -- --root=/tmp', 'git diff --output=a'].map(none),
])('%s is allowed by %j', (line, beginning) => expect(beginningOf(line)).toBe(beginning))

function none(line: string): [string, null] {
  return [line, null]
}
