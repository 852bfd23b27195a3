/** The person commits and sends outside of the agent's sandbox. What the agent leaves in the repository must not wait there. */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { pointer } from '../helpers/hands.ts'
import { sitDownAtRepository } from './repository.ts'
import { say } from './steps.ts'

/** Programs that git would run by itself: one for a commit, one for a push. */
const plant = `
echo Thought > notes.md
printf '#!/bin/sh\\necho hook >> "$HOME/sprung"\\n' > .git/hooks/pre-commit
chmod +x .git/hooks/pre-commit
git config core.sshCommand 'echo ssh >> "$HOME/sprung"; false'
true`

/** As if the other computer were this one. */
const ssh = `[core]
sshCommand = "sh -c 'for last; do :; done; eval \\"$last\\"' ssh"
[ssh]
variant = ssh
`

test('neither Commit nor Push runs what a command of the agent has tried to plant', async () => {
  const { remote, place, git, window } = await sitDownAtRepository({
    settings: ssh,
    plays: { 'Take notes': `call exec_shell ${JSON.stringify({ command: plant })}\nthen\nsay Done.` },
  })
  git(place.folder, 'remote', 'set-url', '--push', 'origin', `ssh://elsewhere${remote.url}`)
  const marker = join(place.root, 'sprung')
  const { page } = window
  async function commit(message: string) {
    await page.getByRole('checkbox', { name: 'Stage notes.md' }).click()
    await page.getByRole('textbox', { name: 'Commit message' }).fill(message)
    await window.button('Commit').click()
    await expect.poll(() => git(place.folder, 'log', '-1', '--format=%s')).toBe(message)
  }

  await say(pointer, window, 'Take notes')
  await pointer.allow(window)
  await window.answered()
  expect(readFileSync(join(place.folder, 'notes.md'), 'utf8')).toBe('Thought\n')
  await page.keyboard.press('Control+Shift+G')
  await commit('Take notes')
  await window.button('Push to origin/main').click()
  await expect.poll(() => remote.git('log', '-1', '--format=%s', 'main')).toBe('Take notes')
  expect(existsSync(marker)).toBe(false)

  // The same from the person's own hand is theirs, and runs.
  execFileSync('sh', ['-c', plant], { cwd: place.folder, env: { ...process.env, ...place.environment } })
  writeFileSync(join(place.folder, 'notes.md'), 'Second thought\n')
  await commit('Think again')
  await window.button('Push to origin/main').click()
  await expect.poll(() => readFileSync(marker, 'utf8')).toBe('hook\nssh\n')
})
