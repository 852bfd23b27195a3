/** The repository that everybody begins with: small, whole, and with a test that finds something. */

export const firstName = 'harbour-lights'

/**
 * Each key is a path in the repository and each value the whole text of that file, committed in
 * this order. They are template strings, so a backslash meant for a file is written twice, as in
 * the `join` of `lights.js`. Changing any text changes the commit that `firstCommit` describes.
 */
const files = {
  'README.md': `# Harbour lights

Says which lights of a harbour burn at a given hour. \`npm test\` tries it out.
`,
  'package.json': `{
  "name": "harbour-lights",
  "version": "1.0.0",
  "private": true,
  "type": "module",
  "scripts": {
    "start": "node lights.js",
    "test": "node --test"
  }
}
`,
  'package-lock.json': `{
  "name": "harbour-lights",
  "version": "1.0.0",
  "lockfileVersion": 3,
  "packages": { "": { "name": "harbour-lights", "version": "1.0.0" } }
}
`,
  'lights.js': `const lights = [
  { name: 'North pier', from: 18, until: 7 },
  { name: 'South pier', from: 18, until: 7 },
  { name: 'Fish market', from: 4, until: 9 },
]

/** The names of all lights that burn at an hour from 0 to 23. */
export const burning = (hour) =>
  lights.filter(({ from, until }) => hour >= from && hour < until).map(({ name }) => name)

if (process.argv[1] === import.meta.filename) console.log(burning(new Date().getHours()).join('\\n') || 'All dark.')
`,
  'lights.test.js': `import assert from 'node:assert/strict'
import { test } from 'node:test'
import { burning } from './lights.js'

test('the fish market is lit in the morning', () => assert.ok(burning(5).includes('Fish market')))
test('the piers are lit at night', () => assert.ok(burning(23).includes('North pier')))
`,
}

/**
 * The importer reads exactly as many bytes as announced, so characters won't do: "é" counts as 2.
 * "Say which lights burn" becomes `data 21`, the text, and a line break that isn't counted.
 */
const data = (text: string) => `data ${Buffer.byteLength(text)}\n${text}\n`

/** As git's importer reads it. The same files at the same time make the same commit for everybody. */
export const firstCommit = () =>
  [
    'commit refs/heads/main\n',
    'committer Ridavuz <platform@ridavuz.test> 1767225600 +0000\n',
    data('Say which lights burn'),
    ...Object.entries(files).map(([name, text]) => `M 100644 inline ${name}\n${data(text)}`),
  ].join('')
