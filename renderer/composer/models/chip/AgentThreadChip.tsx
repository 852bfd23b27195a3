/** The chip of a conversation that an agent program works on: the agent stays, its model and thinking can change. */
import { useRef } from 'react'
import type { ThreadSettingsHandle } from '#renderer/composer/models/useThreadSettings.ts'
import pill from '#renderer/composer/permissions/pill.module.css'
import { messageOf, setThreadModel, setThreadThoughtLevel } from '#renderer/foundation/engine/threadModel.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { OutsideAgent } from '#renderer/foundation/state/summaries/executor.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { isRecord } from '#core/records/open.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useActionHandler } from '#renderer/shell/actions/handlers.ts'
import { AgentDials, AgentUsagePill } from './AgentMenus.tsx'
import { useIsOnTop } from './chipKeys.ts'
import styles from './chip.module.css'

/**
 * Shows the agent as a plain note, followed by its dials and, where there is any, its usage. A
 * choice goes to the Engine first; the thread's settings take it over only when the answer says it
 * is done, so a refused change leaves them as they were.
 */
export function AgentThreadChip({ thread, agent }: { thread: ThreadSettingsHandle; agent: OutsideAgent }) {
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const usage = useConversationPart(({ state }) => state.agentUsage)
  const isOnTop = useIsOnTop()
  // Lets the action below find the model dial's button inside this chip rather than elsewhere on
  // the page.
  const group = useRef<HTMLSpanElement>(null)
  // The ref keeps the first value across renders, so both dials count in one sequence.
  const begin = useRef(latest()).current
  const { threadId, settings, take } = thread
  const { id, name } = agent
  // The conversation's own folder wins, then the workspace, then the scratch folder; null where
  // none is known.
  const folder = useHost(({ state }) => settings?.folder ?? state.workspace ?? state.scratchFolder ?? null)

  // Opens the menu by clicking its button, so it takes the same way as a press by hand. An agent
  // that offers no models has no such button, and the action does nothing.
  useActionHandler('app.choose_model', () => {
    if (isOnTop()) group.current?.querySelector<HTMLElement>('[data-agent-model]')?.click()
  })

  /** Model and thinking go one after the other, and the last one counts. */
  async function change(asked: Promise<Answer>, executor: object) {
    // Has to be taken before the wait. If a level is chosen while a model change is still out, the
    // model's answer is no longer the latest: it neither touches the settings nor raises a toast.
    const isLatest = begin()
    const answer = await asked
    if (!isLatest()) return
    // The change is laid over the executor's present fields, so the others survive; an executor
    // that isn't a record adds none. On failure the answer's own message is shown, or the general
    // one where it is blank or there is no answer.
    if (answer && isDone(answer))
      take({ executor: { ...(isRecord(settings?.executor) && settings.executor), ...executor } })
    else toasts.add({ title: (answer && messageOf(answer).trim()) || translateLive('model.apply_failed') })
  }

  // A new model also sets thought_level to null in the settings, so the level picked for the
  // previous model isn't carried over. A new level leaves the model alone.
  return (
    <span ref={group} className={styles.group} data-model-chip-group="">
      <span
        role="note"
        className={pill.pill}
        aria-label={translate('model.chip_agent', { name })}
        data-model-chip="agent"
        data-agent-id={id}
      >
        <BrandMark kind="agent" name={name} service={brandKeyFor(id, name)} size={16} />
        <span className={joinClasses('cut', pill.spare)}>{name}</span>
      </span>
      <AgentDials
        agent={{ ...agent, model: agent.model ?? settings?.model }}
        folder={folder}
        isOnTop={isOnTop}
        onModel={(model) => void change(setThreadModel(api, threadId, model), { model, thought_level: null })}
        onLevel={(level) => void change(setThreadThoughtLevel(api, threadId, level), { thought_level: level })}
      />
      {usage && <AgentUsagePill usage={usage} />}
    </span>
  )
}
