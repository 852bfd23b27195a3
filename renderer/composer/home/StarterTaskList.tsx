import { useId, useState } from 'react'
import { composerStore } from '#renderer/foundation/kept/drafts.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { folderLabel } from '#renderer/foundation/state/list/folders.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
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
import { failure } from './firstTurn.ts'
import styles from './rows.module.css'
import { SuggestedTasks, type SuggestedTasksProps } from './slots.ts'
import { type StarterId, starterTasks } from './starterTasks.ts'
import type { HomePage } from './useHomePage.ts'

/** `onWrite` puts words into the composer, behind whatever the person has written there. */
export function StarterTasks({ page, onWrite }: { page: HomePage; onWrite(text: string): void }) {
  const { host, start, workspace } = page.facts
  const toasts = useToastManager()
  const [starting, setStarting] = useState<string | null>(null)

  const branch = start.environment ? start.branch : (workspace?.branch ?? null)
  const folder = start.environment?.name ?? folderLabel(host.workspace, host.scratchFolder)
  const tasks = starterTasks(Boolean(workspace?.branch), branch, folder || translate('workspace.no_folder'))
  const promptOf = (id: string) => tasks.find((task) => task.id === id)?.prompt ?? ''

  async function begin(id: string) {
    if (starting !== null) return
    setStarting(id)
    const text = promptOf(id)
    const result = await page
      .send(text, [], { text, items: [], operationKey: newOperationKey() })
      .catch(() => failure())
    if (result.kind !== 'ok') toasts.add({ title: failure(result.message).message })
    setStarting(null)
  }

  function write(id: string) {
    // Who tries one task after the other gets the last. Their own words stay.
    const draft = composerStore(page.scope)
    if (tasks.some(({ prompt }) => prompt === draft.getState().text)) draft.setState({ text: '' })
    onWrite(promptOf(id))
  }

  const List = isFilled(SuggestedTasks) ? SuggestedTasks : PlainTasks
  return (
    <div data-empty-starter-tasks="">
      <List suggestions={tasks} starting={starting} onStart={(id) => void begin(id)} onDoItHere={write} />
    </div>
  )
}

const icons: Record<StarterId, Icon> = {
  'starter:review': GitCompareIcon,
  'starter:tests': FlaskIcon,
  'starter:arch': MapIcon,
  'starter:files': FolderIcon,
  'starter:plan': ListChecksIcon,
  'starter:debug': BugIcon,
}

/** A task's row writes it into the composer; the button at its end sends it as it is. */
function PlainTasks({ suggestions, starting, onStart, onDoItHere }: SuggestedTasksProps) {
  const headingId = useId()
  const start = translate('routines.start')
  return (
    <section aria-labelledby={headingId}>
      <h3 id={headingId} className={styles.label}>
        {translate('sessions.suggested_tasks')}
      </h3>
      <ul>
        {suggestions.map(({ id, title, description }) => {
          const TaskIcon = icons[id]
          return (
            <li key={id} className={styles.task} data-starter-task={id}>
              <button
                type="button"
                className={styles.row}
                title={description}
                data-ring="inside"
                onClick={() => onDoItHere(id)}
              >
                <TaskIcon />
                <span className="cut">{title}</span>
              </button>
              <Button
                variant="ghost"
                className={styles.start}
                aria-label={translate('common.pair', { a: start, b: title })}
                loading={starting === id}
                data-ring="inside"
                onClick={() => onStart(id)}
              >
                {start}
              </Button>
            </li>
          )
        })}
      </ul>
    </section>
  )
}
