/*
 * Checks how `readRequest` turns typed words into a request, with a table of prompts beside the
 * exact objects expected. The small builders above the table keep its rows short, and each row
 * runs as a test of its own. No request is carried out here: the commands and paths are only
 * compared as data.
 */
import { expect, it } from 'vitest'
import { readRequest } from './request.ts'

const list = (path: string) => ({ do: 'list', path })
const read = (path: string) => ({ do: 'read', path })
/**
 * An empty path stands for a search that names no place.
 */
const find = (text: string, path = '') => ({ do: 'find', text, path })
/**
 * `content` is what the file is to hold, so the line break that `readRequest` adds at the end has
 * to be written out in the rows.
 */
const write = (path: string, content: string) => ({ do: 'write', path, content })
const run = (command: string) => ({ do: 'run', command })
const own = (what: string, fixes = false) => ({ do: 'own', what, fixes })
/**
 * Also the answer to whatever isn't understood, such as "hello" or an empty prompt.
 */
const tour = { do: 'tour' }
/**
 * The days go into the rule as given, so they must be in the order in which the rule lists them.
 */
const routine = (days: string, hour: number, minute: number, prompt: string) => ({
  do: 'routine',
  wish: { rrule: `FREQ=WEEKLY;BYDAY=${days};BYHOUR=${hour};BYMINUTE=${minute}`, prompt },
})

it.each([
  ['list', list('.')],
  ['LIST', list('.')],
  ['Could you please list all the files in src?', list('src')],
  ['list "my folder"', list('my folder')],
  ['ls engine/run please', list('engine/run')],
  ['read README.md', read('README.md')],
  ['Read the file `src/app.ts`, please.', read('src/app.ts')],
  ['Read README.md.', read('README.md')],
  ['show me package.json', read('package.json')],
  ['Show me around', tour],
  ['read', tour],
  ['find TODO', find('TODO')],
  ['search for "two words" in src/', find('two words', 'src/')],
  ['find createSignal in engine/run/run.ts', find('createSignal', 'engine/run/run.ts')],
  ['find a needle in the hay', find('a needle in the hay')],
  ['write notes.txt: Hello', write('notes.txt', 'Hello\n')],
  ['Write a file called "my notes.md": one\ntwo\n', write('my notes.md', 'one\ntwo\n')],
  ['write a.py:\n```python\nif x:\n  y()\n```', write('a.py', 'if x:\n  y()\n')],
  ['write quote.txt: "To be"', write('quote.txt', '"To be"\n')],
  ['write empty.txt:', write('empty.txt', '')],
  ['write me a poem', tour],
  ['read @src/a.ts ', read('src/a.ts')],
  ['read @"a b.txt", please', read('a b.txt')],
  ['show @Makefile', read('Makefile')],
  ['read\n\n@"Ann\'s notes.md"', read("Ann's notes.md")],
  ['read @@types/a.d.ts', read('@types/a.d.ts')],
  ['read "@types/a.d.ts"', read('@types/a.d.ts')],
  ['list @src/', list('src/')],
  ['find TODO in @"a b.txt"', find('TODO', 'a b.txt')],
  ['find @param', find('@param')],
  ['write @"a b.txt" : Hello', write('a b.txt', 'Hello\n')],
  ['run npm test', run('npm test')],
  ['Please run `git log -3`.', run('git log -3')],
  ['run echo "a b"', run('echo "a b"')],
  ["run 'my tool' --now", run("'my tool' --now")],
  ['$ echo hi; ls', run('echo hi; ls')],
  ['run:\n```sh\ncd src\nls\n```', run('cd src\nls')],
  ['run the tests', own('test')],
  ['Run tests and fix failures', own('test', true)],
  ['Run the test suite in this repository and fix any failing tests or type errors.', own('test', true)],
  ['run my app', own('start')],
  ['run tests.sh', run('tests.sh')],
  ['$ tests', run('tests')],
  ['Every Friday afternoon, tell me what changed', routine('FR', 15, 0, 'tell me what changed')],
  ['every weekday at 8:30 read TODO.md', routine('MO,TU,WE,TH,FR', 8, 30, 'read TODO.md')],
  [
    'Set up an automation with me. Ask me first.\n\nevery day at 5 pm: list',
    routine('MO,TU,WE,TH,FR,SA,SU', 17, 0, 'list'),
  ],
  [
    'Set up an automation with me. Ask me first.\n\nSet up an automation: every Friday, tell me what changed',
    routine('FR', 9, 0, 'tell me what changed'),
  ],
  ['every 2 hours find TODO', { do: 'routine', wish: { rrule: 'FREQ=HOURLY;INTERVAL=2', prompt: 'find TODO' } }],
  ['Set up an automation with me. Ask me first.', { do: 'routine', wish: { rrule: null } }],
  ['every file', tour],
  ['ask me something', { do: 'ask' }],
  ['Ask me a question, please', { do: 'ask' }],
  ['stop', { do: 'stop' }],
  ['hello', tour],
  ['', tour],
  ['listen to this', tour],
  ['What is this project about?', tour],
])('understands %j', (prompt, request) => {
  // `toEqual` compares by content, so a row fails on a wrong extra field too, unless that field is
  // undefined.
  expect(readRequest(prompt)).toEqual(request)
})
