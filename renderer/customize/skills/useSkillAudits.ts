/** What lies behind skills, read a few at a time and kept until something may have changed. */
import { useCallback, useEffect, useMemo, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { SkillAudit } from '#core/engine/skills.ts'
import type { Skill } from '#renderer/apps/skills/groups.ts'
import { readSkillAudit } from '#renderer/apps/skills/requests.ts'

const AT_ONCE = 4

/** A skill that changes on the disk goes off by itself. */
const keyOf = ({ name, enabled, path }: Skill) => JSON.stringify([name, enabled, path])

/** Null for a skill of which there is nothing to tell. */
type Audits = ReadonlyMap<string, SkillAudit | null>

export const needsReview = (audit: SkillAudit | null | undefined): boolean =>
  audit?.trust === 'untrusted' || audit?.trust === 'trust_stale'

export function useSkillAudits(api: HostApi, skills: readonly Skill[]) {
  const [audits, setAudits] = useState<Audits>(new Map())
  const wanted = useMemo(() => skills.filter((skill) => !audits.has(keyOf(skill))), [skills, audits])

  useEffect(() => {
    if (wanted.length === 0) return
    let isOver = false
    const rest = [...wanted]
    const read: [string, SkillAudit | null][] = []
    async function work() {
      for (let skill = rest.shift(); skill && !isOver; skill = rest.shift()) {
        read.push([keyOf(skill), await readSkillAudit(api, skill.name)])
      }
    }
    void Promise.all(Array.from({ length: AT_ONCE }, work)).then(() => {
      if (!isOver) setAudits((before) => new Map([...before, ...read]))
    })
    return () => {
      isOver = true
    }
  }, [api, wanted])

  return {
    /** Undefined until it is known. */
    auditOf: (skill: Skill): SkillAudit | null | undefined => audits.get(keyOf(skill)),
    forget: useCallback(() => setAudits(new Map()), []),
  }
}
