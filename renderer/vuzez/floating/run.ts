/** What the person does in the small window on the desktop, carried out by this one. */
import type { StoreApi } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { pause, systemClock } from '#core/clock.ts'
import type { FloatingCommand, FloatingReply } from '#core/records/floating.ts'
import { deliverTo } from '#renderer/composer/sending/outboxes.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import { isAnswerableApproval } from '#renderer/foundation/state/conversations/approvals.ts'
import type { SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import { closeVuzezOverlays } from '#renderer/foundation/state/vuzez/presence.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { isUntrusted } from '#renderer/foundation/state/workspace/untrusted.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { openVoiceLauncher } from '#renderer/shell/stores/voiceLauncher.ts'

export interface FloatingNeeds {
  api: HostApi
  host: StoreApi<HostView>
  app: StoreApi<AppState>
  registry: SessionRoster
}

/**
 * Picks the member of the command union with that kind, so a handler can read its own fields
 * without another check.
 */
type Of<Kind extends FloatingCommand['kind']> = Extract<FloatingCommand, { kind: Kind }>

const done: FloatingReply = { ok: true }
const failed = (key: TextKey): FloatingReply => ({ ok: false, message: translate(key) })

/**
 * Each kind goes to its own handler. What a handler throws becomes a failed reply, so the small
 * window gets the same shape whether a command was refused or broke.
 */
export async function runFloatingCommand(needs: FloatingNeeds, command: FloatingCommand): Promise<FloatingReply> {
  try {
    switch (command.kind) {
      case 'voice':
        openVoiceLauncher()
        return done
      case 'home':
        closeVuzezOverlays()
        needs.app.getState().openHome()
        return done
      case 'open':
        return open(needs, command.id)
      case 'approve':
        // Awaited inside the try: a promise returned bare would reject after this function has
        // left it, and the catch wouldn't see it.
        return await approve(needs, command)
      case 'ask':
        return await ask(needs, command)
    }
  } catch {
    return failed('outcome.not_sent')
  }
}

function open({ app }: FloatingNeeds, id: string): FloatingReply {
  const { conversations, vuzez, reveal, openJob } = app.getState()
  const isListed = conversations.some((row) => row.id === id)
  // An id may belong to a listed conversation or to a job that only the Vuzez knows. One in
  // neither is refused before any overlay is closed.
  if (!isListed && !vuzez.jobIds.has(id)) return failed('outcome.session_missing')
  closeVuzezOverlays()
  if (isListed) reveal(id)
  else openJob(id)
  return done
}

async function approve(needs: FloatingNeeds, { id, approvalId, decision }: Of<'approve'>): Promise<FloatingReply> {
  const conv = needs.registry.get(id)?.conv
  if (!conv) return failed('outcome.session_missing')
  // It is more than a yes or no.
  if (isAnswerableApproval(conv.store.getState(), approvalId)) return open(needs, id)
  // An answer of 'already' counts as done, just like 'sent'. For the rest, the command's own
  // message goes before the general text.
  const { kind, message } = await conv.commands.decideApproval(approvalId, decision, { remember: false })
  if (kind === 'sent' || kind === 'already') return done
  return message ? { ok: false, message } : failed('work.approval_error')
}

/** As long as the host waits for an answer, but for the time that sending takes. */
const enginePatience = 12_000
const lookAgainMs = 200

/** Whoever asks in passing needn't know that the window has just gone to another folder, or lost its Engine. */
async function engineComes(host: StoreApi<HostView>) {
  const isComing = () => ['starting', 'reconnecting'].includes(host.getState().state.engine.state)
  // At most 60 pauses of 200 ms. The state is read anew each round, and running out of patience is
  // no error here: the caller checks for 'ready' itself.
  for (let waited = 0; isComing() && waited < enginePatience; waited += lookAgainMs)
    await pause(systemClock, lookAgainMs)
}

async function ask(needs: FloatingNeeds, command: Of<'ask'>): Promise<FloatingReply> {
  // A command without a key gets a new one. The same key goes with the delivery and names the
  // conversation that may be created below.
  const { text, images = [], operationKey: key = newOperationKey() } = command
  const { host, app, registry } = needs
  await engineComes(host)
  // Read after the wait, since the engine's state and the folder may both have changed during it.
  const { state } = host.getState()
  const { workspace, trustSkipped, homeId } = app.getState()
  if (state.engine.state !== 'ready') {
    const { message } = state.engine
    return message ? { ok: false, message } : failed('engine.ridavuz_is_not_responding')
  }
  // A folder that is absent or null falls back to the window's, so this is null only when the
  // window's is too.
  const folder = command.folder ?? state.workspace
  /** What the window shows of another folder stays as it is: it would have to go there. */
  const isHere = () => folder === host.getState().state.workspace
  if (isHere() && !trustSkipped && isUntrusted(workspace, state)) return failed('trust.heading')

  const deliver = async (id: string): Promise<FloatingReply> => {
    const result = await deliverTo(registry, host, id, { text, key, images })
    if (result.kind === 'ok') return done
    return result.message ? { ok: false, message: result.message } : failed('outcome.not_sent')
  }
  // The Vuzez's own conversation knows its folder only.
  const home = registry.get(homeId)?.conv.store.getState()
  // Without a home conversation in the registry, the scratch folder stands in for its workspace.
  // If home works in /notes, a question about /notes goes there, and one about /src begins a
  // conversation of its own.
  if (folder === null || folder === (home ? home.workspace : state.scratchFolder)) {
    const id = await app.getState().ensureHome()
    if (id === null) return failed('outcome.not_sent')
    // Asked again after the await, because the window may have gone to another folder meanwhile.
    // The question is delivered all the same, only the view is left alone.
    if (isHere()) show(needs, id)
    return deliver(id)
  }
  // Both callbacks below overwrite this. If create runs neither, the question counts as not sent.
  let reply = failed('outcome.not_sent')
  await app.getState().create(
    // However often the same question is sent, it begins one conversation.
    `${key}-thread`,
    (message) => {
      reply = { ok: false, message }
    },
    undefined,
    {
      folder,
      async take(id) {
        if (isHere()) show(needs, id)
        reply = await deliver(id)
      },
    },
  )
  return reply
}

function show({ app }: FloatingNeeds, id: string) {
  closeVuzezOverlays()
  app.getState().open(id)
}
