import { expect, it } from 'vitest'
import { describe } from './calls.ts'

it.each([
  [{ command: 'npm test', env: { CI: '1' } }, 'CI=1 npm test'],
  [{ command: ['make'], environment: [{ name: 'FLAGS', value: '-a -b' }] }, 'FLAGS="-a -b" make'],
  [{ command: 'make', cwd: 'src', env: { LD_PRELOAD: './x.so' } }, 'cd src && LD_PRELOAD=./x.so make'],
  [{ command: 'make', env: {} }, 'make'],
])('shows with which variables a command would run, and allows it with no others: %o', (rawInput, command) => {
  const described = describe({ toolCallId: 'one', kind: 'execute', rawInput }, '/here', 'mine')
  expect(described).toMatchObject({ input: { command }, summary: `Run ${command}`, grantKey: `run@mine ${command}` })
})
