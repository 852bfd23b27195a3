import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createFixture } from './fixture.ts'
import { createRuleFile } from './ruleFile.ts'

function begin() {
  const at = createFixture()
  onTestFinished(at.remove)
  const file = join(at.folder, '.ridavuz/permissions.toml')
  const showRules = createRuleFile(at.workspaces)
  const read = () => readFileSync(file, 'utf8').replace(/^#.*\n/gm, '')
  return { at, file, read, show: showRules.bind(null, at.folder) }
}

it('lists in the folder what is always allowed there, without secrets', async () => {
  const { file, read, show } = begin()
  await show([])
  expect(existsSync(file)).toBe(false)
  const command = `curl -H "Authorization: Bearer ${'a1B2'.repeat(6)}" x`
  // One that began earlier doesn't end later.
  await Promise.all([show([{ tool: 'exec_shell', command }]), show([{ tool: 'write_file', path: 'a "b".txt' }])])
  expect(read()).toBe('\n[[allow]]\ntool = "write_file"\npath = "a \\"b\\".txt"\n')
  await show([{ tool: 'exec_shell', command }])
  expect(read()).toMatch(/^\n\[\[allow\]\]\ntool = "exec_shell"\ncommand = "curl -H \\"Authorization: [^\n]*"\n$/)
  expect(read()).not.toContain('a1B2')
  await show([])
  expect(read().trim()).toBe('')
})

it('leaves a file alone that somebody else has written', async () => {
  const { at, file, show } = begin()
  at.write('.ridavuz/permissions.toml', 'mine = true\n')
  await show([{ tool: 'exec_shell', command: 'ls' }])
  expect(readFileSync(file, 'utf8')).toBe('mine = true\n')
})
