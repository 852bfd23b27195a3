/**
 * With whom the person talks, and their keys for it: a sealed file for each account. Pages learn which providers have a key,
 * and never a key.
 */
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import {
  LIVE_VOICE_DEFAULT_MODELS,
  LiveVoiceModel,
  LiveVoiceProvider,
  type LiveVoiceSettingsCommand,
  type LiveVoiceSettingsView,
  LiveVoiceWorkspaceId,
} from '#core/records/voice.ts'
import { z } from '#core/schema.ts'
import { createSignal } from '#core/signal.ts'
import type { RaiseFence } from '#main/bridge/fence.ts'
import type { SecureFiles } from '#main/prefs/secureFiles.ts'
import type { WindowContext } from '#main/windows/context.ts'

/**
 * Printable ASCII without spaces, 8 to 2048 characters, so a key can't break the header it is sent
 * in.
 */
const Key = z.string().regex(/^[!-~]{8,2048}$/)

/**
 * Strict, so a file with an unknown field fails to parse. A get then answers unavailable, while a
 * command that changes something starts from the usual settings.
 */
const VoiceSettings = z.strictObject({
  enabled: z.boolean(),
  provider: LiveVoiceProvider,
  model: LiveVoiceModel,
  keys: z.strictObject({ openai: Key, google: Key, xai: Key, alibaba: Key }).partial(),
  workspace: LiveVoiceWorkspaceId.optional(),
})
export type VoiceSettings = z.infer<typeof VoiceSettings>

export interface VoiceSettingsNeeds extends Pick<SecureFiles, 'readSecureFile' | 'writeSecureFile'> {
  userData: string
  fence: RaiseFence
  accountIncarnation(window: WindowContext): string | null
}

export type VoiceSettingsService = ReturnType<typeof createVoiceSettings>

/**
 * One object shared by all accounts without a file, so changes have to build a new object instead
 * of writing to this one.
 */
const usual: VoiceSettings = {
  enabled: false,
  provider: 'openai',
  model: LIVE_VOICE_DEFAULT_MODELS.openai[0],
  keys: {},
}

export const isAllowedModel = (provider: LiveVoiceProvider, model: string): boolean =>
  LIVE_VOICE_DEFAULT_MODELS[provider].includes(model)

export function createVoiceSettings(needs: VoiceSettingsNeeds) {
  const { userData, accountIncarnation } = needs
  const changed = createSignal()
  /** How often the settings of an account were written. */
  const revisions = new Map<string, number>()
  /** One command after the other: none reads what another has half changed. */
  let last: Promise<unknown> = Promise.resolve()

  // JSON keeps nobody (null) apart from a person called "null", whose name gains quotes. The hash
  // makes a file name of fixed length from whatever characters the name has.
  const fileOf = (person: string | null) =>
    join(userData, 'voice', `${createHash('sha256').update(JSON.stringify(person)).digest('hex')}.bin`)

  /** Whether the same person is still there, under the same sign-in. */
  function raise(window: WindowContext) {
    // Taken when the command arrives, not when its turn comes, so that a change of person while it
    // waits is noticed.
    const before = needs.fence(window)
    const incarnation = accountIncarnation(window)
    const file = fileOf(before.person)
    const isSame = () => before.holds('window', 'person') && accountIncarnation(window) === incarnation
    return { before, file, isSame }
  }

  async function read(file: string): Promise<VoiceSettings> {
    const kept = await needs.readSecureFile(file)
    return kept === undefined ? usual : VoiceSettings.parse(kept)
  }

  async function run(
    command: LiveVoiceSettingsCommand,
    { file, isSame }: ReturnType<typeof raise>,
  ): Promise<LiveVoiceSettingsView> {
    // The person can change during the wait, the read and the write, so this is asked again after
    // each. A change during the write doesn't undo it: the file was fixed at the start and belongs
    // to the earlier person.
    if (!isSame()) return { ok: false, reason: 'changed' }
    const isAsked = command.command === 'get'
    // What can't be read any more gives way to what the person chooses now.
    const settings = await (isAsked ? read(file) : read(file).catch(() => usual))
    if (!isSame()) return { ok: false, reason: 'changed' }
    const next = isAsked ? settings : change(settings, command)
    if (!next) return { ok: false, reason: 'invalid' }
    if (!isAsked) {
      await needs.writeSecureFile(file, next)
      // Counted after the write and before the signal, so that listeners who ask a stand whether
      // it holds already get the new answer.
      revisions.set(file, (revisions.get(file) ?? 0) + 1)
      changed.tell()
    }
    return isSame() ? viewOf(next) : { ok: false, reason: 'changed' }
  }

  const handlers: Pick<Handlers<WindowContext>, 'vl:live-voice-settings'> = {
    'vl:live-voice-settings'(window, command) {
      const raised = raise(window)
      // A failure becomes an answer, so last never rejects and one failed command doesn't block
      // those behind it.
      const answer = last.then(() =>
        run(command, raised).catch((): LiveVoiceSettingsView => ({ ok: false, reason: 'unavailable' })),
      )
      last = answer
      return answer
    },
  }

  return {
    handlers,
    onChange: changed.on,
    /** What a call was begun under, and whether that is still so. */
    stand(window: WindowContext) {
      const { before, file, isSame } = raise(window)
      // Undefined until the file is first written in this run, which compares just as well:
      // undefined against 1 after one write.
      const revision = revisions.get(file)
      return {
        // A write counts even if it left the values as they were. Folder and engine matter to a
        // call, though not to a settings command.
        holds: () => isSame() && before.holds('folder', 'engine') && revisions.get(file) === revision,
        /** Rejects when they can't be read. */
        read: () => last.then(() => read(file)),
      }
    },
  }
}

/** Null when it doesn't fit. */
function change(
  settings: VoiceSettings,
  command: Exclude<LiveVoiceSettingsCommand, { command: 'get' }>,
): VoiceSettings | null {
  const { provider } = command
  if (command.command === 'select') {
    const { enabled, model } = command
    return isAllowedModel(provider, model) ? { ...settings, enabled, provider, model } : null
  }
  // Takes the provider's key out by building a new object; the settings passed in stay as they
  // are.
  const { [provider]: _, ...others } = settings.keys
  const { workspace: before, ...rest } = settings
  // The workspace goes with the alibaba key: clearing that key drops it, while commands for other
  // providers carry it over.
  const isOther = provider !== 'alibaba' && before !== undefined
  if (command.command === 'clearKey') return { ...rest, ...(isOther && { workspace: before }), keys: others }
  const { key, workspace } = command
  // One test for two rules: alibaba must come with a workspace, and the others must come without
  // one.
  if ((provider === 'alibaba') !== (workspace !== undefined)) return null
  const place = workspace ?? before
  return { ...rest, ...(place !== undefined && { workspace: place }), keys: { ...others, [provider]: key } }
}

/**
 * Turns each key into a yes or no, so no key gets into the answer. The alibaba key counts only
 * together with its workspace.
 */
const viewOf = ({ enabled, provider, model, keys, workspace }: VoiceSettings): LiveVoiceSettingsView => ({
  ok: true,
  settings: {
    ...{ enabled, provider, model, workspace: workspace ?? null },
    keys: {
      openai: keys.openai !== undefined,
      google: keys.google !== undefined,
      xai: keys.xai !== undefined,
      alibaba: keys.alibaba !== undefined && workspace !== undefined,
    },
  },
})
