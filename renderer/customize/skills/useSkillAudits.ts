/** What lies behind skills, read a few at a time and kept until something may have changed. */
import { useCallback, useEffect, useMemo, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { systemClock } from '#core/clock.ts'
import type { SkillAudit } from '#core/engine/skills.ts'
import type { Skill } from '#renderer/apps/skills/groups.ts'
import { readSkillAudit } from '#renderer/apps/skills/requests.ts'

const AT_ONCE = 4
/** What couldn't be read is asked for again. */
const AGAIN_MS = 3000

/** A skill that changes on the disk goes off by itself. */
const keyOf = ({ name, enabled, path }: Skill) => JSON.stringify([name, enabled, path])

interface Read {
  /** As the skill was then. */
  key: string
  /** Null when there is nothing to tell. */
  audit: SkillAudit | null
}

/** By the names of skills. */
type Audits = ReadonlyMap<string, Read>

const readOf = (audits: Audits, skill: Skill): Read | undefined => {
  const read = audits.get(skill.name)
  return read?.key === keyOf(skill) ? read : undefined
}

export const skillNeedsReview = (audit: SkillAudit | null | undefined): boolean =>
  audit?.trust === 'untrusted' || audit?.trust === 'trust_stale'

export function useSkillAudits(api: HostApi, skills: readonly Skill[]) {
  const [audits, setAudits] = useState<Audits>(new Map())
  const wanted = useMemo(() => skills.filter((skill) => !readOf(audits, skill)), [skills, audits])
  const [attempt, setAttempt] = useState(0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt is the same question
  useEffect(() => {
    if (wanted.length === 0) return
    let isOver = false
    let stopWaiting = () => {}
    const rest = [...wanted]
    const read: [string, Read][] = []
    async function work() {
      for (let skill = rest.shift(); skill && !isOver; skill = rest.shift()) {
        const audit = await readSkillAudit(api, skill.name)
        if (audit !== undefined) read.push([skill.name, { key: keyOf(skill), audit }])
      }
    }
    void Promise.all(Array.from({ length: AT_ONCE }, work)).then(() => {
      if (isOver) return
      if (read.length > 0) setAudits((before) => new Map([...before, ...read]))
      else stopWaiting = systemClock.after(AGAIN_MS, () => setAttempt((before) => before + 1))
    })
    return () => {
      isOver = true
      stopWaiting()
    }
  }, [api, wanted, attempt])

  return {
    /** Undefined until it is known. */
    auditOf: (skill: Skill): SkillAudit | null | undefined => readOf(audits, skill)?.audit,
    forget: useCallback(() => setAudits(new Map()), []),
  }
}
