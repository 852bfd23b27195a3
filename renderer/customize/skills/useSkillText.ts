import { useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { SkillAudit } from '#core/engine/skills.ts'
import type { Skill } from '#renderer/apps/skills/groups.ts'
import { readSkillBody } from '#renderer/apps/skills/requests.ts'

interface Read {
  of: unknown
  body?: string | undefined
  /** Empty where nobody says why it can't be read. */
  problem?: string | undefined
}

/**
 * The instructions of a skill. They are read anew after the audit: whoever trusts its digest has then seen either these very
 * words or others, which the Engine refuses.
 */
export function useSkillText(api: HostApi, { name }: Skill, audit: SkillAudit | null | undefined) {
  const [read, setRead] = useState<Read | null>(null)
  useEffect(() => {
    let isOver = false
    void readSkillBody(api, name).then((answer) => {
      if (!isOver) setRead({ ...answer, of: audit })
    })
    return () => {
      isOver = true
    }
  }, [api, name, audit])
  return { body: read?.body, problem: read?.problem, isCurrent: read?.body !== undefined && read.of === audit }
}
