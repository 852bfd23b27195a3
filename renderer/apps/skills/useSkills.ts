import { useEffect, useMemo, useState } from 'react'
import type { Read } from '#core/engine/line.ts'
import type { EngineLines } from '#core/engine/table.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { onSkillsChanged } from './changes.ts'
import { type SkillList, skillInWords, toSkillList } from './groups.ts'

const POLL_MS = 4000

export interface Skills {
  /** Null until the first answer; an earlier one stays while there is none. */
  value: SkillList | null
  /** The last reading has failed. */
  blocked: boolean
}

/** The skills of the window's folder, read again and again while somebody looks. */
export function useSkills(): Skills {
  const workspace = useHost(({ state }) => state.workspace)
  const [seq, setSeq] = useState(0)
  useEffect(() => onSkillsChanged(() => setSeq((before) => before + 1)), [])
  const view = useMemo(() => viewFor(workspace), [workspace])
  const { data, status } = usePolledEngineResource('GET /v1/skills', {}, { view, seq, poll: POLL_MS, gap: 0 })
  const locale = useLocale()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the words are those of the language
  const value = useMemo(() => data && { ...data, rows: data.rows.map(skillInWords) }, [data, locale])
  return { value, blocked: status !== null && (status < 200 || status > 299 || !data) }
}

/** What is the same stays the very same list, or every row is drawn again. */
function viewFor(workspace: string | null) {
  let held: { text: string; list: SkillList } | null = null
  return (answer: Read<EngineLines['GET /v1/skills']>): SkillList => {
    const text = JSON.stringify(answer)
    if (held?.text !== text) held = { text, list: toSkillList(answer, workspace) }
    return held.list
  }
}
