import {
  type ComposerResult,
  clearIfSame,
  composerOutcome,
  composerStore,
  draftScope,
  isEmptyDraft,
  type PreparedDraft,
  prepareDraft,
} from '#renderer/foundation/kept/drafts.ts'
import { firstTurn } from '#renderer/foundation/kept/handOver.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import type { SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

interface Sending {
  /** Whose draft it is. */
  scope: string
  person: string | null
  /** Without one, the message begins a conversation. */
  activeId: string | null
  create: AppState['create']
  registry: SessionRoster
}

/** Sends what stands in a draft. The draft stays until the message has arrived. */
export async function sendDraft({ scope, person, activeId, create, registry }: Sending): Promise<void> {
  const store = composerStore(scope)
  const draft = store.getState()
  if (draft.sending || isEmptyDraft({ ...draft, text: draft.text.trim() })) return

  async function deliver(): Promise<ComposerResult> {
    const prepared = await prepareDraft(scope, draft)
    if (!prepared) return { kind: 'error', message: translate('composer.save_failed') }
    if (activeId !== null) return say(activeId, prepared)
    let message: string | null = null
    const id = await create(undefined, (why) => (message = why))
    if (id === null) return { kind: 'error', message }
    return firstTurn(scope, draftScope(person, id), prepared, () => say(id, prepared))
  }

  async function say(id: string, prepared: PreparedDraft): Promise<ComposerResult> {
    const commands = registry.get(id)?.conv.commands
    if (!commands) return { kind: 'error', message: null }
    const { text, operationKey } = prepared
    const result = composerOutcome(await commands.sendMessage(text, null, null, [], operationKey))
    if (result.kind === 'ok') clearIfSame(store, prepared)
    return result
  }

  store.setState({ sending: true, problem: null })
  const result = await deliver().catch((): ComposerResult => ({ kind: 'error', message: null }))
  const isHere = !isEmptyDraft(store.getState())
  store.setState({ sending: false, problem: result.kind === 'error' && isHere ? result : null })
}
