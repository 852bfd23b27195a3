/** What happened in a conversation, a line each. Leave that was given again and again for the same kind of thing is one line. */
import { redactCredentials } from '#core/secrets/credentials.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { approvalView } from '#renderer/foundation/thread/approvalView.ts'
import { isAuthorMe } from '#renderer/foundation/thread/permissions.ts'
import type {
  ApprovalCategory,
  ThreadActivity,
  ThreadOverview,
  ThreadState,
} from '#renderer/foundation/thread/types.ts'

export type ActivityLine = ThreadOverview['sections']['activity']['items'][number]

const PREFIX = 'activity:approval:'
const MOST_CHARACTERS = 70
const LEAST_IN_GROUP = 3

interface Run {
  actor: ThreadActivity['actor']
  categories: Set<ApprovalCategory>
  lines: ActivityLine[]
}

export function groupApprovalActivity(state: ThreadState, items: readonly ActivityLine[]): ActivityLine[] {
  const records = new Map(state.activity.map((record) => [record.id, record]))
  const lines: ActivityLine[] = []
  let run: Run | null = null

  function close() {
    if (run) lines.push(...(run.lines.length < LEAST_IN_GROUP ? run.lines : [groupLine(state, run)]))
    run = null
  }

  for (const item of items) {
    const approval = item.id.startsWith(PREFIX) ? state.approvals.get(item.id.slice(PREFIX.length)) : undefined
    const record = records.get(item.id)
    if (!approval || record?.kind !== 'allowed') {
      close()
      lines.push(item)
      continue
    }
    const { command, summary, category } = approvalView(state, approval)
    const line = { ...item, text: withObject(item.text, command ?? summary) }
    if (record.remember || (run && run.actor?.id !== record.actor?.id)) close()
    if (record.remember) {
      lines.push(line)
      continue
    }
    run ??= { actor: record.actor, categories: new Set(), lines: [] }
    run.categories.add(category)
    run.lines.push(line)
  }
  close()
  return lines
}

function groupLine(state: ThreadState, { actor, categories, lines }: Run): ActivityLine {
  const [category] = categories.size === 1 ? categories : (['other'] as const)
  const n = lines.length
  const values = { n, things: translatePlural(`activity.thing.${category ?? 'other'}`, n) }
  return {
    id: lines[0]!.id,
    time: lines.at(-1)!.time,
    text: isAuthorMe(state, actor)
      ? translate('activity.you_allowed_group', values)
      : translate('activity.allowed_group', { ...values, name: actor?.name ?? translate('activity.someone') }),
  }
}

/** "You allowed once · npm test" */
function withObject(action: string, object: string | null): string {
  const first = redactCredentials(object ?? '')
    .split('\n')
    .map((line) => line.trim())
    .find(Boolean)
  if (!first) return action
  const characters = [...first]
  const what = characters.length > MOST_CHARACTERS ? `${characters.slice(0, MOST_CHARACTERS).join('')}…` : first
  return translate('activity.with_object', { action, what })
}
