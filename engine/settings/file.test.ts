import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { openSettingsFile, readSettingsText, settingsPath } from './file.ts'

function fileWith(text: string) {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-settings-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'config.toml')
  writeFileSync(path, text)
  return path
}

it('reads servers of the person’s own, and leaves alone what others keep there', () => {
  const { provider, model, providers, agents } = readSettingsText(`
    platform_url = "https://platform.test"
    provider = "mine"
    model = "big"
    large = 123456789012345678901234567890
    [providers.mine]
    name = "My server"
    address = "http://127.0.0.1:8000/v1/"
    format = "chat"
    [providers.openai]
    name = "Ours"
    [agents.theirs]
    command = ["their-agent", "--acp"]
  `)
  expect([provider, model]).toEqual(['mine', 'big'])
  expect(providers.get('mine')).toEqual({ name: 'My server', address: 'http://127.0.0.1:8000/v1', format: 'chat' })
  expect(agents.get('theirs')).toEqual({ command: ['their-agent', '--acp'] })
})

it.each([
  ['a = 1\nb = = 2', 2],
  ['[providers.a]\nformat = "chat"\n[providers.b]\nname = "B"\nformat = "smoke"', 5],
  ['[providers.a]\n# address = "x"\naddress = "file:///etc/passwd"', 3],
  ['[providers.a]\naddress = "https://me:secret@models.test"', 2],
  ['[providers.openai]\nname = "O"\n\n[providers.other]\nname = "?"', 4],
  ['provider = 7', 1],
  ['providers = "mine"', 1],
  ['[agents.a]\ncommand = "their-agent --acp"', 2],
  ['[agents.a]\ncommand = []', 2],
  ['[agents.a]\nname = "A"\ncommand = ["./their-agent"]', 3],
])('refuses to start with %j, and says where the mistake is', (text, line) => {
  const path = fileWith(text)
  // The host reads these words.
  expect(() => openSettingsFile(path, () => {})).toThrow(`failed to parse config at "${path}" (line ${line}, `)
})

it('follows the file, keeps what it last said while there is a mistake in it, and says so once', () => {
  const log: string[] = []
  const path = fileWith('provider = "one"')
  const file = openSettingsFile(path, (line) => log.push(line))
  expect(file.read().provider).toBe('one')
  const first = file.version()
  writeFileSync(path, 'provider = "two')
  expect([file.read().provider, file.version(), log.length]).toEqual(['one', first, 1])
  writeFileSync(path, 'provider = "three"')
  expect(file.version()).not.toBe(first)
  expect(file.read().provider).toBe('three')
  rmSync(path)
  expect(file.read().provider).toBeNull()
})

it.each([
  [{ HOME: '/home/me' }, '/home/me/.ridavuz/config.toml'],
  [{ HOME: '/home/me', RIDAVUZ_HOME: '~/own' }, '/home/me/own/config.toml'],
  [{ HOME: '/home/me', RIDAVUZ_CONFIG_PATH: '/etc/mine.toml' }, '/etc/mine.toml'],
  [{ HOME: '/home/me', RIDAVUZ_CONFIG_PATH: 'mine.toml' }, '/home/me/.ridavuz/config.toml'],
])('with %j lies at %s', (environment, path) => {
  expect(settingsPath(environment)).toBe(path)
})
