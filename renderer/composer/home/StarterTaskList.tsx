/*
 * Suggests first tasks that fit the place where the conversation will run. A task can go two ways:
 * `begin` sends its prompt at once as a new conversation, while `write` only puts it into the
 * composer to be changed. Both look the prompt up by the task's id.
 */
import { useState } from 'react'
import { composerStore } from '#renderer/foundation/kept/drafts.ts'
import { folderLabel } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import {
  BugIcon,
  FlaskIcon,
  FolderIcon,
  GitCompareIcon,
  type Icon,
  ListChecksIcon,
  MapIcon,
} from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { SuggestedTasks } from '#renderer/transcript/agents/SuggestedTasks.tsx'
import { failure } from './firstTurn.ts'
import { type StarterId, starterTasks } from './starterTasks.ts'
import type { HomePage } from './useHomePage.ts'

/** `onWrite` puts words into the composer, behind whatever the person has written there. */
export function StarterTasks({ page, onWrite }: { page: HomePage; onWrite(text: string): void }) {
  const { host, start, workspace } = page.facts
  const toasts = useToastManager()
  const [starting, setStarting] = useState<string | null>(null)

  // An environment brings its own branch. Without one the branch is the workspace's, or null where
  // there is none.
  const branch = start.environment ? start.branch : (workspace?.branch ?? null)
  const folder = start.environment?.name ?? folderLabel(host.workspace, host.scratchFolder)
  const tasks = starterTasks(Boolean(workspace?.branch), branch, folder || translate('workspace.no_folder'))
  const promptOf = (id: string) => tasks.find((task) => task.id === id)?.prompt ?? ''

  async function begin(id: string) {
    // One start at a time: a second press while the first is still sending is ignored, so it
    // cannot begin a second conversation.
    if (starting !== null) return
    setStarting(id)
    const text = promptOf(id)
    // A rejected send is turned into a failure result. That way the lines below run in either
    // case: the toast appears and `starting` is cleared, without which no task could be started
    // again.
    const result = await page
      .send(text, [], { text, items: [], operationKey: newOperationKey() })
      .catch(() => failure())
    if (result.kind !== 'ok') toasts.add({ title: failure(result.message).message })
    setStarting(null)
  }

  function write(id: string) {
    // Who tries one task after the other gets the last. Their own words stay.
    const draft = composerStore(page.scope)
    // The draft is emptied only if it equals a prompt exactly, that is, if it was put there and
    // left untouched. Change one letter and it counts as the person's own, and the next prompt
    // goes behind it. Emptying must come before `onWrite`, which adds to what is there.
    if (tasks.some(({ prompt }) => prompt === draft.getState().text)) draft.setState({ text: '' })
    onWrite(promptOf(id))
  }

  const suggestions = tasks.map((task) => {
    const TaskIcon = icons[task.id]
    return { ...task, icon: <TaskIcon size={16} /> }
  })
  return (
    <section aria-label={translate('sessions.suggested_tasks')} data-empty-starter-tasks="">
      <SuggestedTasks
        {...{ suggestions, starting }}
        showOptions={false}
        defaultOpen={false}
        onStart={(id) => void begin(id)}
        onDoItHere={write}
      />
    </section>
  )
}

/**
 * The record is typed by `StarterId`, so a new task without an icon does not compile.
 */
const icons: Record<StarterId, Icon> = {
  'starter:review': GitCompareIcon,
  'starter:tests': FlaskIcon,
  'starter:arch': MapIcon,
  'starter:files': FolderIcon,
  'starter:plan': ListChecksIcon,
  'starter:debug': BugIcon,
}
