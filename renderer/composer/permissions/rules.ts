/** What the person has always allowed, as the Engine keeps it. */
import { useCallback, useState } from 'react'
import { z } from '#core/schema.ts'
import { askEngine, getEngine } from '#renderer/foundation/engine/requests.ts'
import { threadScopedPath } from '#renderer/foundation/engine/threadReads.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { HOST_KIND } from '#renderer/foundation/page/host.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { succeeded } from '#renderer/foundation/threadActions/requests.ts'
import { lenient, orNull, read, record, someWords, words } from '#renderer/foundation/wire/fields.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useOneAtATime } from './useOneAtATime.ts'

export interface PermissionRule {
  tool: string
  command: string | null
  path: string | null
  action: string
  /** Where it is kept. */
  layer: string
  removalToken: string
}

/** 'unavailable': the file that holds them can't be read. */
export type PermissionRules = { status: 'ok'; rules: readonly PermissionRule[] } | { status: 'unavailable' }

const text = orNull(someWords)
const Rule = record(() => ({
  tool: words,
  command: text,
  path: text,
  action: words,
  layer: text,
  removal_token: words,
}))
const RulesAnswer = z.union([
  record(() => ({ status: z.literal('unavailable') })),
  record(() => ({ status: z.literal('ok'), rules: lenient(Rule) })),
])

export function parsePermissionRules(body: unknown): PermissionRules | null {
  const answer = read(RulesAnswer, body)
  if (answer?.status !== 'ok') return answer && { status: 'unavailable' }
  const rules = answer.rules.map(({ tool, command, path, action, layer, removal_token }) => ({
    tool,
    command: command ?? null,
    path: path ?? null,
    action,
    layer: layer ?? 'workspace',
    removalToken: removal_token,
  }))
  return { status: 'ok', rules }
}

export type RulesState = ReturnType<typeof usePermissionRules>

/** Those of the folder in which the conversation works; without one, of the window's. */
export function usePermissionRules(threadId: string | null = null) {
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  /** Undefined until it was asked for; null when there was none. */
  const [answer, setAnswer] = useState<PermissionRules | null>()
  const [begin] = useState(latest)
  const [removing, alone] = useOneAtATime()

  const load = useCallback(async () => {
    const isLatest = begin()
    const found = await getEngine(api, await threadScopedPath(api, '/v1/permissions/rules', threadId))
    if (isLatest()) setAnswer(succeeded(found) ? parsePermissionRules(found?.body) : null)
  }, [api, begin, threadId])

  const remove = (token: string) =>
    alone(token, async () => {
      const path = await threadScopedPath(api, '/v1/permissions/rules/remove', threadId)
      const body = { token, client: HOST_KIND }
      const isRemoved = succeeded(await askEngine(api, { method: 'POST', path, body }))
      if (!isRemoved) return void toasts.add({ title: translateLive('permission.failed') })
      setAnswer((known) =>
        known?.status === 'ok' ? { ...known, rules: known.rules.filter((rule) => rule.removalToken !== token) } : known,
      )
      void load()
    })

  return { answer, load, remove, removing }
}
