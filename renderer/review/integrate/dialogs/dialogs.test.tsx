/*
 * Checks in a real browser page when a worktree may be archived. The first test goes through the
 * whole panel with a fake repository behind it, from the button to the request that removes the
 * folder. The others render ArchiveDialog alone with handmade props, to see that each obstacle is
 * named and disables the button.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { IntegratePanelHost } from '#renderer/review/integrate/IntegratePanel.tsx'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { createRepository, treePath } from '#renderer/sidebar/workspace/testing/repository.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { ArchiveDialog } from './ScriptDialogs.tsx'
import type { StepProps } from './steps.ts'

/**
 * The thread has to be opened for the panel to have a conversation to work on.
 */
function Conversation() {
  useOpened('t')
  return <IntegratePanelHost threadId="t" />
}

test('a worktree is archived together with files that git ignores only once they were named', async () => {
  const files = ['.env', 'orders.db']
  // Keys are the start of a path after /v1/, and the first that fits the request line gives the
  // answer.
  const answers = { 'worktrees/ignored': { files }, jobs: { jobs: [] }, 'terminals/running': { terminals: [] } }
  const repository = createRepository({
    answer(line) {
      // Without a match the empty array leaves body undefined, and so nothing is answered from
      // here.
      const [, body] = Object.entries(answers).find(([path]) => line.startsWith(`GET /v1/${path}`)) ?? []
      return body && ok(body)
    },
  })
  const { status, addTree, sent, world } = repository
  world.thread('t')
  addTree('side')
  // Moves the repository's status to the new tree, so the conversation works there and not in the
  // first checkout.
  Object.assign(status, { branch: 'side', workspace: treePath('side') })
  showInWindow(<Conversation />, repository)
  await page.getByRole('button', { name: 'Archive worktree' }).click()
  // Waiting for the names matters: the list is loaded after the dialog opens, and the removal has
  // to carry it.
  await expect.element(page.getByText(/^\.env\norders\.db$/)).toBeVisible()
  const archive = page.getByRole('dialog').getByRole('button', { name: 'Archive worktree' })
  // Whom the conversation has sent out works there too.
  const mission = { agent_id: 'm', agent_name: 'Kites', run_id: 'm' }
  // Nothing is dirty and no command runs, so the spawned worker alone disables the button. Its
  // completion, with the same ids, frees it again.
  world.tell('t', 'agent.spawned', { ...mission, worker_status: 'running' })
  await expect.element(archive).toBeDisabled()
  world.tell('t', 'agent.completed', { ...mission, worker_status: 'completed' })
  await archive.click()
  const removal = { path: treePath('side'), ignored: files }
  // Polled because the request goes out some time after the click. Comparing the whole list also
  // shows that just one removal was sent.
  await expect.poll(() => sent('POST /v1/worktrees/remove')).toEqual([removal])
})

// Each case has a single obstacle, 1 changed file or 1 job around the folder, so the text that is
// found can only be due to that one.
test.each([
  ['changed files', 1, [], 'This worktree has uncommitted changes'],
  ['a command', 0, [{ id: 'j' }], 'A command is still running in this folder'],
])('a worktree that %s keep from being archived says so', async (_, dirtyCount, around, reason) => {
  // The cast is needed because only a few fields are filled in. If the dialog comes to read
  // another, the compiler won't tell, and it has to be added here.
  const props = {
    home: { threadId: 't', traffic: { canRemove: around.length === 0, around }, work: { dirtyCount } },
    steps: { isBusy: false, outcome: null, close() {} },
    seen: { status: {}, tree: { path: '/work/side', managed: true, main: false }, scripts: null },
    work: { branch: 'side', dirtyCount },
  } as unknown as StepProps
  showInWindow(<ArchiveDialog {...props} />)
  await expect.element(page.getByText(reason)).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Archive worktree' })).toBeDisabled()
})
