/** The plans of a conversation: what its agent answered last in each turn that was to make one. */
import type { Plan } from '#core/engine/plan.ts'
import type { Sql } from '#engine/store/sql.ts'
import { type ItemRow, readItem } from './items.ts'

const most = 20

/** The newest first. A reply that is no plan, a question say, leaves the one before it as it is. */
export function plansOf(sql: Sql, thread: string): { item: string; plan: Plan }[] {
  const rows = sql.all<ItemRow>(
    `select n, first_seq, json, metadata, detail from items where n in (
       select max(items.n) from turns join items on items.turn = turns.id and items.kind = 'agent_message'
       where turns.thread = ? and iif(json_valid(turns.json), json_extract(turns.json, '$.mode'), null) = 'plan'
       group by turns.id
     ) and status = 'completed' order by n desc limit ?`,
    thread,
    most,
  )
  return rows.flatMap((row) => {
    const { id, detail = '' } = readItem(sql, row)
    const plan = readPlan(detail)
    return plan ? [{ item: id, plan }] : []
  })
}

interface List {
  ordered: boolean
  steps: { step: string; status: string }[]
}

/**
 * The heading of a text is the plan's title, its list the steps: the longest one with numbers, or else with dots. Null
 * without a list.
 */
export function readPlan(text: string): Plan | null {
  const lists: List[] = []
  let title: string | null = null
  let fence = ''
  let isInList = false
  for (const line of text.split(/\r?\n/)) {
    const [, mark = ''] = /^ *(`{3,}|~{3,})/.exec(line) ?? []
    if (mark && (!fence || mark.startsWith(fence))) fence = fence ? '' : mark
    if (fence || mark) continue
    const [, heading] = /^#{1,6}\s+(.+?)\s*#*$/.exec(line) ?? []
    if (heading) title ??= plainWords(heading) || null
    // What stands further in belongs to a step.
    const [, sign, done, words] = /^ ?([-*+]|\d{1,9}[.)])\s+(?:\[([ xX])\]\s+)?(\S.*)$/.exec(line) ?? []
    if (sign && words) {
      const number = Number.parseInt(sign, 10)
      const last = lists.at(-1)
      const ordered = number >= 0
      // Numbers go on where something stood between two steps.
      const goesOn = last?.ordered === ordered && (ordered ? number > 1 || isInList : isInList)
      const list = goesOn ? last : { ordered, steps: [] }
      if (!goesOn) lists.push(list)
      list.steps.push({ step: plainWords(words), status: /x/i.test(done ?? '') ? 'completed' : 'pending' })
      isInList = true
    } else if (/^\S/.test(line)) isInList = false
  }
  const size = ({ ordered, steps }: List) => steps.length + (ordered ? 1e6 : 0)
  const [longest] = lists.toSorted((a, b) => size(b) - size(a))
  return longest ? { title, objective: null, recommendedApproach: null, steps: longest.steps } : null
}

/** Without the signs that make words bold, code or a link. */
const plainWords = (text: string) =>
  text
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/(\*\*|__|~~|`+)(.+?)\1/g, '$2')
    .replace(/(^|\W)[*_](\S(?:.*?\S)?)[*_](?=\W|$)/g, '$1$2')
    .trim()
